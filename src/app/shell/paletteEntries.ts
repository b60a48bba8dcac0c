/** What the command palette offers, group by group. */

import {
  ChartColumn,
  CircleHelp,
  Columns3,
  CreditCard,
  type LucideIcon,
  MessageSquare,
  Palette,
  PanelRight,
  Route,
  ScrollText,
  Search,
  Settings,
  Shield,
  SlidersHorizontal,
  Sparkles,
  Swords,
  UserRound,
  Users,
  Zap,
} from "lucide-react";
import { CHAT_MODE_NAMES } from "#common/chat/modeNames.ts";
import { foldForSearch } from "#common/foldText.ts";
import { pathSegment } from "#common/pathSegment.ts";
import { pinOf } from "../../lib/chat/models.ts";
import type { RailView } from "../../lib/inspector/RightRailProvider.tsx";
import {
  ADVANCED_TABS,
  advancedAddress,
  LIBRARY_MEMORY_SECTIONS,
  LIBRARY_TABS,
  libraryAddress,
  SETTINGS_GROUP_SECTIONS,
  SETTINGS_GROUPS,
  settingsAddress,
  USAGE_TABS,
  usageAddress,
} from "../../lib/navigation/homes.ts";
import { navIcon } from "../../lib/navigation/icons.ts";
import { SIDEBAR_NAV, visibleMoreNav } from "../../lib/navigation/sections.ts";
import type { ModelDescriptor } from "../../lib/preferences/modelFilter.ts";
import { loadCustomThemes, PICKABLE_THEMES } from "../../theme/index.ts";
import type { ConversationLink } from "./api.ts";

/**
 * The ids are built with a prefix for their kind, such as “dest-”, “conv-” or “model-”, so that a
 * persona and a conversation that share a raw id still give two different entries.
 */
export interface PaletteEntry {
  id: string;
  label: string;
  icon: LucideIcon;
  category: string;
  /** The second line. */
  breadcrumb: string;
  /** Other words by which it is found. */
  words?: readonly string[];
  run(): void;
}

/**
 * What the entries are built from and what they set off. Pages and strategies come from constants
 * instead, and a visitor's own themes from loadCustomThemes().
 */
export interface PaletteSources {
  showAdvanced: boolean;
  models: readonly ModelDescriptor[];
  personas: readonly { id: string; name?: string | null }[];
  conversations: readonly ConversationLink[];
  goTo(path: string): void;
  startNewChat(): void;
  openInspector(view: RailView): void;
  /** Leads to the chat, where the choice then holds. */
  chooseInChat(what: "strategy" | "model", value: string): void;
  setThemeId(id: string): void;
  activatePersona(id: string): void;
}

/**
 * Both limits keep the front of the list they are given, so its order decides what is left out: of
 * 40 models the last ten get no entry.
 */
const MAX_MODELS = 30;
const MAX_CONVERSATIONS = 50;

/**
 * Put together once, when the module loads, so the answer that visibleMoreNav() gives then holds
 * until the page is loaded again.
 */
const DESTINATIONS = [...SIDEBAR_NAV.simple, ...SIDEBAR_NAV.pro, ...visibleMoreNav(), ...SIDEBAR_NAV.account];

/**
 * The keys are compared with whole addresses. One that differs from what settingsAddress()
 * returns, if only by a slash at the end, is passed over and navIcon() decides.
 */
const FURTHER_ICONS: Readonly<Record<string, LucideIcon>> = {
  "/app/usage": ChartColumn,
  "/app/advanced": SlidersHorizontal,
  "/app/help": CircleHelp,
  "/app/settings/account": Settings,
  "/app/settings/appearance": Palette,
  "/app/settings/privacy": Shield,
  "/app/settings/plan": CreditCard,
};

/**
 * The keys are the ids of settings groups, not addresses. They count only for groups listed under
 * “Settings”; one that is already a destination gets its entry without them.
 */
const SETTINGS_WORDS: Readonly<Record<string, readonly string[]>> = {
  plan: ["vendors", "providers", "api keys"],
};

/**
 * The value is what the chat receives. “standard” is also compared in buildPaletteEntries, where
 * it is the one strategy offered while showAdvanced is off, so the two have to change together.
 */
const STRATEGY_COMMANDS = [
  { id: "str-standard", label: "Standard strategy", value: "standard" },
  { id: "str-multi", label: "Multi-perspective strategy", value: "multi-perspective" },
  { id: "str-adv", label: "Adversarial strategy", value: "adversarial" },
];

