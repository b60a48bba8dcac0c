/** The commands of the palette, in the order in which they are listed, and the filter over them. */
import { foldForSearch } from "#common/foldText.ts";
import type { ControlTarget } from "../app/controlFocus.ts";
import type { HashRoute, SettingsRoute } from "../app/routes.ts";

/**
 * Holds the palette's commands as one constant list and searches it by words. Each command pairs a
 * kind with a target of the matching type, and the palette decides by the kind what to call. Most
 * entries are written as compact rows that group expands under a shared heading; the chat controls
 * have a shorter row of their own, and the appearance command is written out in full.
 * filterPaletteCommands only leaves entries out, so the order of the table is the order on the
 * screen.
 */
type Action =
  | { kind: "route"; target: HashRoute }
  | { kind: "settings"; target: SettingsRoute }
  | { kind: "control"; target: ControlTarget }
  | { kind: "appearance"; target: "open" };

/**
 * The intersection spreads over the union, so a test of kind still tells which target type a
 * finished command has.
 */
export type PaletteCommand = Action & {
  /**
   * Differs for each command in the table, and becomes the id of its row in the list.
   */
  id: string;
  group: string;
  title: string;
  subtitle: string;
  /** A hint only; nothing is bound to it. */
  shortcut?: string;
  /**
   * One or two characters drawn as the row's mark, such as "§" or "Aa".
   */
  glyph: string;
  /**
   * Set for "mode-memory" alone. Where it is absent, toItem turns it into false.
   */
  glyphAccent?: boolean;
  /**
   * Extra words to be found by. They are searched together with the title, subtitle and group, but
   * toItem gives them no visible place in the row.
   */
  keywords: readonly string[];
};

/**
 * The order counts: all six entries are strings, so two that are swapped still pass the type check
 * and merely show up in the wrong place.
 */
type Row = [id: string, title: string, subtitle: string, shortcut: string, glyph: string, keywords: string];

/**
 * Each row is an action followed by the six strings of Row. Keywords are split at single spaces,
 * so "routines schedule automation jobs" gives four of them, and a keyword cannot itself contain a
 * space.
 */
const group = (name: string, rows: readonly (readonly [Action, ...Row])[]): PaletteCommand[] =>
  rows.map(([action, id, title, subtitle, shortcut, glyph, keywords]) => ({
    ...action,
    id,
    group: name,
    title,
    subtitle,
    shortcut,
    glyph,
    keywords: keywords.split(" "),
  }));

/**
 * This helper and the next set kind and target together, so a row cannot pair the kind "route"
 * with a target that is no HashRoute.
 */
const route = (target: HashRoute): Action => ({ kind: "route", target });
const settings = (target: SettingsRoute): Action => ({ kind: "settings", target });

/**
 * Target, title, subtitle and keywords, in that order. There is no shortcut here, so these rows
 * end without a key cap. Their glyph is the title's first letter, which is "S" for all four.
 */
const CONTROLS: readonly (readonly [ControlTarget, string, string, string])[] = [
  ["mode", "Switch mode", "Smart, Private, or Incognito for this chat", "privacy smart private incognito"],
  ["model", "Switch model", "Choose the model that answers", "model vendor catalog"],
  [
    "strategy",
    "Switch strategy",
    "One model, Compare answers, Debate, or Best of several",
    "strategy debate council compare",
  ],
  [
    "limits",
    "Spending limits",
    "Cap what a message, a day, or a month may cost",
    "spend limit budget cap cost",
  ],
];

/**
 * Nothing ranks the matches. A search for "memory" lists the chat command ahead of the memory one,
 * because its subtitle contains the word and it stands earlier here.
 */
