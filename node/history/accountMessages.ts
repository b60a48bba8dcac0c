/** A message as the account keeps it, read into the history of a computer, wherever it comes from. */
import { CUT_NOTES, type CutReason } from "#common/chat/cutNotes.ts";
import { storedIdOf } from "#common/chat/mergeMessages.ts";
import { withRewrite } from "#common/chat/messageText.ts";
import { asRecord, cutText } from "#common/normalise.ts";
import { withCutNote } from "../vendors/stopReasons.ts";
import type { ConversationMessage } from "./conversation.ts";

const REASONS = Object.keys(CUT_NOTES) as CutReason[];

/** The web app keeps beside an answer that it is not whole, and its rewritten version. Here the text itself has both. */
function readContent({ content, interrupted, canceled, _rewritten }: Record<string, unknown>): string {
  const text = typeof content === "string" ? content : "";
  if (!text || !(interrupted || canceled)) return withRewrite(text, _rewritten);
  // Behind the reason can stand which team has set the limit.
  const cut = REASONS.find((reason) => String(interrupted).startsWith(CUT_NOTES[reason]));
  return withRewrite(withCutNote({ text, cut: cut ?? (canceled ? "stopped" : "broken") }), _rewritten);
}

/** Any client may have written the message. What the web chat said in private is recalled for no later question. */
export function toLocalMessage(stored: object): ConversationMessage {
  const { role, timestamp, _privacy } = asRecord(stored);
  const id = storedIdOf(stored);
  return {
    ...(id && { id }),
    role: cutText(role, 30) || "assistant",
    content: readContent(asRecord(stored)),
    ...(typeof timestamp === "string" && { timestamp }),
    ...(_privacy === "private" && { searchable: false }),
  };
}
