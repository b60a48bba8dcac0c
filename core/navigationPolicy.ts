/** Where the window's page and its frames may go, and which links leave for the system browser. */

import { settings } from "#node/settings.ts";
import { isAllowedRendererUrl } from "./bridge/registration.ts";

const SIGN_IN_PATH = /^\/(?:v1\/oauth\/[a-z]+|(?:login|register|auth\/local|oauth\/callback)(?:\/|$))/;

/** The entry page itself with any fragment, or any page of a development server. */
export const isTopLevelNavigationAllowed = (rendererEntry: string, url: string): boolean =>
  isAllowedRendererUrl(url, rendererEntry);

/** The address to open in the system browser when a framed page leads to a sign-in page of ours, else null. */
export function signInUrlForBrowser(url: string, extraHosts: readonly string[] = []): string | null {
  if (!URL.canParse(url)) return null;
  const target = new URL(url);
  const ours = [...settings.signInHosts, ...extraHosts].includes(target.hostname);
  const plain = target.protocol === "https:" && !target.username && !target.password;
  return ours && plain && SIGN_IN_PATH.test(target.pathname) ? target.href : null;
}