/** The tabs of pages, which nobody lists before they are searched for. */
const TABS = [
  ...[...LIBRARY_TABS, ...LIBRARY_MEMORY_SECTIONS].map(({ id, label }) => ({
    ...{ label, to: libraryAddress(id), home: "Library", path: "/app/library" },
  })),
  ...SETTINGS_GROUPS.flatMap((group) =>
    SETTINGS_GROUP_SECTIONS[group.id]
      .filter(({ label }) => label !== group.label)
      .map(({ id, label }) => ({
        ...{ label, to: settingsAddress(group.id, id), home: "Settings", path: settingsAddress(group.id) },
      })),
  ),
  ...USAGE_TABS.map(({ id, label }) => ({
    ...{ label, to: usageAddress(id), home: "Usage", path: "/app/usage" },
  })),
  ...ADVANCED_TABS.map(({ id, label }) => ({
    ...{ label, to: advancedAddress(id), home: "Advanced", path: "/app/advanced" },
  })),
];

/**
 * The table above comes before navIcon(). A tab passes the path of its home and not its own
 * address, so each tab of Usage gets the chart.
 */
const iconOf = (path: string) => FURTHER_ICONS[path] ?? navIcon(path);
/**
 * Listeners on the window run before this returns. Nothing is kept for one that is added later.
 */
export const tellChat = (event: string, detail: object) =>
  void window.dispatchEvent(new CustomEvent(event, { detail }));

/**
 * The category comes from the group. A draft names its second line only where that should differ
 * from the category.
 */
type Draft = Omit<PaletteEntry, "category" | "breadcrumb"> & { breadcrumb?: string };
/**
 * The draft is spread last, so its own breadcrumb replaces the category: “Compare” style entries
 * keep their sentence, while a destination shows “Navigation”. A breadcrumb that is present but
 * undefined would win too, so a draft with an optional text must fill it in, as the themes do with
 * “Apply theme”.
 */
const group = (category: string, drafts: Draft[]): PaletteEntry[] =>
  drafts.map((draft) => ({ category, breadcrumb: category, ...draft }));

/**
 * The groups stand in the order of this array. Each call builds all entries anew and reads the
 * custom themes again. Results that depend on the query come from tabEntries and
 * historySearchEntry instead.
 */
