/** A name by which the user can tell a browser in the list of devices, such as "Firefox on Linux". */
import { cutText } from "#common/normalise.ts";

/** The first match holds: a user agent also names the browsers and systems that it imitates. */
const BROWSERS = Object.entries({
  Edge: /\bEdg(?:A|iOS)?\//,
  Opera: /\bOPR\//,
  Firefox: /(?:Firefox|FxiOS)\//,
  Chrome: /(?:Chrome|CriOS)\//,
  Safari: /Safari\//,
});
const SYSTEMS = Object.entries({
  Android: /Android/,
  iOS: /iPhone|iPad/,
  Windows: /Windows/,
  macOS: /Macintosh/,
  ChromeOS: /CrOS/,
  Linux: /Linux/,
});

/** The web app sends the start of its user agent as a name, which is the same for most browsers. */
export function nameDevice(given = "", userAgent = ""): string {
  if (given !== "" && !given.startsWith("Mozilla/")) return cutText(given, 50);
  const findIn = (names: typeof BROWSERS) => names.find(([, pattern]) => pattern.test(userAgent))?.[0];
  return [findIn(BROWSERS) ?? "Browser", findIn(SYSTEMS)].filter(Boolean).join(" on ");
}
