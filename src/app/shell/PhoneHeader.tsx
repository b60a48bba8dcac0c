/** On phones: the bar above the page, and the drawer that holds the sidebar. */
import { Menu, SquarePen, X } from "lucide-react";
import { useState } from "react";
import { useLocation } from "react-router";
import { useStore } from "zustand";
import { Button, Dialog, IconButton, SvgIcon } from "#ui/index.ts";
import { projectsStore } from "../../lib/stores/projects.ts";
import type { Inbox } from "./notifications/inbox.ts";
import { UnreadCount } from "./notifications/NotificationBell.tsx";
import { Sidebar } from "./Sidebar.tsx";
import { useNewChat } from "./useNewChat.ts";

/**
 * The drawer holds the same Sidebar as a wide screen and hands it `close` as `onNavigate`. That
 * call is needed beside the path check below: going from /app/chats?q=a to /app/chats?q=b leaves
 * `pathname` as it was, so only `onNavigate` closes the drawer then.
 */
export function PhoneHeader({ inbox }: { inbox: Inbox }) {
  const unread = useStore(inbox.store, (state) => state.unread);
  const { pathname } = useLocation();
  const startNewChat = useNewChat();
  const { projects, activeProject } = projectsStore();
  // Keeps the path at which the drawer was opened, or null when it is closed. Opened at /app/chat,
  // it counts as open only while `pathname` is still /app/chat, so a step back in the browser
  // closes it too.
  const [openedAt, setOpenedAt] = useState<string | null>(null);
  const close = () => setOpenedAt(null);
  // State is set during the render, so React renders again before it shows anything. The null
  // check ends the loop. Without this reset, coming back to the old path would open the drawer
  // again.
  if (openedAt !== null && openedAt !== pathname) close();
  const open = openedAt === pathname;
  return (
    <header className="phone-bar">
      <Button
        variant="quiet"
        small
        className="button--icon phone-bar__menu"
        aria-label={unread > 0 ? `Open menu — ${unread} unread` : "Open menu"}
        onClick={() => setOpenedAt(pathname)}
      >
        <SvgIcon of={open ? X : Menu} small />
        <UnreadCount unread={unread} />
      </Button>
      <p className="phone-bar__title">
        <strong className="named">Corvane</strong>
        {/* Answers draw on the project that was chosen last on any device, and the drawer hides its name. */}
        {projects.length > 1 && activeProject && <span className="note">{activeProject.title}</span>}
      </p>
      <IconButton label="New chat" icon={SquarePen} onClick={startNewChat} />
      <Dialog
        open={open}
        onOpenChange={close}
        title="Menu"
        closeLabel="Close menu"
        placement="left"
        size="drawer"
        focusesField={false}
        className="phone-drawer"
      >
        <Sidebar inbox={inbox} onNavigate={close} />
      </Dialog>
    </header>
  );
}