export function buildPaletteEntries(sources: PaletteSources): PaletteEntry[] {
  const { goTo, openInspector } = sources;
  // A settings group whose address is already a destination is dropped here, or the same page
  // would be listed under both “Navigation” and “Settings”.
  const furtherSettings = SETTINGS_GROUPS.map((settings) => ({
    ...settings,
    to: settingsAddress(settings.id),
  })).filter(({ to }) => !DESTINATIONS.some((destination) => destination.to === to));
  return [
    ...group("Workbench", [
      {
        id: "workbench-new-chat",
        label: "New chat",
        icon: MessageSquare,
        breadcrumb: "Start a new conversation",
        run: sources.startNewChat,
      },
      {
        id: "workbench-chat-modes",
        label: "Chat modes",
        icon: Users,
        breadcrumb: "One model, or several that answer together",
        run: () => goTo("/app/chat/modes"),
      },
      {
        id: "workbench-compare",
        label: CHAT_MODE_NAMES.compare,
        icon: Columns3,
        breadcrumb: "One question, several answers side by side",
        run: () => goTo("/app/compare"),
      },
      {
        id: "workbench-debate",
        label: "Debate",
        icon: Swords,
        breadcrumb: "Models argue for and against",
        run: () => goTo("/app/debate"),
      },
      {
        id: "workbench-open-inspector",
        label: "Open inspector",
        icon: PanelRight,
        breadcrumb: "Trace and logs panel",
        run: () => openInspector("trace"),
      },
      {
        id: "workbench-execution-trace",
        label: "Execution trace",
        icon: Route,
        breadcrumb: "Inspect routing, model calls, tokens, and cost",
        // The same view as “Open inspector”, found by other words.
        run: () => openInspector("trace"),
      },
      {
        id: "workbench-session-log",
        label: "Session log",
        icon: ScrollText,
        breadcrumb: "Open inspector logs",
        // The log is the view that the rail calls “messaging”; the label has no part in choosing
        // it.
        run: () => openInspector("messaging"),
      },
    ]),
    ...group(
      "Navigation",
      DESTINATIONS.map(({ label, to }) => ({
        id: `dest-${to}`,
        label,
        icon: iconOf(to),
        run: () => goTo(to),
      })),
    ),
    ...group(
      "Settings",
      furtherSettings.map(({ id, label, to }) => ({
        id: `dest-settings-${id}`,
        label,
        icon: iconOf(to),
        words: SETTINGS_WORDS[id] ?? [],
        run: () => goTo(to),
      })),
    ),
    ...group(
      "Strategy",
      STRATEGY_COMMANDS.filter(({ value }) => sources.showAdvanced || value === "standard").map(
        ({ id, label, value }) => ({
          id,
          label,
          icon: Zap,
          run: () => sources.chooseInChat("strategy", value),
        }),
      ),
    ),
    ...group(
      "Themes",
      [...PICKABLE_THEMES, ...loadCustomThemes()].map(({ id, name, description }) => ({
        id: `theme-${id}`,
        label: `Theme: ${name || id}`,
        icon: Palette,
        breadcrumb: description ?? "Apply theme",
        run: () => sources.setThemeId(id),
      })),
    ),
    ...group(
      "Models",
      sources.models.slice(0, MAX_MODELS).map((model) => ({
        id: `model-${pinOf(model)}`,
        label: model.display_name || model.model_id,
        icon: Sparkles,
        breadcrumb: model.vendor,
        // The same pin forms the entry's id and the choice, so two models that differ only in
        // their vendor's label stay as distinct as pinOf() makes them.
        run: () => sources.chooseInChat("model", pinOf(model)),
      })),
    ),
    ...group(
      "Personas",
      sources.personas.map(({ id, name }) => ({
        id: `profile-${id}`,
        label: name || id,
        icon: UserRound,
        breadcrumb: "Persona",
        // Two steps: the first goes to the caller, the second to a chat that is listening on the
        // window at this moment.
        run() {
          sources.activatePersona(id);
          tellChat("dw:set-profile", { profile: id });
        },
      })),
    ),
    ...group(
      "Recent conversations",
      sources.conversations.slice(0, MAX_CONVERSATIONS).map(({ id, title }) => ({
        id: `conv-${id}`,
        label: title || id,
        icon: MessageSquare,
        breadcrumb: "Conversation",
        // The id passes through pathSegment() because it becomes one part of an address. The
        // entry's own id keeps it as it came.
        run: () => goTo(`/app/conversation/${pathSegment(id)}`),
      })),
    ),
  ];
}

/** The tabs that have a word beginning with the query, which leads past the pages that only hold its letters. */
export function tabEntries(query: string, goTo: PaletteSources["goTo"]): PaletteEntry[] {
  const wanted = foldForSearch(query);
  // The space before both sides ties the match to the beginning of a word. The folded label “api
  // keys” is searched as “ api keys”, which holds “ ke” but not “ eys”. If nothing is left of the
  // query after folding, a lone space is sought and every tab matches.
  return TABS.filter(({ label }) => ` ${foldForSearch(label)}`.includes(` ${wanted}`)).map(
    ({ label, to, home, path }) => ({
      ...{ id: `tab-${to}`, label, icon: iconOf(path), category: "Pages", breadcrumb: home },
      run: () => goTo(to),
    }),
  );
}

/** The palette knows the newest conversations. This leads on to all of them, with the same words. */
export const historySearchEntry = (query: string, goTo: PaletteSources["goTo"]): PaletteEntry => ({
  id: "search-history",
  label: `Search History for “${query}”`,
  icon: Search,
  category: "History",
  breadcrumb: "All conversations, by their titles",
  // URLSearchParams escapes the query, so an “&” or “#” in it stays part of the search instead of
  // cutting it short.
  run: () => goTo(`/app/chats?${new URLSearchParams({ q: query })}`),
});

/** Whether the query's characters occur in the text in their order, with or without others between them. */
export function matchesSubsequence(text: string, query: string): boolean {
  const folded = foldForSearch(text);
  // Where the search for the next character begins, one past the last hit. In “theme”, “tm” finds
  // t at 0 and m at 3. For “mt”, m moves this to 4, and no t follows.
  let from = 0;
  for (const character of foldForSearch(query)) {
    from = folded.indexOf(character, from) + 1;
    // indexOf gives -1 for a missing character, which the added one turns into 0. A hit at the
    // very start gives 1, so 0 can't mean anything else.
    if (from === 0) return false;
  }
  // A query with no characters left after folding gets here at once and matches any text.
  return true;
}
