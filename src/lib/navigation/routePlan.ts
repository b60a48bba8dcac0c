/**
 * The place of every path in the app's navigation. The app acts on the merge rows alone: an old address leads to the
 * tab or section that holds its content now.
 */
import { advancedAddress, libraryAddress, settingsAddress, usageAddress } from "./homes.ts";

/**
 * None of these names is read when the redirects are built: the map below goes by `into`, which
 * only `merge` sets. A row under "redirect" therefore names no target and causes no redirect
 * through this table.
 */
export type RoutePlan =
  "public" | "keep" | "pro" | "more" | "hidden" | "merge" | "redirect" | "admin" | "settings";

/**
 * Within this table an entry carries at most one of the two optional fields: `merge` fills `into`,
 * and `rows` fills `note` where a row brings one.
 */
export interface RoutePlanEntry {
  /**
   * May be a pattern with ":id", "?" or "*", except in merge rows. Those are found by exact
   * lookup, so a placeholder there would match only its own literal text.
   */
  readonly path: string;
  /**
   * Set by the block an entry stands in, so giving a path another plan means moving its row to
   * another block.
   */
  readonly plan: RoutePlan;
  /** The new home of a merged path. */
  readonly into?: string;
  /** For people who read the table. */
  readonly note?: string;
}

/**
 * A row is the bare path, or a pair when there is something to say about it. Both kinds may stand
 * in one list.
 */
type Rows = readonly (string | readonly [path: string, note: string])[];

/**
 * A bare string yields an entry without a `note` key, a pair one with it: "/login" becomes { path:
 * "/login", plan: "public" }, while ["/", "leads…"] also carries its text. The order of the rows
 * is kept.
 */
const rows = (plan: RoutePlan, paths: Rows): RoutePlanEntry[] =>
  paths.map((row) => (typeof row === "string" ? { path: row, plan } : { path: row[0], plan, note: row[1] }));

/**
 * The new home comes first and the old paths follow: merge("/app/chat", "/app", "/app/home") makes
 * two entries that both lead to /app/chat. All arguments are strings, so the compiler doesn't
 * notice when they are swapped.
 */
const merge = (into: string, ...paths: string[]): RoutePlanEntry[] =>
  paths.map((path) => ({ path, plan: "merge", into }));

/**
 * The blocks are joined into one flat list when the module loads, and the address helpers run at
 * that moment. An old path should have a single merge row, because for duplicates the later one
 * wins in the map below. A home should not itself be an old path, since the lookup takes one step
 * and doesn't follow chains. Many of these homes also appear in the table of former settings
 * sections, so a tab or section that moves has to be changed in both places.
 */
