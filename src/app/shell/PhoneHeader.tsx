/** On phones: the bar above the page, and the drawer that holds the sidebar. */
import { Menu, SquarePen, X } from "lucide-react";
import { useState } from "react";
import { useLocation } from "react-router";
import { Dialog, IconButton } from "#ui/index.ts";
import { Sidebar } from "./Sidebar.tsx";
import { useNewChat } from "./useNewChat.ts";

export function PhoneHeader() {
  const { pathname } = useLocation();
  const startNewChat = useNewChat();
  const [openedAt, setOpenedAt] = useState<string | null>(null);
  const close = () => setOpenedAt(null);
  if (openedAt !== null && openedAt !== pathname) close();
  const open = openedAt === pathname;
  return (
    <header className="phone-bar">
      <IconButton label="Open menu" icon={open ? X : Menu} onClick={() => setOpenedAt(pathname)} />
      <strong className="named">Corvane</strong>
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
        <Sidebar onNavigate={close} />
      </Dialog>
    </header>
  );
}
