/** Answers while no model is connected: says so, and repeats what a model would have been given. */
import { NO_VENDOR } from "#common/vocabulary.ts";

/** The names under which its texts stand where a vendor and a model are expected. */
export const RESPONDER = { vendor: NO_VENDOR, modelId: "built-in" } as const;

const SHOWN_CONTEXT = 4_000;
/** Sets each text apart for a model, and tells a reader nothing. */
const TAG_LINE = /^<\/?saved_text[\w-]*>\n?/gm;

export function answerWithoutModel(given: { prompt: string; mode: string; context: string }): string {
  const { prompt, mode } = given;
  const context = given.context.replace(TAG_LINE, "").trim();
  const shown = context.length > SHOWN_CONTEXT ? `${context.slice(0, SHOWN_CONTEXT)}…` : context;
  return [
    "No model is connected, so this is not an answer. Store a model vendor's key under Connections in the settings, or start Ollama with a model on this computer, then ask again.",
    `Your question: ${prompt}`,
    `Mode: ${mode}`,
    context === "" ? "Context: none" : `Context (${context.length} characters):\n${shown}`,
  ].join("\n\n");
}
