/** What an answer keeps of the saved context that it was given. */
import { asRecord, isRecord } from "../normalise.ts";

/**
 * The ids alone: whoever deletes a memory, a conversation or a source later must not find its words in old answers. Files
 * that were attached to the question have no other place, so their names stay.
 */
function withIdsAlone(holder: unknown): unknown {
  if (!isRecord(holder) || !Array.isArray(holder.sources)) return holder;
  const sources = holder.sources.map((source) => {
    const { title, snippet, ...rest } = asRecord(source);
    return rest.source === "attachment" ? { ...rest, title } : rest;
  });
  return { ...holder, sources };
}

/** The trace's steps name the sources too. */
export function withoutSourceTexts<Message extends Record<string, unknown>>(message: Message): Message {
  const { context_meta, trace_stages } = message;
  return {
    ...message,
    ...(context_meta != null && { context_meta: withIdsAlone(context_meta) }),
    ...(Array.isArray(trace_stages) && { trace_stages: trace_stages.map(withIdsAlone) }),
  };
}
