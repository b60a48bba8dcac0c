/** What a user reads for each way to answer, in the web app as in the window. */
import type { ChatMode } from "./wire.ts";

export const CHAT_MODE_NAMES = {
  auto: "Auto",
  single: "One model",
  council: "Best of several",
  ensemble: "Draft and polish",
  compare: "Compare answers",
  debate: "Debate",
  pipeline: "Step by step",
} as const satisfies Partial<Record<ChatMode, string>>;
