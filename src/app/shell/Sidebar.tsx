/** The navigation: a column on wide screens, the drawer's content on phones. */
import { ChevronDown, ChevronRight, Plus } from "lucide-react";
import { type FormEvent, useState } from "react";
import { NavLink, useLocation, useNavigate } from "react-router";
import { Button, Mark, SearchField, SvgIcon } from "#ui/index.ts";
import { navIcon } from "../../lib/navigation/icons.ts";
import { type NavEntry, SIDEBAR_NAV, visibleMoreNav } from "../../lib/navigation/sections.ts";
import { useUserMode } from "../../lib/preferences/userMode.tsx";
import { useChatAddress } from "../../lib/stores/openChat.ts";
import { AccountMenu } from "./AccountMenu.tsx";
import type { Inbox } from "./notifications/inbox.ts";
import { NotificationBell } from "./notifications/NotificationBell.tsx";
import { ProjectSwitcher } from "./ProjectSwitcher.tsx";
import { RecentConversations } from "./RecentConversations.tsx";
import { useNewChat } from "./useNewChat.ts";
import { useStoredToggle } from "./useStoredToggle.ts";
import { WorkspaceSwitcher } from "./WorkspaceSwitcher.tsx";

/**
 * Shared by the parts below, which must be given the callback; Sidebar itself takes it as
 * optional.
 */
interface Navigating {
  /** Called after every navigation that the sidebar starts. */
  onNavigate(): void;
}

/**
 * Without a drawer around it there is nothing to close, so `onNavigate` defaults to doing nothing
 * and can be passed down unchecked. `showAdvanced` decides on two things here: the workspace
 * switcher, and whether the `pro` entries follow the `simple` ones in the same list.
 */
export function Sidebar({ inbox, onNavigate = () => {} }: { inbox: Inbox } & Partial<Navigating>) {
  const { showAdvanced } = useUserMode();
  const startNewChat = useNewChat();
  return (
    <nav className="sidebar" aria-label="Main">
      <div className="sidebar__brand">
        <Mark of="c" letters="sign" />
        <strong className="named">Corvane</strong>
        <NotificationBell inbox={inbox} onNavigate={onNavigate} />
      </div>
      <div>
        {showAdvanced && <WorkspaceSwitcher onNavigate={onNavigate} />}
        <ProjectSwitcher onNavigate={onNavigate} />
      </div>
      <Button
        onClick={() => {
          // The button is no link, so it has to report the navigation itself, as the search form
          // does.
          startNewChat();
          onNavigate();
        }}
      >
        <SvgIcon of={Plus} small /> New chat
      </Button>
      <HistorySearch onNavigate={onNavigate} />
      <NavList
        entries={[...SIDEBAR_NAV.simple, ...(showAdvanced ? SIDEBAR_NAV.pro : [])]}
        onNavigate={onNavigate}
      />
      <SidebarMoreSection onNavigate={onNavigate} />
      <RecentConversations onNavigate={onNavigate} />
      <AccountMenu onNavigate={onNavigate} />
    </nav>
  );
}

function HistorySearch({ onNavigate }: Navigating) {
  const navigate = useNavigate();
  const [text, setText] = useState("");
  const search = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load a whole new page.
    event.preventDefault();
    // Spaces alone count as no search and open the plain list. " tax & rent " becomes
    // /app/chats?q=tax%20%26%20rent; unencoded, the & would end the query after "tax ".
    const query = text.trim();
    void navigate(query ? `/app/chats?q=${encodeURIComponent(query)}` : "/app/chats");
    onNavigate();
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: the form itself is the landmark, also in browsers without <search>
    <form role="search" aria-label="History" onSubmit={search}>
      <SearchField label="Search history" placeholder="Search history" value={text} onType={setText} />
    </form>
  );
}

/**
 * The entry for /app/chat leads to the address that `useChatAddress` gives, while its key and icon
 * still go by `to`. With `end` it is marked as current only at exactly that address; the other
 * entries are marked on the pages below them as well.
 */
function NavList({ entries, onNavigate }: { entries: readonly NavEntry[] } & Navigating) {
  const chatAddress = useChatAddress();
  return (
    <ul className="sidebar__nav">
      {entries.map(({ label, to }) => (
        <li key={to}>
          <NavLink to={to === "/app/chat" ? chatAddress : to} end={to === "/app/chat"} onClick={onNavigate}>
            <SvgIcon of={navIcon(to)} small /> {label}
          </NavLink>
        </li>
      ))}
    </ul>
  );
}

function SidebarMoreSection({ onNavigate }: Navigating) {
  // The hooks come before the early return, since React needs them in the same order on each
  // render. A folded list keeps the entries that hold the current page. The slash added to both
  // sides makes whole segments match: /app/team/members keeps /app/team, but /app/teams does not.
  const [expanded, toggle] = useStoredToggle("corvane.sidebar_more");
  const { pathname } = useLocation();
  const entries = visibleMoreNav();
  if (entries.length === 0) return null;
  // Also a folded list shows where the user is.
  const shown = expanded ? entries : entries.filter(({ to }) => `${pathname}/`.startsWith(`${to}/`));
  return (
    <div className="sidebar__more">
      <button type="button" aria-expanded={expanded} onClick={toggle}>
        <SvgIcon of={expanded ? ChevronDown : ChevronRight} small /> More
      </button>
      {shown.length > 0 && <NavList entries={shown} onNavigate={onNavigate} />}
    </div>
  );
}