export const routePlan: readonly RoutePlanEntry[] = [
  ...rows("public", [
    ["/explore", "beta, not linked from the app"],
    ["/explore/:slug/:version", "beta, not linked from the app"],
    "/login",
    "/register",
    "/tester-accept",
    "/tester-confirm",
    "/tester-signup",
    "/password-reset",
    ["/intake/:formId", "a request form, opened from a link that the project owner shared"],
    "/verify-email",
    "/share/:id",
    ["/shared/:shareId", "the public read-only share receipt"],
    "/invite/:token?",
    ["/join/:token", "a whiteboard's invite link"],
    "/magic-login/:token?",
    "/oauth/callback",
    ["/allow-program", "another program asks for the user's memory; its sign-in leads here"],
    "/cookies",
    "/terms",
    "/refunds",
    "/privacy-policy",
    "/dpa",
    "/auth/local",
    ["/", "leads into the app or to the sign-in page"],
    ["*", "not found"],
  ]),

  ...rows("keep", [
    ["/app/chat", "the home: composer, model chip and privacy chip"],
    ["/app/chats", "History: search and filters"],
    "/app/projects",
    ["/app/library", "prompts, playbooks, personas, artifacts, memory library, reviews and imports"],
    ["/app/agents", "campus view first, for every user"],
    ["/app/settings/*", "the one Settings page"],
    "/app/help",
  ]),
  ...rows("pro", [
    ["/app/routines", "in the sidebar with Advanced features on; stays a page of its own"],
    ["/app/usage", "account menu, with Advanced features on"],
    ["/app/advanced", "account menu, with Advanced features on"],
  ]),
  ...rows("more", [
    ["/app/shared", "social feature"],
    ["/app/feed", "social feature"],
    ["/app/connections", "social feature"],
    ["/app/groups", "social feature"],
    ["/app/rooms", "social feature"],
    ["/app/whiteboards", "beta"],
    ["/app/marketplace", "marketplace feature"],
  ]),

  ...rows("hidden", [
    ["/app/conversation/:id", "from History"],
    ["/app/session/:id", "from the dashboard: what a deleted conversation cost"],
    ["/app/share-target", "from the system's share sheet"],
    ["/app/projects/:projectId/work", "from Projects: the task board"],
    ["/app/projects/:projectId/work/plan", "from the task board: plan, report and templates"],
    ["/app/projects/:projectId/work/setup", "from the task board: request forms, workflows and connections"],
    ["/app/projects/:projectId/work/:itemId", "from the task board: one task's details"],
    ["/app/memory/library/:id", "from the Library's memory tab"],
    ["/app/import", "from the Library's tab of reviews and imports"],
    ["/app/prompts/publish", "from the Library's prompts tab"],
    ["/app/prompts/:slug", "from the Library's prompts tab"],
    ["/app/playbooks/:id/edit", "from the Library's playbooks tab"],
    ["/app/artifacts/new", "from a reply, or the Library's artifacts"],
    ["/app/artifacts/:id", "from the Library's artifacts"],
    ["/app/artifacts/:id/edit", "from the Library's artifacts"],
    ["/app/digest", "a placeholder, no link"],
    ["/app/settings/vendors/bulk", "from the Settings group of model vendors"],
    ["/app/billing/spend/by-context", "from the help on analytics"],
    ["/app/help/:slug", "from Help"],
    ["/app/team", "from the workspace switcher"],
    ["/app/groups/:groupId", "from Groups"],
    ["/app/rooms/:spaceId", "from Rooms"],
    ["/app/rooms/:spaceId/:roomId", "from Rooms"],
    ["/app/whiteboard/:id", "from Whiteboards"],
    ["/app/marketplace/publish-pack", "from the Marketplace"],
    ["/app/marketplace/:kindSlug", "from the Marketplace"],
    ["/app/dashboard", "from the help"],
    ["/app/sources", "beta, no link"],
    ["/app/contributor", "beta, no link"],
    ["/app/benchmarks", "beta, no link"],
    ["/app/review", "beta, no link"],
    ["/app/chat/modes", "from the composer's line about the chosen mode"],
    ["/app/compare", "from the modes page"],
    ["/app/debate", "from the modes page"],
  ]),

  ...merge("/app/chat", "/app", "/app/home"),
  ...merge("/app/chats", "/app/history"),
  ...merge(settingsAddress("chat", "overview"), "/app/memory"),
  ...merge(settingsAddress("chat", "memory-settings"), "/app/memory/settings"),
  ...merge(settingsAddress("chat", "answer-model"), "/app/settings/answer-model"),
  ...merge(settingsAddress("privacy", "privacy"), "/app/privacy"),
  ...merge(settingsAddress("privacy", "data"), "/app/settings/data"),
  ...merge(settingsAddress("plan", "providers"), "/app/vendors"),
  ...merge(settingsAddress("plan", "preferences"), "/app/settings/vendor-preferences"),
  ...merge(settingsAddress("plan", "connected-apps"), "/app/settings/integrations"),
  ...merge(libraryAddress("memory-library"), "/app/memory/library"),
  ...merge(libraryAddress("memory-reviews"), "/app/memory/reviews", "/app/memory/imports"),
  ...merge(libraryAddress("prompts"), "/app/prompts"),
  ...merge(libraryAddress("playbooks"), "/app/playbooks", "/app/skills"),
  ...merge(libraryAddress("personas"), "/app/settings/personas"),
  ...merge(libraryAddress("saved"), "/app/artifacts"),
  ...merge(usageAddress("spend"), "/app/billing/spend"),
  ...merge(usageAddress("budgets"), "/app/budget", "/app/settings/budgets"),
  ...merge(usageAddress("savings"), "/app/finops"),
  ...merge(usageAddress("usage"), "/app/analytics"),
  ...merge(usageAddress("activity"), "/app/activity"),
  ...merge(usageAddress("reports"), "/app/reports"),
  ...merge(advancedAddress("memory-profiles"), "/app/memory/profiles"),
  ...merge(advancedAddress("retrieval"), "/app/settings/memory-context"),
  ...merge(advancedAddress("context"), "/app/settings/context"),
  ...merge(advancedAddress("scope"), "/app/context/promote"),
  ...merge(advancedAddress("cost-vs-quality"), "/app/settings/cost-vs-quality"),
  ...merge(advancedAddress("prep-model"), "/app/settings/prep-model"),
  ...merge(advancedAddress("api-keys"), "/app/settings/developer"),
  ...merge(advancedAddress("tool-audit"), "/app/settings/tool-audit"),
  ...merge(advancedAddress("trace"), "/app/settings/trace"),

  ...rows("redirect", [
    "/request-access",
    "/forgot-password",
    "/reset-password",
    "/family/privacy",
    "/family/terms",
    "/privacy",
    "/free",
    "/welcome",
    ["/app/onboarding", "first run is the empty chat with a starter and a checklist"],
    ["/app/work", "from the desktop window: the active project's tasks"],
    "/app/memory/entries",
    "/app/settings/memory/library",
    "/app/settings/memory/library/:id",
    "/app/settings/memory/reviews",
    "/app/settings/memory/profiles",
    "/app/settings/memory/imports",
    "/app/settings/memory/entries",
    "/app/vendor-memory",
    "/app/policy",
    "/app/rules",
    "/app/behaviors",
    "/app/personas",
    "/app/profiles",
    "/app/appearance",
    "/app/settings/vendors",
    "/app/context",
    "/app/data",
    "/app/developer",
    "/app/integrations",
    "/app/shared-conversations",
    ["/app/*", "not found, inside the app"],
  ]),
  ...rows("admin", [
    "/app/admin/dashboard",
    ["/app/admin/access", "from its notices and the audit log"],
    "/app/admin/bug-reports",
    "/app/admin/moderation",
    "/app/admin/metrics",
    "/app/admin/metrics/alpha-cohort",
    "/app/admin/team-analytics",
    "/app/admin/policy-compliance",
    "/app/admin/compliance-export",
    "/app/admin/audit-log",
    "/app/admin/sso",
    "/app/admin/dlp",
    "/app/admin/budgets",
    "/app/admin/storage",
    ["/app/__components", "the component demo"],
  ]),
  ...rows("settings", [
    ["/app/settings/memory", "a removed group; the Settings page leads to its new home"],
    "/app/settings/appearance",
    ["/app/settings/plan", "model vendors, vendor preferences and connected applications"],
    "/app/settings/account",
  ]),
];

