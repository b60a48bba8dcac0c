/** `corvane://` links, which any program may open: each leads to one of the window's routes, to the service's mails, or nowhere. */
import { LOCAL_MAILS_LINK } from "#common/localMails.ts";
import { parseWorkDeepLink, WORK_ROUTE, workRouteFor } from "#common/workLinks.ts";

const ROUTES = [
  "chat",
  "memory",
  "library",
  "routines",
  "projects",
  "work",
  "files",
  "people",
  "vaults",
  "connections",
  "integrations",
  "privacy",
];
const SCHEME = "corvane://";

/**
 * Work routes carry more than a fixed name, so a pattern checks them instead of the list.
 */
export const isRoute = (route: string): boolean => ROUTES.includes(route) || WORK_ROUTE.test(route);

export const isLocalMailsLink = (value: string): boolean => value.replace(/\/$/, "") === LOCAL_MAILS_LINK;

export function parseCorvaneDeepLink(value: unknown): string | null {
  if (typeof value !== "string" || value.slice(0, SCHEME.length).toLowerCase() !== SCHEME) return null;
  const link = SCHEME + value.slice(SCHEME.length);
  if (link.toLowerCase().startsWith("corvane://work/")) return workRouteFor(parseWorkDeepLink(link)) ?? null;
  if (!URL.canParse(link)) return null;
  const { host, pathname } = new URL(link);
  const name = host === "open" ? pathname.split("/").find((part) => part !== "") : host;
  return name !== undefined && ROUTES.includes(name) ? name : null;
}

/**
 * Keeps the arguments that lead to a route, unchanged and in their order.
 */
export const sanitizeLaunchArgv = (argv: readonly string[] = []): string[] =>
  argv.filter((argument) => parseCorvaneDeepLink(argument) !== null);

export function findCorvaneDeepLink(argv: readonly string[] = []): string | null {
  const [first] = sanitizeLaunchArgv(argv);
  // Without a fitting argument `first` is undefined, which the parser turns into null.
  return parseCorvaneDeepLink(first);
}
