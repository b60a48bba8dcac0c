/** The chat's modes and strategies, and the choice of both that outlives the window. */
import { countCalls } from "#common/chat/modeCalls.ts";
import { CHAT_MODE_NAMES } from "#common/chat/modeNames.ts";
import { localStore, readStoredObject } from "#ui/helpers/storage.ts";
import type { DataPlane } from "../../planes/planes.ts";

export interface Choice<Id extends string> {
  id: Id;
  label: string;
  note: string;
}

export type ChatMode = "smart" | "private" | "incognito";
export const DESKTOP_CHAT_MODES: readonly Choice<ChatMode>[] = [
  { id: "smart", label: "Smart", note: "Uses your memory and saves this chat" },
  { id: "private", label: "Private", note: "Saves this chat on your device only" },
  { id: "incognito", label: "Incognito", note: "Nothing is saved and memory is not used" },
];
/** With paired devices, what is private is on each of them. */
export const PAIRED_CHAT_MODES = DESKTOP_CHAT_MODES.map((mode) =>
  mode.id === "private" ? { ...mode, note: "Saves this chat on your own devices only" } : mode,
);

export type ChatStrategy = "single" | "compare" | "debate" | "council";
/**
 * The figure comes from countCalls, which localCostEstimate multiplies by as well, so note and
 * estimate agree. A test reads the number back out of "about N times", so that wording has to
 * stay.
 */
const timesASingle = (id: ChatStrategy) => `about ${countCalls(id)} times the cost of a single answer`;
export const CHAT_STRATEGIES: readonly Choice<ChatStrategy>[] = [
  { id: "single", label: CHAT_MODE_NAMES.single, note: "One answer, at the lowest cost" },
  { id: "compare", label: CHAT_MODE_NAMES.compare, note: timesASingle("compare") },
  { id: "debate", label: CHAT_MODE_NAMES.debate, note: timesASingle("debate") },
  { id: "council", label: CHAT_MODE_NAMES.council, note: timesASingle("council") },
];

/**
 * Takes any value, so stored text or a service's answer can be checked here without a cast. What
 * is not in the table gives undefined, and the caller picks its own fallback.
 */
export const asStrategy = (id: unknown): ChatStrategy | undefined =>
  CHAT_STRATEGIES.find((strategy) => strategy.id === id)?.id;
export const strategyLabel = (id: ChatStrategy): string =>
  CHAT_STRATEGIES.find((strategy) => strategy.id === id)?.label ?? id;

const MODE_PLANES: Record<ChatMode, DataPlane> = {
  smart: "cloud",
  private: "private-device",
  incognito: "session-only",
};

/**
 * Tests for two planes and lets each remaining one count as private, so "private-device" is not
 * the only plane that isPrivatePlane accepts.
 */
export function planeToChatMode(plane: DataPlane): ChatMode {
  if (plane === "cloud") return "smart";
  return plane === "session-only" ? "incognito" : "private";
}

export const isPrivatePlane = (plane: DataPlane): boolean => planeToChatMode(plane) === "private";

/**
 * Smart and private differ in their plane alone; incognito also turns off both context and
 * history.
 */
export const chatModeDefaults = (mode: ChatMode) => ({
  contextPlane: MODE_PLANES[mode],
  contextEnabled: mode !== "incognito",
  saveHistory: mode !== "incognito",
});

export interface ChatPrefs {
  mode: ChatMode;
  strategy: ChatStrategy;
}

/**
 * Choices are stored under this exact text, so with another key the earlier ones would no longer
 * be found.
 */
const KEY = "corvane.controlStrip.v1";

/**
 * Each field is checked by itself: a stored mode "loud" with strategy "debate" loads as private
 * and debate, so one bad value does not cost the other.
 */
export function loadChatPrefs(): ChatPrefs {
  const stored = readStoredObject(localStore, KEY) as Partial<ChatPrefs>;
  return {
    mode: DESKTOP_CHAT_MODES.find(({ id }) => id === stored.mode)?.id ?? "private",
    strategy: asStrategy(stored.strategy) ?? "single",
  };
}

export function saveChatPrefs({ mode, strategy }: ChatPrefs): void {
  localStore.set(KEY, JSON.stringify({ mode, strategy }));
}