/**
 * Entries without `into` contribute an empty list and vanish; the others become one pair of old
 * path and new home. `as const` keeps each pair a tuple, which the Map constructor's types need.
 * Lookups are exact: "/app/prompts" is found, "/app/prompts/my-slug" is not, and so that page
 * keeps its own route.
 */
export const MERGED_PATH_REDIRECTS: ReadonlyMap<string, string> = new Map(
  routePlan.flatMap(({ path, into }) => (into ? [[path, into] as const] : [])),
);

/** The new home with the current query carried over; the home's own parameters win. */
export function mergeRedirectTarget(into: string, search: string): string {
  // "/app/library?tab=prompts" splits into "/app/library" and "tab=prompts". A home without a
  // query, such as "/app/chat", leaves the second part to its default. The limit of 2 discards
  // whatever follows a second question mark, so a home may contain only one.
  const [base = "", ownQuery = ""] = into.split("?", 2);
  // Starting from the home's own parameters puts them first in the result and lets the loop below
  // see which names are already taken.
  const query = new URLSearchParams(ownQuery);
  // URLSearchParams skips a leading question mark, so the browser's `location.search` can be
  // passed as it is, and an empty string gives no rounds.
  for (const [name, value] of new URLSearchParams(search)) {
    // The check runs against the query as it grows, so it also drops repeats within the old
    // address: "?q=a&q=b" carries over q=a alone. With the home "/app/library?tab=prompts", the
    // search "?tab=x&sort=new" loses its tab and keeps the sort.
    if (!query.has(name)) query.append(name, value);
  }
  // The text is encoded afresh, so a space written as "%20" comes out as "+". Both read back as
  // the same value.
  const text = query.toString();
  // Without any parameter the question mark is left out too: "/app/chat" with an empty search
  // stays "/app/chat".
  return text ? `${base}?${text}` : base;
}
