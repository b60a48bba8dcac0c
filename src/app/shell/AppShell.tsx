/** The frame of every signed-in page: the navigation, the page area, and the panels that stand beside or above it. */
import "./shell.css";
import "../inspector/inspector.css";
import { type ReactNode, Suspense, useEffect, useState } from "react";
import { Navigate, Outlet, useLocation } from "react-router";
import { PageSkeleton } from "../../components/PageSkeleton.tsx";
import { whenPageRests } from "../../lib/api/pageRests.ts";
import { isInDesktopWindow } from "../../lib/desktopWindow.ts";
import { RightRailProvider, useRightRail } from "../../lib/inspector/RightRailProvider.tsx";
import { followingPart, lazyPart, usePart } from "../../lib/lazyPage.ts";
import { MERGED_PATH_REDIRECTS, mergeRedirectTarget } from "../../lib/navigation/routePlan.ts";
import { useIsMobile, useIsNarrow } from "../../lib/preferences/useBrowser.ts";
import { useUserMode } from "../../lib/preferences/userMode.tsx";
import { authStore } from "../../lib/stores/auth.ts";
import { personaStore } from "../../lib/stores/personas.ts";
import { projectsStore } from "../../lib/stores/projects.ts";
import { useWindowEvent } from "../../lib/useWindowEvent.ts";
import type { ChatPanelName } from "../inspector/ChatPanel.tsx";
import { RouteErrorBoundary } from "../RouteErrorBoundary.tsx";
import { InstallPrompt } from "../updates/InstallPrompt.tsx";
import { CommandPalette } from "./CommandPalette.tsx";
import { DesktopFrame } from "./DesktopFrame.tsx";
import { createInbox } from "./notifications/inbox.ts";
import { OfflineBanner } from "./OfflineBanner.tsx";
import { PhoneHeader } from "./PhoneHeader.tsx";
import { MAIN_CONTENT_ID, usePageTitle } from "./pageTitle.ts";
import { Sidebar } from "./Sidebar.tsx";
import { useStoredToggle } from "./useStoredToggle.ts";

/** Their own controls stand in the corner that the Ask widget would cover. */
const PAGES_WITHOUT_ASK = ["/app/conversation", "/app/rooms/", "/app/whiteboard/"];

/** It brings the help articles along. */
const AskWidget = lazyPart(() => import("../ask/AskWidget.tsx"));

const chatPanel = followingPart(() => import("../inspector/ChatPanel.tsx"));

export function AppShell() {
  const { pathname, search, state } = useLocation();
  const newHome = MERGED_PATH_REDIRECTS.get(pathname.replace(/\/$/, ""));
  usePageTitle(newHome ? null : pathname);
  const PageFrame = isInDesktopWindow() ? DesktopFrame : Frame;
  // The frame stays up while an old address leads on, so that its state and its stream outlast the step.
  return (
    <RightRailProvider>
      <PageFrame pathname={pathname}>
        {newHome ? <Navigate to={mergeRedirectTarget(newHome, search)} state={state} replace /> : <Outlet />}
      </PageFrame>
    </RightRailProvider>
  );
}

/** For what nobody waits for, and tries again with the next visit. */
const runAtRest = (work: () => Promise<unknown>): void =>
  void whenPageRests()
    .then(work)
    .catch(() => {});

/** Of the copies in this browser. A phone has some too, whose menu with the newest chats may stay closed. */
const followDeletions = () =>
  runAtRest(async () => (await import("../../lib/history/followDeletions.ts")).followDeletions());

/** Those that could not be sent on an earlier visit. The chat has no Ask widget. */
const sendBugReports = (accountId: string) =>
  runAtRest(async () => (await import("../ask/bugQueue.ts")).flushBugQueue(accountId));

function Frame({ pathname, children }: { pathname: string; children: ReactNode }) {
  const accountId = authStore((state) => state.user?.id ?? "");
  const [inbox] = useState(createInbox);
  useEffect(() => inbox.connect(accountId), [inbox, accountId]);
  const isMobile = useIsMobile();
  const isNarrow = useIsNarrow();
  const isChatPage = pathname.startsWith("/app/chat");
  const [runSettingsOpen, toggleRunSettings] = useStoredToggle("corvane.run_settings_open");
  const { showAdvanced } = useUserMode();
  const { open: inspectorOpen } = useRightRail();
  const offersRunSettings = runSettingsOpen && showAdvanced && !isMobile;
  // The chat keeps its room: where there is not enough for three columns, the sidebar goes into its drawer.
  const usesDrawer = isMobile || (isNarrow && isChatPage && (inspectorOpen || offersRunSettings));
  useWindowEvent("dw:toggle-run-settings", toggleRunSettings);
  useEffect(() => void projectsStore.getState().load(), []);
  useEffect(() => {
    if (!accountId) return;
    followDeletions();
    sendBugReports(accountId);
  }, [accountId]);
  useWindowEvent("online", () => {
    void projectsStore.getState().load();
    if (personaStore.getState().status === "error") void personaStore.getState().hydrate();
    followDeletions();
  });

  return (
    <div className="app">
      <a className="app__skip button" href={`#${MAIN_CONTENT_ID}`}>
        Skip to main content
      </a>
      {!usesDrawer && <Sidebar inbox={inbox} />}
      <div className="app__column">
        {usesDrawer && <PhoneHeader inbox={inbox} />}
        <OfflineBanner />
        <div className="app__row">
          {/* The keyboard scrolls a page that has nothing else to focus. A chat scrolls in its thread. */}
          <main className="page-area" id={MAIN_CONTENT_ID} tabIndex={isChatPage ? -1 : 0}>
            <RouteErrorBoundary resetKey={pathname}>
              <Suspense fallback={<PageSkeleton />}>{children}</Suspense>
            </RouteErrorBoundary>
          </main>
          {/* The inspector and the Run settings share one place, and the inspector comes first. */}
          {isChatPage && (
            <BesideChat panel={inspectorOpen ? "inspector" : offersRunSettings ? "run settings" : null} />
          )}
        </div>
      </div>
      {!isChatPage && !PAGES_WITHOUT_ASK.some((start) => pathname.startsWith(start)) && (
        <Suspense>
          <AskWidget />
        </Suspense>
      )}
      <InstallPrompt />
      <CommandPalette />
    </div>
  );
}

/** The panel's column stands from the beginning, so that the chat does not jump when the panel arrives. */
function BesideChat({ panel }: { panel: ChatPanelName | null }) {
  const ChatPanel = usePart(chatPanel);
  const isMobile = useIsMobile();
  const { width } = useRightRail();
  if (!panel) return null;
  if (ChatPanel) return <ChatPanel name={panel} />;
  if (isMobile) return null;
  return panel === "inspector" ? (
    <div className="inspector inspector--column" style={{ inlineSize: width }} />
  ) : (
    <div className="inspector inspector--settings" />
  );
}
