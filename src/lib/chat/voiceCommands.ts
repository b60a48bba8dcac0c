/** Reads a spoken sentence such as "switch to Claude" as a change of the chat's settings. */

export interface VoiceCommand {
  readonly version: 1;
  readonly commandId: "settings.update";
  /**
   * Holds a vendor, a strategy or both, or else a model alone. It is never empty.
   */
  readonly args: { readonly vendor?: string; readonly strategy?: string; readonly model?: string };
  readonly transcript: string;
  readonly confidence: number;
  readonly requiresConfirmation: true;
  readonly sideEffect: "settings";
}

export type VoiceParseResult =
  | { kind: "command"; command: VoiceCommand; language: string }
  | { kind: "text"; transcript: string; language: string };

const VOICE_SET_VERBS = new Set(["switch", "change", "use", "set", "select", "choose", "make"]);

/**
 * Turns a table round, so that `gemini` and `google` both lead to `google`. A word listed under
 * two meanings would keep the later one.
 */
const byWord = (meanings: Record<string, string[]>): ReadonlyMap<string, string> =>
  new Map(
    Object.entries(meanings).flatMap(([meaning, words]) => words.map((word) => [word, meaning] as const)),
  );

const VOICE_VENDOR_WORDS = byWord({
  anthropic: ["claude", "anthropic"],
  openai: ["gpt", "chatgpt", "openai"],
  google: ["gemini", "google"],
  deepseek: ["deepseek"],
  mistral: ["mistral"],
  xai: ["grok", "xai"],
  openrouter: ["free", "openrouter"],
});

const VOICE_STRATEGY_WORDS = byWord({
  single: ["single", "normal"],
  auto: ["auto", "automatic"],
  debate: ["debate", "argue"],
  council: ["council"],
  ensemble: ["ensemble"],
  compare: ["compare", "comparison"],
  pipeline: ["pipeline"],
});

/** What else a command says. Any other word makes it a question: "Use Google to find the next bus". */
const FURTHER_WORD = new RegExp(
  `^(?:${[
    "|v?\\d.*|an?|and|for|from|in|it|me|my|now|on|only|please|the|this|to|with",
    "ai|all|always|answers?|everywhere|instead|mode|models?|vendor",
    "flash|haiku|large|lite|mini|nano|opus|pro|small|sonnet",
  ].join("|")})$`,
);
/**
 * The empty string passes too, through the first alternative of `FURTHER_WORD`: a closing
 * punctuation mark leaves one after the split.
 */
const isOfCommand = (word: string): boolean =>
  FURTHER_WORD.test(word) ||
  VOICE_SET_VERBS.has(word) ||
  VOICE_VENDOR_WORDS.has(word) ||
  VOICE_STRATEGY_WORDS.has(word);

const MODEL_PHRASE = /(?:model|use)\s+([a-z0-9][a-z0-9 .:_-]{1,80})$/i;
const MAX_MODEL_LENGTH = 120;

/**
 * Trims before it replaces, so a closing mark ends up as one space: "Use Llama 3.1." becomes "use
 * llama 3 1 ". Hyphens stay, which keeps "gpt-4o" a single word.
 */
const normalizeTranscript = (text: string): string =>
  text
    .trim()
    .toLocaleLowerCase()
    .replace(/[\s.,!?;:]+/g, " ");

const modelSlug = (name: string): string => name.trim().replace(/\s+/g, "-").slice(0, MAX_MODEL_LENGTH);

/**
 * Vendor and strategy take precedence over a model name: "use gemini 2.5 flash" gives the vendor
 * `google` alone, without the version.
 */
function readArguments(sentence: string): VoiceCommand["args"] | undefined {
  const words = sentence.split(" ");
  if (!VOICE_SET_VERBS.has(words[0] ?? "")) return undefined;
  // The earliest match in the sentence wins, whatever the order of the table.
  const firstOf = (table: ReadonlyMap<string, string>) => words.map((word) => table.get(word)).find(Boolean);
  const vendor = firstOf(VOICE_VENDOR_WORDS);
  const strategy = firstOf(VOICE_STRATEGY_WORDS);
  if (vendor || strategy) {
    if (!words.every(isOfCommand)) return undefined;
    return { ...(vendor && { vendor }), ...(strategy && { strategy }) };
  }
  // "use gpt-4o" comes this far because the vendor table knows `gpt` but not the hyphenated word.
  // For "use llama 3 1 " the match includes the last space, which `modelSlug` trims before it
  // joins the rest to `llama-3-1`.
  const model = MODEL_PHRASE.exec(sentence)?.[1];
  return model ? { model: modelSlug(model) } : undefined;
}

/** Every argument of a command comes from the tables above, so a parsed command is a valid one. */
export function parseVoiceCommand(spoken: string, { language = "en" } = {}): VoiceParseResult {
  const transcript = spoken.trim();
  const args = readArguments(normalizeTranscript(transcript));
  if (!args) return { kind: "text", transcript, language };
  // The transcript keeps the speaker's capitals and punctuation. Its cut at 4000 characters comes
  // after the arguments were read from the whole sentence.
  const command: VoiceCommand = {
    version: 1,
    commandId: "settings.update",
    args,
    transcript: transcript.slice(0, 4000),
    confidence: 0.9,
    requiresConfirmation: true,
    sideEffect: "settings",
  };
  return { kind: "command", command, language };
}
