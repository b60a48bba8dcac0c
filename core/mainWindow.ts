/** The one main window: where its page comes from, where it may go, and what it may do. */

import { pathToFileURL } from "node:url";
import { messageOf } from "#node/errors.ts";
import { log } from "#node/log.ts";
import { settings } from "#node/settings.ts";
import { isLocalMailsLink } from "./deepLinks.ts";
import { bringBackLostPage } from "./lostPage.ts";
import { installMediaPermissionPolicy } from "./mediaPermissions.ts";
import { isTopLevelNavigationAllowed, signInUrlForBrowser } from "./navigationPolicy.ts";
import { rendererFile } from "./paths.ts";
import { runSelfCheck } from "./selfCheck.ts";
import type { LoadError, Shell, ShellWindow } from "./shell/types.ts";

/** The framed web app comes from the application's own files too, under an origin of its own. */
export const PRODUCTION_CSP = [
  "default-src 'self'",
  "script-src 'self'",
  "style-src 'self'",
  "img-src 'self' data:",
  "font-src 'self' data:",
  `connect-src 'self' ${settings.apiOrigin}`,
  "object-src 'none'",
  "base-uri 'none'",
  `frame-src 'self' https://web.${settings.site}`,
].join("; ");

function applyStrictCsp(shell: Shell) {
  const name = "Content-Security-Policy";
  shell
    .session()
    .onResponseHeaders((_url, headers) => [
      ...headers.filter(([header]) => header.toLowerCase() !== name.toLowerCase()),
      [name, PRODUCTION_CSP],
    ]);
}

export interface MainWindowOptions {
  shell: Shell;
  isolationScript: string;
  /** Base address of the web app; a framed sign-in page there leaves for the system browser. */
  appUrl: string;
  /** A page of a development server instead of the built one. */
  devServerUrl?: string | undefined;
  smokeTest: boolean;
  /** Connects the new window with the bridge and the services, before its page loads. */
  connect: (window: ShellWindow, rendererEntry: string) => void;
  openLocalMails?: () => void;
  /** The page can't be shown at all. */
  onFailure: (failure: Error) => void;
}

export function createMainWindow(options: MainWindowOptions): ShellWindow {
  const { shell, appUrl, devServerUrl, smokeTest } = options;
  const trace = smokeTest ? log.info : () => {};
  const openInBrowser = (url: string) => void shell.openExternal(url).catch(() => {});
  const file = rendererFile(shell);
  const rendererEntry = devServerUrl ?? pathToFileURL(file).href;

  trace("create-window:start");
  const window = shell.createWindow({
    title: "Corvane Desktop",
    width: 1280,
    height: 800,
    minWidth: 960,
    minHeight: 640,
    isolationScript: options.isolationScript,
  });
  window.onWindowOpen((url) => {
    if (/^https?:\/\//i.test(url)) openInBrowser(url);
    else if (isLocalMailsLink(url)) options.openLocalMails?.();
  });
  window.onNavigate(({ url, isMainFrame }) => {
    if (isMainFrame) return isTopLevelNavigationAllowed(rendererEntry, url);
    const signIn = signInUrlForBrowser(url, [new URL(appUrl).hostname]);
    if (signIn === null) return true;
    openInBrowser(signIn);
    return false;
  });
  if (smokeTest) {
    window.on("load-failed", ({ code, description }) => log.info(`load-failed: ${code} ${description}`));
    window.on("console", (level, text) => log.info(`renderer-console: ${level} ${text}`));
    window.on("dom-ready", () => log.info("dom-ready"));
    window.on("load-stop", () => log.info("load-finished"));
    shell.on("page-gone", (details) => log.info(`renderer-gone: ${JSON.stringify(details)}`));
  }
  options.connect(window, rendererEntry);

  let shown = false;
  const off = window.onWindow("first-frame", () => {
    off();
    shown = true;
    window.show();
    log.info("window-ready");
    if (smokeTest) void runSelfCheck(window, shell.quit);
    else bringBackLostPage(window, { shell });
  });

  if (!devServerUrl) {
    applyStrictCsp(shell);
    installMediaPermissionPolicy(shell.session()).catch((failure) =>
      log.error(`The window's permissions could not be set: ${messageOf(failure)}`),
    );
  }
  window
    .load(devServerUrl ? { url: devServerUrl } : { file })
    .catch((failure: Error & Partial<LoadError>) => {
      // The user may close a window that is still loading.
      if (shown) return;
      const { description } = failure;
      options.onFailure(
        description === undefined
          ? failure
          : new Error(`The window's page could not be loaded: ${description}`),
      );
    });
  trace(`create-window:load-requested ${file}`);
  return window;
}
