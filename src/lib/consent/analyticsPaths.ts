/**
 * Which parts of an address name a person's thing. Measurement sees such a part as ":id" or not at all. Plain code
 * without the app's modules around it, because the agreement documents run it on their own.
 */

/** The segment after one of these is always an identifier. */
const ANALYTICS_DYNAMIC_PARENTS = new Set([
  "explore",
  "invite",
  "join",
  "magic-login",
  "share",
  "artifacts",
  "conversation",
  "groups",
  "help",
  "marketplace",
  "playbooks",
  "prompts",
  "rooms",
  "session",
  "whiteboard",
  "library",
]);

const looksLikeId = (segment: string) =>
  segment.length > 24 ||
  /^[0-9a-f]{8,}$/i.test(segment) ||
  /^\d+$/.test(segment) ||
  (segment.length >= 8 && /\d/.test(segment) && /[a-z]/i.test(segment));

const PLACEHOLDER = ":id";

/** The path with every identifier replaced. */
export function redactAnalyticsPath(path: string): string {
  let nextIsId = false;
  const segments = (path || "/").split("/").map((segment) => {
    if (!segment) return segment;
    const isParent = ANALYTICS_DYNAMIC_PARENTS.has(segment);
    const hidden = nextIsId || (!isParent && looksLikeId(segment));
    nextIsId = isParent;
    return hidden ? PLACEHOLDER : segment;
  });
  return segments.join("/") || "/";
}

export const hasIdentifier = (path: string): boolean =>
  redactAnalyticsPath(path).split("/").includes(PLACEHOLDER);

const SECRET_PREFIXES = [
  "/invite/",
  "/join/",
  "/intake/",
  "/magic-login/",
  "/password-reset",
  "/verify-email",
  "/share/",
  "/shared/",
];
const SECRET_PAGES = ["/oauth/callback", "/auth/local", "/allow-program"];

/** True for pages that are opened with a token or a key in their address. */
export const carriesSecret = (path: string): boolean =>
  SECRET_PAGES.includes(path) || SECRET_PREFIXES.some((prefix) => path.startsWith(prefix));
