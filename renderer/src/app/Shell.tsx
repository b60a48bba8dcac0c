/** The shell around every screen, and the state that all of them share. */

import { useCallback, useEffect, useMemo, useState } from "react";
import { useLoad } from "#ui/index.ts";
import { AgentRuns } from "../agents/AgentRuns.tsx";
import { LeftRail } from "../bars/LeftRail.tsx";
import { StatusBar } from "../bars/StatusBar.tsx";
import { TopBar } from "../bars/TopBar.tsx";
import { AgentBrowserPane } from "../browserPane/AgentBrowserPane.tsx";
import { privacyBridge } from "../lib/bridge/index.ts";
import { followDaemonStatus } from "../lib/daemonStatus.ts";
import { useFocusReturn } from "../lib/focus.ts";
import { DesktopCommandPalette } from "../palette/DesktopCommandPalette.tsx";
import {
  followSystemMode,
  readStoredAppearance,
  storeAppearance,
} from "../settings/appearance/appearance.ts";
import type { SettingsSection } from "../settings/sections.ts";
import type { AnswerTrace } from "../trace/answerTrace.ts";
import { TracePanel } from "../trace/TracePanel.tsx";
import { Canvas, PaneForRoute } from "./Canvas.tsx";
import { LostData } from "./LostData.tsx";
import { OpenSettings } from "./openSettings.ts";
import { useProjects } from "./projects.ts";
import { Questions } from "./Questions.tsx";
import { type HashRoute, isSettingsRoute, readRoute, useHashRoute } from "./routes.ts";
import { AccountChanges, LocalOnly, Projects, SettingsOpen } from "./shellState.ts";
import { shortcutAction } from "./shortcuts.ts";
import { DesktopSettingsPage, fetchEveryScreen } from "./workspaces.ts";

/** The screen below open settings stays as it is: nobody sees it, so a link to a settings page has no other to build. */
function useRouteBelow(route: HashRoute, settingsOpen: boolean): HashRoute {
  const [shown, setShown] = useState(route);
  const next = settingsOpen && isSettingsRoute(route) ? shown : route;
  if (next !== shown) setShown(next);
  return next;
}

const sectionOf = (route: HashRoute): SettingsSection | null => (isSettingsRoute(route) ? route : null);

export function Shell() {
  const [settingsSection, setSettingsSection] = useState(() => sectionOf(readRoute(window.location.hash)));
  // A link shows its page, also the one that lies under the open settings.
  const followRoute = useCallback((next: HashRoute) => {
    const section = sectionOf(next);
    // If it were removed with the focus in it, the browser would lay out the half-changed page once more.
    if (!section) document.querySelector<HTMLElement>(".settings :focus")?.blur();
    setSettingsSection(section);
  }, []);
  const { route, navigate: setHash } = useHashRoute(followRoute);
  const [paletteOpen, setPaletteOpen] = useState(false);
  const [trace, setTrace] = useState<AnswerTrace | null>(null);
  const {
    data: privacyState,
    error: privacyFailure,
    setData: setPrivacyState,
    reload: reloadPrivacy,
  } = useLoad(privacyBridge.getState);
  const [appearance, setAppearance] = useState(readStoredAppearance);
  const { projectState, reloadProjects } = useProjects();

  useEffect(() => {
    void reloadProjects();
    const idle = window.setTimeout(fetchEveryScreen, 300);
    return () => window.clearTimeout(idle);
  }, [reloadProjects]);

  const [accountChanges, setAccountChanges] = useState(0);
  const onAccountChanged = useCallback(() => {
    setAccountChanges((count) => count + 1);
    setTrace(null);
    void reloadProjects();
    void reloadPrivacy();
  }, [reloadProjects, reloadPrivacy]);

  useEffect(() => privacyBridge.onChanged(() => void reloadPrivacy()), [reloadPrivacy]);
  // The local service may still be starting, as after the computer was switched on, or the account's be out of reach.
  const isPartMissing = privacyFailure !== undefined || privacyState?.cloudState === "unavailable";
  useEffect(
    () => (isPartMissing ? followDaemonStatus(() => reloadPrivacy().then(() => false)) : undefined),
    [isPartMissing, reloadPrivacy],
  );
  useFocusReturn(settingsSection !== null, { except: ".settings, .palette", orInto: ".canvas__pane" });
  useEffect(() => followSystemMode(appearance), [appearance]);

  const routeBelow = useRouteBelow(route, settingsSection !== null);
  // A new address is followed as it arrives. To change the settings before would draw a screen between the two.
  const navigate = useCallback(
    (next: HashRoute) => {
      const { hash } = window.location;
      setHash(next);
      // As a link from outside does, which may lead to the same place again.
      if (window.location.hash === hash) window.dispatchEvent(new Event("hashchange"));
    },
    [setHash],
  );

  const closeSettings = useCallback(() => {
    setSettingsSection(null);
    if (isSettingsRoute(route)) setHash("memory");
  }, [route, setHash]);

  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      const action = shortcutAction(event);
      if (!action) return;
      event.preventDefault();
      if (action === "command-palette") setPaletteOpen((open) => !open);
      else setSettingsSection((section) => (section ? null : "usage"));
    };
    window.addEventListener("keydown", press);
    return () => window.removeEventListener("keydown", press);
  }, []);

  // These don't depend on the route, and are not drawn again with a change of it.
  // The trace panel begins anew with another user, who is not to read what the last one has asked.
  const tracePanel = useMemo(
    () => <TracePanel key={accountChanges} trace={trace} />,
    [accountChanges, trace],
  );
  const statusBar = useMemo(() => <StatusBar privacyState={privacyState} />, [privacyState]);

  return (
    <OpenSettings value={setSettingsSection}>
      <div className="shell">
        <TopBar
          route={route}
          settingsSection={settingsSection}
          onOpenCommandPalette={() => setPaletteOpen(true)}
          projectState={projectState}
          onProjectsChanged={reloadProjects}
          onAccountChanged={onAccountChanged}
          onNavigate={navigate}
        />
        <AgentRuns />
        <LeftRail
          route={settingsSection ? undefined : route}
          onNavigate={navigate}
          onOpenSettings={() => setSettingsSection("usage")}
        />
        <AccountChanges value={accountChanges}>
          <Canvas
            settingsSection={settingsSection}
            pane={
              <LocalOnly value={privacyState?.localPrivateMode === true}>
                <SettingsOpen value={settingsSection !== null}>
                  <Projects value={projectState.projects}>
                    <PaneForRoute
                      route={routeBelow}
                      onNavigateHash={navigate}
                      projectState={projectState}
                      onProjectsChanged={reloadProjects}
                      onTrace={setTrace}
                    />
                  </Projects>
                </SettingsOpen>
              </LocalOnly>
            }
            settings={
              settingsSection && (
                <DesktopSettingsPage
                  section={settingsSection}
                  onSectionChange={setSettingsSection}
                  onClose={closeSettings}
                  privacyState={privacyState}
                  onPrivacyChanged={setPrivacyState}
                  appearance={appearance}
                  onAppearanceChange={(next) => {
                    storeAppearance(next);
                    setAppearance(next);
                  }}
                />
              )
            }
          />
        </AccountChanges>
        {tracePanel}
        {statusBar}
      </div>
      <AgentBrowserPane />
      <LostData state={privacyState} onChanged={setPrivacyState} />
      <Questions />
      <DesktopCommandPalette
        open={paletteOpen}
        onClose={() => setPaletteOpen(false)}
        onNavigate={navigate}
        onOpenSettings={(section) => setSettingsSection(section ?? "usage")}
      />
    </OpenSettings>
  );
}
