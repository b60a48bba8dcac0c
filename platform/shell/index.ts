/** The desktop shell on Chromium: what the core process knows as `Shell`, put together from its parts. */
import type { Shell } from "../../core/shell/types.ts";

export interface ChromiumShellOptions {
  /** Folder of the application; the parent of `core/`. */
  application: string;
  /** Folder of what ships beside it. */
  resources: string;
  /** The user's data; the browser's profiles lie there too. */
  userData: string;
  packaged: boolean;
  /** The entry script is the process's first argument. */
  developmentLaunch: boolean;
  /** Built page of the window, with the framed web app in its folder `vendor-spa`. */
  rendererFolder: string;
  /** The window's page gets the origin `https://desktop.<site>`, the framed web app `https://web.<site>`. */
  site: string;
  /** The one remote origin that the window may reach. */
  apiOrigin?: string;
  /** Path of the browser; without it the installed one is looked for. */
  chromium?: string;
  /** No display: the window exists but nobody sees it. */
  headless?: boolean;
  /** Ends the process when everything is closed. */
  exit?: () => void;
}

export async function createChromiumShell(options: ChromiumShellOptions): Promise<Shell> {
  throw new Error(`The desktop shell for ${options.application} is not ready yet.`);
}
