/** The pages that the desktop window may open in its frame. */

const ID = "[A-Za-z0-9_.:-]{1,128}";
const DESKTOP_ENTRY_PATTERN = new RegExp(`^/app/(?:work|projects/${ID}/work(?:/${ID})?)$`);

export function isDesktopPage(path: string): boolean {
  const climbs = path.split("/").some((segment) => segment === "." || segment === "..");
  return DESKTOP_ENTRY_PATTERN.test(path) && !climbs;
}

/** The asked-for path, or the chat when the frame may not open it. */
export const desktopEntryPath = (path: string): string => (isDesktopPage(path) ? path : "/app/chat");
