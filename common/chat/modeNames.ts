/** What a user reads for each way to answer, in the web app as in the window. */
import type { ChatMode } from "./wire.ts";

export const CHAT_MODE_NAMES = {
  auto: "Auto",
  single: "One model",
  council: "Best of several",
  drift: "Draft and polish",
  ensemble: "Draft and polish",
  compare: "Compare answers",
  debate: "Debate",
  pipeline: "Step by step",
} as const satisfies Record<ChatMode, string>;

/** A mode that only a later version knows keeps its id. */
export const chatModeName = (id: string): string =>
  (CHAT_MODE_NAMES as Partial<Record<string, string>>)[id] ?? id;
