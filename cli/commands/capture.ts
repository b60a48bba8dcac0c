/**
 * `dw capture <tool>`: what a developer tool's hook starts. It reads the hook's JSON from standard input and
 * adds the turn to the local history, unless capture is paused or memory is private.
 * It prints nothing, since tools take a hook's output for instructions.
 */
import { readFile } from "node:fs/promises";
import { text as readAll } from "node:stream/consumers";
import { readSpokenText } from "#common/imports/claudeCode.ts";
import { contentOf, type Item } from "#common/imports/conversation.ts";
import { asRecord, asText, cutText } from "#common/normalise.ts";
import { createPseudonyms } from "#common/redaction/pseudonyms.ts";
import { createDocuments } from "#daemon/services/documents.ts";
import { createPrivacy } from "#daemon/services/privacy.ts";
import type { ConversationMessage } from "#node/history/conversation.ts";
import { createHistory } from "#node/history/history.ts";
import { parseLine } from "#node/jsonLines.ts";
import { type Command, withDatabase } from "../command.ts";

const CONTENT_MAX = 200_000;

/** The last answer in a transcript of JSON lines, for tools that name the file and not the answer. */
async function lastAnswer(path: string): Promise<string> {
  const lines = (await readFile(path, "utf8")).trimEnd().split("\n");
  for (const line of lines.reverse()) {
    const entry = asRecord(parseLine(line));
    if (entry.type === "assistant" && readSpokenText(entry)) return readSpokenText(entry);
  }
  return "";
}

/**
 * Gemini CLI's own transcript has the answer as it was. In its event, the pieces in which the answer came follow it once
 * more, with blanks amid their words.
 */
async function readGeminiAnswer({ transcript_path, prompt_response }: Item): Promise<string> {
  const transcript = await readFile(asText(transcript_path), "utf8").catch(() => "");
  const entries = transcript.split("\n").map((line) => asRecord(parseLine(line)));
  const isSaid = (speaker: string) => (entry: Item) =>
    entry.type === speaker && contentOf(entry.content) !== "";
  const prompt = entries.findLastIndex(isSaid("user"));
  if (prompt === -1) return asText(prompt_response);
  return contentOf(entries.slice(prompt).findLast(isSaid("gemini"))) || asText(prompt_response);
}

export const captureCommand: Command = {
  usage: "capture claude-code|gemini (started by a hook)",
  mostWords: 1,
  async run({ words: [tool] }) {
    if (tool !== "claude-code" && tool !== "gemini") throw new Error("Choose claude-code or gemini.");
    const event = asRecord(JSON.parse(await readAll(process.stdin)));
    const session = cutText(event.session_id, 128);
    const prompt = cutText(event.prompt, CONTENT_MAX);
    const transcript = event.hook_event_name === "Stop" ? cutText(event.transcript_path, 4_096) : "";
    const answer =
      cutText(tool === "gemini" && (await readGeminiAnswer(event)), CONTENT_MAX) ||
      cutText(event.last_assistant_message, CONTENT_MAX) ||
      (transcript && (await lastAnswer(transcript)).slice(0, CONTENT_MAX));
    if (!session) throw new Error("The hook names no session.");

    const { hide } = createPseudonyms("secrets");
    const now = Date.now();
    const timestamp = new Date(now).toISOString();
    const said = (role: string, content: string): ConversationMessage[] =>
      content ? [{ role, content: hide(content), timestamp }] : [];
    const messages = [...said("user", prompt), ...said("assistant", answer)];
    if (messages.length === 0) return;
    await withDatabase((db) => {
      if (!createPrivacy({ documents: createDocuments(db), now: Date.now }).mayCapture()) return;
      createHistory(db).append(
        {
          id: `${tool}:${session}`,
          tool,
          title: (messages[0]?.content ?? "").trim().replace(/\s+/g, " ").slice(0, 80),
          timestamp: now,
          source: "capture",
        },
        messages,
      );
    });
  },
};
