/** The entries of the sidebar and the account menu. */

export type NavFeature = "social" | "beta" | "marketplace";

/**
 * `feature` and `advanced` are only data here. The two filters at the end of the file apply them,
 * each to its own list.
 */
export interface NavEntry {
  readonly label: string;
  readonly to: string;
  /** Shows only while this feature is on. */
  readonly feature?: NavFeature;
  /** Shows only while Advanced features are on. */
  readonly advanced?: boolean;
}

/**
 * `as const` keeps the literal types while `satisfies` still checks each entry. The filter for
 * `more` relies on that: it uses `entry.feature` as a key without a check, so an entry there
 * without a feature would no longer compile.
 */
export const SIDEBAR_NAV = {
  simple: [
    { label: "Chat", to: "/app/chat" },
    { label: "History", to: "/app/chats" },
    { label: "Projects", to: "/app/projects" },
    { label: "Library", to: "/app/library" },
    { label: "Agents", to: "/app/agents" },
  ],
  pro: [{ label: "Routines", to: "/app/routines" }],
  more: [
    { label: "People", to: "/app/connections", feature: "social" },
    { label: "Feed", to: "/app/feed", feature: "social" },
    { label: "Rooms", to: "/app/rooms", feature: "social" },
    { label: "Groups", to: "/app/groups", feature: "social" },
    { label: "Shared", to: "/app/shared", feature: "social" },
    { label: "Whiteboards", to: "/app/whiteboards", feature: "beta" },
    { label: "Marketplace", to: "/app/marketplace", feature: "marketplace" },
  ],
  account: [
    { label: "Settings", to: "/app/settings/account" },
    { label: "Usage", to: "/app/usage", advanced: true },
    { label: "Advanced", to: "/app/advanced", advanced: true },
    { label: "Help", to: "/app/help" },
  ],
} as const satisfies Readonly<Record<string, readonly NavEntry[]>>;

/** Where the signed-in start page leads without the simple home. */
export const MEMORY_HOME = "/app/memory";

export const ENABLE_SOCIAL = true;
export const ENABLE_MARKETPLACE = true;
/** Hides everything that is still being tried out. */
export const betaFocus = false;

export function visibleMoreNav(
  switches: { social?: boolean; marketplace?: boolean; betaFocus?: boolean } = {},
): readonly NavEntry[] {
  // The spread comes last, so a switch that the caller passes replaces the constant of the same
  // name.
  const all = { social: ENABLE_SOCIAL, marketplace: ENABLE_MARKETPLACE, betaFocus, ...switches };
  // `betaFocus` overrules the others: with it on, the list is empty whatever else is set. With
  // social: false alone, Whiteboards and Marketplace remain.
  const on: Readonly<Record<NavFeature, boolean>> = {
    social: all.social && !all.betaFocus,
    marketplace: all.marketplace && !all.betaFocus,
    beta: !all.betaFocus,
  };
  return SIDEBAR_NAV.more.filter((entry) => on[entry.feature]);
}

/**
 * The parameter is widened to NavEntry because Settings and Help don't declare `advanced`. With
 * false, just these two remain, in their order.
 */
export const accountNav = (showAdvanced: boolean): readonly NavEntry[] =>
  SIDEBAR_NAV.account.filter((entry: NavEntry) => showAdvanced || !entry.advanced);
