/**
 * The application's place on the desktop: links and the shortcut that bring the window up, notifications,
 * launch at login, and the shared tray that keeps the application alive while its window is hidden.
 */

import { messageOf } from "#node/errors.ts";
import { log } from "#node/log.ts";
import { findCorvaneDeepLink, isRoute } from "./deepLinks.ts";
import { type SharedTray, TRAY_NOT_INSTALLED } from "./runtime/sharedTray.ts";
import type { Shell, ShellWindow } from "./shell/types.ts";

const SECOND_SHORTCUT = "CommandOrControl+Alt+Space";
const NOTIFICATION_PAUSE_MS = 2_000;
const SAME_NOTIFICATION_PAUSE_MS = 10_000;

export interface OsIntegrationOptions {
  shell: Pick<Shell, "windows" | "notifications" | "shortcuts" | "loginItems">;
  ensureTray: () => SharedTray;
  createWindow: () => ShellWindow;
  /** Asked when the user closes the window and the application would end with it: nothing where it may. */
  confirmEnd?: () => Promise<boolean> | undefined;
  shortcut?: string;
  smokeTest?: boolean;
  now?: () => number;
  platform?: string;
}

export function createOsIntegration(options: OsIntegrationOptions) {
  const {
    shell,
    ensureTray,
    createWindow,
    confirmEnd = () => undefined,
    shortcut = "CommandOrControl+Shift+Space",
    smokeTest = false,
    now = Date.now,
    platform = process.platform,
  } = options;
  const loginItems = platform === "win32" || platform === "darwin" ? shell.loginItems : undefined;
  let tray: SharedTray | undefined;
  let quitting = false;
  let disposed = false;
  let activeShortcut: string | undefined;
  let lastShown = { key: "", time: 0 };

  const currentWindow = () => shell.windows().find((window) => !window.destroyed());

  function navigate(window: ShellWindow, route: string) {
    const go = () => {
      // The event also tells a window that is there already, with its settings over the page.
      window
        .evaluate(`location.hash = ${JSON.stringify(`/${route}`)}; dispatchEvent(new Event("hashchange"))`)
        .catch(() => {});
    };
    if (!window.loading()) return go();
    const off = window.on("load-stop", () => {
      off();
      go();
    });
  }

  function show(route?: string): ShellWindow {
    const window = currentWindow() ?? createWindow();
    if (window.minimised()) window.restore();
    window.show();
    window.focus();
    if (route !== undefined && isRoute(route)) navigate(window, route);
    return window;
  }

  function routeArgv(argv: readonly string[]): string | null {
    const route = findCorvaneDeepLink(argv);
    show(route ?? undefined);
    return route;
  }

  async function holdShortcut() {
    for (const accelerator of [shortcut, SECOND_SHORTCUT]) {
      if (!(await shell.shortcuts.register(accelerator, () => void show()))) continue;
      if (disposed) shell.shortcuts.release(accelerator);
      else activeShortcut = accelerator;
      return;
    }
  }

  const getLaunchAtLogin = () => ({
    supported: loginItems !== undefined,
    enabled: loginItems?.get().openAtLogin === true,
  });

  return {
    show,
    routeArgv,
    toggle() {
      const window = currentWindow();
      if (window?.visible() && window.focused()) window.hide();
      else show();
    },
    attachWindow(window: ShellWindow) {
      let isAsking = false;
      window.onClose(() => {
        if (quitting || smokeTest) return true;
        if (tray) {
          window.hide();
          return false;
        }
        if (isAsking) return false;
        const answer = confirmEnd();
        if (!answer) return true;
        isAsking = true;
        void answer.then((mayEnd) => {
          isAsking = false;
          if (mayEnd) window.close();
        });
        return false;
      });
    },
    start() {
      if (smokeTest) return;
      try {
        tray = ensureTray();
      } catch (failure) {
        const reason = messageOf(failure);
        if (reason !== TRAY_NOT_INSTALLED) log.warn(`shared tray unavailable: ${reason}`);
      }
      holdShortcut().catch(() => {});
    },
    notify({ title, body, link }: { title: string; body: string; link?: string }) {
      if (!shell.notifications.supported()) return { shown: false };
      const key = `${title}\n${body}`;
      const elapsed = now() - lastShown.time;
      // A clock that was set back must not silence the notifications for as long.
      const pause = key === lastShown.key ? SAME_NOTIFICATION_PAUSE_MS : NOTIFICATION_PAUSE_MS;
      if (elapsed >= 0 && elapsed < pause) return { shown: false };
      lastShown = { key, time: now() };
      shell.notifications.show({ title, body, ...(link && { onClick: () => void routeArgv([link]) }) });
      return { shown: true };
    },
    getLaunchAtLogin,
    setLaunchAtLogin({ enabled }: { enabled: boolean }) {
      loginItems?.set({ openAtLogin: enabled === true });
      return getLaunchAtLogin();
    },
    beginQuit() {
      quitting = true;
    },
    dispose() {
      disposed = true;
      if (activeShortcut !== undefined) shell.shortcuts.release(activeShortcut);
      activeShortcut = undefined;
    },
    hasSharedTray: () => tray !== undefined,
  };
}

export type OsIntegration = ReturnType<typeof createOsIntegration>;