export const PALETTE_COMMANDS: readonly PaletteCommand[] = [
  ...group("Workspace Modes", [
    [
      route("chat"),
      "mode-chat",
      "Open Cross-Vendor Chat",
      "Route prompts across models with shared project memory",
      "G C",
      "C",
      "chat prompt conversation model council debate compare",
    ],
    [
      route("memory"),
      "mode-memory",
      "Browse Unified Memory",
      "Search imported conversations, facts, and portable archives",
      "G M",
      "M",
      "memory history archive search recall export",
    ],
    [
      route("library"),
      "mode-library",
      "Open Artifact Library",
      "Prompts, playbooks, personas, and signed primitives",
      "G L",
      "L",
      "library artifacts prompts playbooks personas marketplace",
    ],
    [
      route("routines"),
      "mode-routines",
      "Manage Scheduled Routines",
      "Recurring background runs and execution history",
      "G R",
      "R",
      "routines schedule automation jobs",
    ],
  ]).map((command) => (command.id === "mode-memory" ? { ...command, glyphAccent: true } : command)),
  ...group("Navigation", [
    [
      route("files"),
      "nav-files",
      "Go to Files",
      "Local folders, indexing status, and encrypted sharing between your devices",
      "G F",
      "F",
      "files folders documents local index",
    ],
    [
      route("projects"),
      "nav-projects",
      "Go to Projects Workbench",
      "Curate project briefs and context memories",
      "G P",
      "P",
      "projects context brief workspace",
    ],
    [
      route("work"),
      "nav-work",
      "Go to All Project Work",
      "Tasks, plans, and progress across every project",
      "G W",
      "W",
      "work tasks board plan portfolio kanban todo agents",
    ],
    [
      route("people"),
      "nav-people",
      "Go to People and Rooms",
      "Team members, shared rooms, and collaborative whiteboards",
      "G T",
      "T",
      "people team rooms whiteboard collaboration",
    ],
    [
      route("vaults"),
      "nav-vaults",
      "Go to Device Vaults and Keys",
      "Inspect cryptographic device identity and signing fingerprints",
      "G V",
      "V",
      "vaults keys identity fingerprint recovery",
    ],
  ]),
  ...group("Settings and Governance", [
    [
      settings("privacy"),
      "settings-privacy",
      "Privacy and Data Route Controls",
      "Local plane, cloud boundary, wire redaction, and data erasure",
      "S P",
      "§",
      "privacy redaction gdpr erasure export boundary",
    ],
    [
      settings("connections"),
      "settings-connections",
      "Vendor Connections and Keys",
      "Connect Anthropic, OpenAI, Gemini, Mistral, and more",
      "S C",
      "K",
      "connections vendors keys providers openai anthropic gemini mistral",
    ],
    [
      settings("usage"),
      "settings-usage",
      "Spend, FinOps and Usage",
      "Token spend and this month's usage",
      "S U",
      "$",
      "finops spend cost usage budget",
    ],
    [
      settings("integrations"),
      "settings-integrations",
      "Developer Integrations",
      "Model Context Protocol, editors, and system permissions",
      "S I",
      "I",
      "integrations mcp developer vscode cursor agents browser",
    ],
  ]),
  ...CONTROLS.map(
    ([target, title, subtitle, keywords]): PaletteCommand => ({
      kind: "control",
      target,
      id: `control-${target}`,
      group: "Chat controls",
      title,
      subtitle,
      glyph: title.charAt(0),
      keywords: keywords.split(" "),
    }),
  ),
  {
    kind: "appearance",
    target: "open",
    id: "appearance-open",
    group: "Appearance",
    title: "Customize Appearance and Palette",
    subtitle: "Switch theme mode, color palette, typography, and density",
    shortcut: "Ctrl ,",
    glyph: "Aa",
    keywords: ["appearance", "theme", "dark", "light", "palette", "font", "density"],
  },
];

/** Every word of the query must occur somewhere in a command's texts. */
export function filterPaletteCommands(
  query = "",
  commands: readonly PaletteCommand[] = PALETTE_COMMANDS,
): readonly PaletteCommand[] {
  // Splitting "" gives one empty string, and spaces at the ends give empty strings too. Dropping
  // them turns " go  files " into "go" and "files", and a blank query into no words at all.
  const words = foldForSearch(query).split(/\s+/).filter(Boolean);
  // The given array itself is returned here, not a copy, which is why the result is readonly.
  if (words.length === 0) return commands;
  return commands.filter((command) => {
    // Query and texts go through the same folding, or they could not be compared. The shortcut is
    // left out, so typing its letters does not look it up.
    const texts = foldForSearch(
      [command.title, command.subtitle, command.group, ...command.keywords].join(" "),
    );
    // A word may match in the middle of another, and each may match in a different text: "theme
    // dark" finds the appearance command, and "key" is found within "keys".
    return words.every((word) => texts.includes(word));
  });
}
