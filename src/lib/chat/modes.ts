/** The ways in which the chat can answer, and the one that a turn really runs in. */
import { CHAT_MODE_NAMES } from "#common/chat/modeNames.ts";
import type { ChatMode, ModelPin } from "#common/chat/wire.ts";
import { modeCostLabel } from "./modeCosts.ts";

export interface ChatModeEntry {
  id: ChatMode;
  label: string;
  tip: string;
}

/** The account's participants for each mode. */
export type ModeConfig = Partial<Record<ChatMode, { count?: number; vendors?: string[] }>>;

const multiModel = (id: keyof typeof CHAT_MODE_NAMES, tip: string): ChatModeEntry => ({
  id,
  label: CHAT_MODE_NAMES[id],
  tip: `${tip} ${modeCostLabel(id)}.`,
});

const AUTO: ChatModeEntry = {
  id: "auto",
  label: CHAT_MODE_NAMES.auto,
  tip: "Corvane picks the best way to answer your question. One model answers.",
};

export const CHAT_MODES: readonly ChatModeEntry[] = [
  AUTO,
  { id: "single", label: CHAT_MODE_NAMES.single, tip: "One model answers." },
  multiModel("council", "Several models answer and Corvane combines the best parts."),
  multiModel("ensemble", "One model drafts, another critiques, then the answer is improved."),
  multiModel("compare", "See answers from 2–4 models side by side."),
  multiModel("debate", "Models argue different sides, then sum up."),
  multiModel("pipeline", "Plans the work, does it, then double-checks it."),
];

export const MODE_DESCRIPTIONS: Partial<Record<ChatMode, string>> = {
  council: "Best of several: sends to multiple vendors and synthesizes a response. Higher cost.",
  ensemble: "Draft and polish: draft → critique → refine across models.",
  compare: "Compare answers: shows parallel outputs from multiple vendors side-by-side.",
  debate: "Debate: models argue opposing views, then synthesize a conclusion.",
  pipeline: "Step by step: planner → executor → verifier sequence.",
};

export const isChatMode = (value: unknown): value is ChatMode =>
  value === "drift" || CHAT_MODES.some(({ id }) => id === value);

/** The picker's entry for a mode: `drift` is listed as `ensemble`, and an unknown mode as the first. */
export function findModeEntry(mode: string): ChatModeEntry {
  const listedAs = mode === "drift" ? "ensemble" : mode;
  return CHAT_MODES.find(({ id }) => id === listedAs) ?? AUTO;
}

export function effectiveChatMode(choice: {
  freeRouterEnabled?: boolean;
  turnModelOverride?: ModelPin | null;
  chatMode?: ChatMode | "" | null;
}): ChatMode {
  if (choice.freeRouterEnabled) return "single";
  const mode = choice.chatMode || "single";
  // A picked model answers alone, unless several are to: then it is the first of them.
  return choice.turnModelOverride && mode === "auto" ? "single" : mode;
}
