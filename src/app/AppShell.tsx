/** The frame of every signed-in page: old addresses lead on, the navigation stands beside the page. */
import { type ReactNode, Suspense } from "react";
import { Link, Navigate, NavLink, Outlet, useLocation, useNavigate } from "react-router";
import { Disclosure, LinkButton, SvgIcon } from "../../ui/index.ts";
import { RightRailProvider } from "../lib/inspector/RightRailProvider.tsx";
import { navIcon } from "../lib/navigation/icons.ts";
import { MERGED_PATH_REDIRECTS, mergeRedirectTarget } from "../lib/navigation/routePlan.ts";
import { accountNav, type NavEntry, SIDEBAR_NAV, visibleMoreNav } from "../lib/navigation/sections.ts";
import { useResponsive } from "../lib/preferences/useBrowser.ts";
import { useUserMode } from "../lib/preferences/userMode.tsx";
import { authStore } from "../lib/stores/auth.ts";
import { BrandLogo } from "../pages/auth/BrandLogo.tsx";
import { PageSkeleton } from "./PageSkeleton.tsx";
import { RouteErrorBoundary } from "./RouteErrorBoundary.tsx";
import { InstallPrompt } from "./updates/InstallPrompt.tsx";

/**
 * An old address returns before the frame is drawn, so neither the sidebar nor the page is
 * rendered for it. The inner `Suspense` keeps the sidebar in place while a page loads, and
 * `resetKey` ties the error boundary to the path.
 */
export function AppShell() {
  const { pathname, search, state } = useLocation();
  // The map is asked for exact paths, so one slash at the end is cut off: `/app/prompts/` becomes
  // `/app/prompts`. The pattern wants a character before the slash, which leaves a lone `/` whole.
  const into = MERGED_PATH_REDIRECTS.get(pathname.replace(/(.)\/$/, "$1"));
  if (into) return <Navigate to={mergeRedirectTarget(into, search)} state={state} replace />;
  return (
    <RightRailProvider>
      <div className="app">
        <Sidebar />
        <main className="page-area" id="page" tabIndex={-1}>
          <Suspense fallback={<PageSkeleton />}>
            <RouteErrorBoundary resetKey={pathname}>
              <Outlet />
            </RouteErrorBoundary>
          </Suspense>
        </main>
        <InstallPrompt />
      </div>
    </RightRailProvider>
  );
}

/**
 * `end` marks a link as current at its exact path alone; without it, `/app/chat` would also light
 * up at `/app/chat/modes`.
 */
const NavList = ({ label, entries }: { label: string; entries: readonly NavEntry[] }): ReactNode => (
  <nav className="sidebar__nav" aria-label={label}>
    {entries.map(({ label: name, to }) => (
      <NavLink key={to} to={to} end>
        <SvgIcon of={navIcon(to)} small /> {name}
      </NavLink>
    ))}
  </nav>
);

function Sidebar() {
  const navigate = useNavigate();
  const { showAdvanced } = useUserMode();
  const { user, logout } = authStore();
  const { isMobile } = useResponsive();
  const { pathname } = useLocation();
  const signOut = () => {
    // Nothing waits for the sign-out to finish. The part of `logout` before its first wait has run
    // when the navigation starts.
    void logout();
    void navigate("/login");
  };
  const content = (
    <>
      <NavList label="Main" entries={[...SIDEBAR_NAV.simple, ...(showAdvanced ? SIDEBAR_NAV.pro : [])]} />
      <Disclosure summary="More">
        <NavList label="More" entries={visibleMoreNav()} />
      </Disclosure>
      <div className="sidebar__account">
        <strong>{user?.display_name || user?.name || user?.email}</strong>
        {accountNav(showAdvanced).map(({ label, to }) => (
          <Link key={to} to={to}>
            {label}
          </Link>
        ))}
        <LinkButton onClick={signOut}>Sign out</LinkButton>
      </div>
    </>
  );
  // On a small screen the path is the key of the menu, so following a link to another path
  // replaces the open menu with a fresh one. A change of the query alone leaves it as it is.
  return (
    <aside className="sidebar">
      <Link className="sidebar__brand" to="/app/chat">
        <BrandLogo />
      </Link>
      {isMobile ? (
        <Disclosure key={pathname} summary="Menu">
          {content}
        </Disclosure>
      ) : (
        content
      )}
    </aside>
  );
}
