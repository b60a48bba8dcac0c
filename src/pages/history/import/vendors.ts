/** The assistants that history can be imported from, and how one gets each one's export. */
import type { ExportVendor } from "#common/imports/conversation.ts";
import { TAKEOUT_FORMAT_HINT } from "#common/imports/entries.ts";

/**
 * Describes each vendor as data: its label, the files it accepts and the steps to its export.
 * Three small builders make the entries, `cloud` for services with a downloadable export, `open`
 * for a first step with a link, and `editor` for local programs. `IMPORT_VENDORS` joins them into
 * one list, with the services first. Whether an entry has a `reader` decides its path in the
 * wizard: with one the user uploads a file, without one they see the steps only.
 */
export interface ImportStep {
  text: string;
  link?: { label: string; href: string };
  command?: string;
}

export interface ImportVendor {
  /**
   * Equal to `reader` where there is one. The wizard relies on this when it looks up the entry of
   * a detected vendor by its key.
   */
  key: string;
  label: string;
  /** Local tools have none: the command-line tool reads their files. */
  reader?: ExportVendor;
  /**
   * Goes with `reader`: the entries for local tools leave out both.
   */
  accept?: string;
  steps: readonly ImportStep[];
}

const JSON_OR_ARCHIVES = ".json,.zip,application/json,application/zip";
/**
 * Covers what the single vendors accept, including the `.csv` of Copilot and the `.js` of Grok. A
 * vendor with a further file type needs it added here too.
 */
export const ANY_EXPORT = `${JSON_OR_ARCHIVES},.csv,.js`;

/**
 * Without `key` and `reader`, because both are filled in from the entry's name in `CLOUD_VENDORS`
 * and so can't differ from it.
 */
type Way = Omit<ImportVendor, "key" | "reader">;

/**
 * The first step is a whole `ImportStep`, since it carries the link; the others are plain texts
 * and get wrapped.
 */
const cloud = (label: string, accept: string, first: ImportStep, ...others: string[]): Way => ({
  label,
  accept,
  steps: [first, ...others.map((text) => ({ text }))],
});
const open = (text: string, href: string, label = "Open export settings ↗"): ImportStep => ({
  text,
  link: { label, href },
});

/** An editor that keeps its chats in a form of its own, which the command-line tool can't read. */
const editor = (key: string, label: string): ImportVendor => ({
  key,
  label,
  steps: [
    { text: `${label} stores chats locally, in a form that Corvane can't read: save them as Markdown files` },
    { text: "Run this in your terminal:", command: "dw import <path>" },
    { text: "Your chats will appear in Corvane Desktop automatically" },
  ],
});

/** It is recognised and not offered: who has its file came from its page. */
export const OWN_EXPORT: ImportVendor = {
  key: "corvane",
  reader: "corvane",
  ...cloud("Corvane", JSON_OR_ARCHIVES, {
    text: "Open Settings → Privacy and data → Your data, and choose “Download my data”",
  }),
};

/** In the order in which they are offered. */
const CLOUD_VENDORS: Record<Exclude<ExportVendor, "corvane">, Way> = {
  chatgpt: cloud(
    "ChatGPT",
    JSON_OR_ARCHIVES,
    open("Open ChatGPT → Settings → Data Controls", "https://chatgpt.com/#settings/DataControls"),
    'Click "Export Data" and wait for the email',
    "Download the ZIP from the email link",
    "Come back here and upload the downloaded file",
  ),
  claude: cloud(
    "Claude",
    JSON_OR_ARCHIVES,
    open("Open Claude → Settings → Data & Privacy", "https://claude.ai/settings/data-privacy-controls"),
    'Click "Export Data" and wait for the email',
    "Check your email for the download link",
    "Upload the file here",
  ),
  gemini: cloud(
    "Gemini",
    JSON_OR_ARCHIVES,
    open("Open Google Takeout — select Gemini activity", "https://takeout.google.com/"),
    'Deselect all, then enable "My Activity" — find Gemini/Bard',
    `${TAKEOUT_FORMAT_HINT}. Choose ZIP format, create export, download when ready`,
    "Upload the ZIP here",
  ),
  perplexity: cloud(
    "Perplexity",
    JSON_OR_ARCHIVES,
    open("Open Perplexity → Settings → Account", "https://www.perplexity.ai/settings/account"),
    'Find "Export threads" and download threads.json',
    "Upload the file here",
  ),
  copilot: cloud(
    "Copilot",
    `${JSON_OR_ARCHIVES},.csv`,
    open("Open Microsoft Privacy Dashboard", "https://account.microsoft.com/privacy", "Open dashboard →"),
    "Copilot history → Export",
    "Save the file",
    "Upload it here",
  ),
  deepseek: cloud(
    "DeepSeek",
    JSON_OR_ARCHIVES,
    open("Open DeepSeek", "https://chat.deepseek.com/", "Open DeepSeek →"),
    "Settings → Data → Export history",
    "Download chat_history.json",
    "Upload it here",
  ),
  grok: cloud(
    "Grok",
    `${JSON_OR_ARCHIVES},.js`,
    open("Open X settings", "https://x.com/settings/download_your_data", "Open X settings →"),
    '"Download your data" — request the archive',
    "When ready, download the ZIP file X emails you",
    "Upload the ZIP here — we'll extract the Grok conversations automatically",
  ),
};

/**
 * `Object.keys` gives these names in the order they are written, so moving an entry in
 * `CLOUD_VENDORS` moves it in the list. The cast is needed because it returns plain strings.
 */
export const IMPORT_VENDORS: readonly ImportVendor[] = [
  ...(Object.keys(CLOUD_VENDORS) as (keyof typeof CLOUD_VENDORS)[]).map((key) => ({
    key,
    reader: key,
    ...CLOUD_VENDORS[key],
  })),
  editor("cursor", "Cursor"),
  editor("windsurf", "Windsurf"),
  {
    key: "claude-code",
    label: "Claude Code",
    steps: [
      { text: "Claude Code stores sessions locally — no export needed" },
      { text: "Run this in your terminal:", command: "dw import claude-code" },
      { text: "Your sessions will appear in Corvane Desktop automatically" },
    ],
  },
];
