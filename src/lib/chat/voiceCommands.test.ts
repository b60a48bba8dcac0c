/*
 * Runs spoken sentences through `parseVoiceCommand` and compares only the arguments, with
 * undefined for a sentence that stays plain text.
 */
import { expect, test } from "vitest";
import { parseVoiceCommand } from "./voiceCommands.ts";

// The last row guards the word lookup: plain objects inherit a `constructor` property, so a table
// that was no Map would find a meaning for that word.
test.each([
  ["Switch to Claude, please!", { vendor: "anthropic" }],
  ["Use debate mode with Gemini", { vendor: "google", strategy: "debate" }],
  ["Make it a council", { strategy: "council" }],
  ["use gemini 2.5 flash", { vendor: "google" }],
  ["use gpt-4o", { model: "gpt-4o" }],
  ["use llama 3.1.", { model: "llama-3-1" }],
  ["set model to gemma 2", { model: "to-gemma-2" }],
  ["please switch to claude", undefined],
  ["Use Google to find out when the next bus goes.", undefined],
  ["Make a reply to the letter from the council", undefined],
  ["Change my free bus pass to the new address", undefined],
  ["Switch to Claude Sonnet 4.5 for all answers", { vendor: "anthropic" }],
  ["change the constructor", undefined],
])("%j sets %j", (spoken, args) => {
  const result = parseVoiceCommand(spoken);
  expect(result.kind === "command" ? result.command.args : undefined).toEqual(args);
});
