/** An answer while it streams: its text reaches the list once a frame, and named events change the turn at once. */

import type { ContextMeta, TraceStage } from "#common/chat/wire.ts";
import { formatFixedUsd } from "#common/figures.ts";
import { isRecord } from "#common/normalise.ts";
import { estimateTokens } from "../../../lib/chat/modeCosts.ts";
import { findModeEntry } from "../../../lib/chat/modes.ts";
import { restorePseudonyms } from "../../../lib/chat/privacy/pseudonymize.ts";
import { trackProductEvent } from "../../../lib/consent/productEvents.ts";
import { patchMessage } from "../state/conversation.ts";
import { keepAnswer } from "../state/history.ts";
import { isStored } from "./finish.ts";
import { markChatPerf } from "./perfMarks.ts";
import { applyStageReport, formatStageLog, routedModel } from "./stages.ts";
import { createStreamTextBuffer, onNextFrame } from "./streamTextBuffer.ts";
import type { Turn } from "./turn.ts";

/**
 * Turns the token position of a retraction into a place in the text, so the cut is an estimate:
 * from_token 12 keeps the first 60 characters.
 */
const CHARACTERS_PER_TOKEN = 5;
/** How much of an answer a closed tab may lose. */
const KEPT_EVERY_MS = 1_000;

/**
 * Each field is optional because onEvent checks only that the data is a record. The types are
 * assumed, not tested, and only `text` is converted with String() before use.
 */
interface StreamPayload {
  text?: unknown;
  type?: string;
  id?: string;
  from_token?: number;
  name?: string;
  emoji?: string;
  estimate_usd?: number;
  orchestration_mult?: number;
  mode?: string;
}

export type LiveAnswer = ReturnType<typeof createLiveAnswer>;

export function createLiveAnswer(turn: Turn) {
  const { page, conversation } = turn;
  const dispatchedAt = performance.now();
  /** As it came: a placeholder may end in the next piece. */
  let received = "";
  // Once true, onEvent drops further text, so nothing can follow the policy line. Other events
  // still pass.
  let isRetracted = false;
  let hasOwnStages = false;
  // Holds the exact cost text that was shown, so that finish() takes down this notice and leaves
  // one that has replaced it.
  let costNotice = "";
  let keeping: ReturnType<typeof setTimeout> | undefined;

  // A timer that is already running isn't restarted, so a steady stream is still kept about once a
  // second instead of only after a pause. The callback clears `keeping` first, which lets the next
  // piece of text start a new wait.
  function keepSoon(): void {
    if (!isStored(turn)) return;
    keeping ??= setTimeout(() => {
      keeping = undefined;
      keepAnswer(conversation, { id: turn.answerId, turnId: turn.serviceId });
    }, KEPT_EVERY_MS);
  }

  const restore = (text: string) => restorePseudonyms(text, conversation.reversalMap);

  // Takes the whole raw text, not an addition to it. Placeholders are restored over all of it each
  // time, and the output estimate counts the restored text, as the reader sees it.
  function show(text: string): void {
    received = text;
    const content = restore(text);
    patchMessage(conversation, turn.answerId, { content });
    keepSoon();
    conversation.setState(({ liveUsage }) => ({
      liveUsage: liveUsage && { ...liveUsage, output_tokens: estimateTokens(content.length) },
    }));
  }
  const buffer = createStreamTextBuffer({ flush: (text) => show(received + text), schedule: onNextFrame });

  // The first piece skips the buffer, because putAnswer has to set up the message before show()
  // can patch it. With a turn started at 1000, this object created at 1040 and text at 1640, the
  // log says 600ms, with 40ms pre-send.
  function begin(text: string): void {
    markChatPerf("first-token");
    const [waited, preSend] = [performance.now() - dispatchedAt, dispatchedAt - turn.startedAt].map(
      Math.round,
    );
    turn.log("info", `◎ first token in ${waited}ms${preSend ? ` · pre-send ${preSend}ms` : ""}`);
    received = text;
    const model = routedModel(conversation.getState().liveStages);
    turn.putAnswer({
      content: restore(text),
      model,
      _streaming: true,
      _receivedAt: new Date().toISOString(),
    });
    conversation.setState({ phase: "streaming" });
    keepSoon();
    onNextFrame(() => markChatPerf("render"));
  }

  // The buffer is flushed first, or waiting text would later be added behind the policy line.
  // Without a position nothing of the answer stays but that line.
  function retract(fromToken = 0): void {
    buffer.flush();
    isRetracted = true;
    show(`${received.slice(0, fromToken * CHARACTERS_PER_TOKEN)}\n\n[Response stopped by policy]`);
  }

  function reportStage(report: TraceStage, isLogged: boolean): void {
    conversation.setState(({ liveStages }) => ({ liveStages: applyStageReport(liveStages, report) }));
    if (isLogged) turn.log("info", formatStageLog(report));
  }

  // A persona that has an id is left alone; one without an id, such as an earlier streamed name,
  // is replaced.
  function namePersona({ name, emoji = "" }: StreamPayload): void {
    if (name && turn.isOpen() && !page.getState().activeBehavior?.id)
      page.setState({ activeBehavior: { display_name: name, emoji } });
  }

  // A missing multiplier counts as 1, so an ordinary single call gives no notice, nor does an
  // estimate of zero.
  function warnOfCost({ estimate_usd, orchestration_mult = 1, mode = "" }: StreamPayload): void {
    if (!estimate_usd || orchestration_mult <= 1) return;
    costNotice = `${findModeEntry(mode).label} · ${orchestration_mult} model calls, estimated cost: up to ${formatFixedUsd(estimate_usd)}`;
    conversation.setState({ notice: costNotice });
  }

  function keepContext(meta: ContextMeta): void {
    patchMessage(conversation, turn.answerId, { context_meta: meta });
    if (meta.chunk_count)
      trackProductEvent("context_injected", { count: meta.chunk_count, sources: meta.sources?.length ?? 0 });
  }

  return {
    // Text is looked at before the event name, so a payload with text is never handled as a named
    // event. Everything is ignored once the turn is aborted.
    onEvent(name: string, data: unknown): void {
      if (turn.signal.aborted || !isRecord(data)) return;
      const payload: StreamPayload = data;
      if (payload.text) {
        if (isRetracted) return;
        if (received) buffer.append(String(payload.text));
        else begin(String(payload.text));
      } else if (name === "retract" || payload.type === "retract") retract(payload.from_token);
      else if (name === "turn") turn.serviceId = payload.id;
      else if (name === "persona") namePersona(payload);
      else if (name === "cost.estimated") warnOfCost(payload);
      else if (name === "context_meta") keepContext(data);
      else if (name === "stage") {
        hasOwnStages = true;
        reportStage(data as unknown as TraceStage, true);
      }
    },

    /** The trace stream repeats the main one, so it is logged only while that has reported no stage. */
    onTraceStage: (report: TraceStage) => reportStage(report, !hasOwnStages),

    /** Ends the streaming, and gives all the text that has arrived and was not withdrawn. */
    finish(): { text: string; isRetracted: boolean } {
      // Flushing can start the keeping timer again through show(), so the timer is cleared only
      // afterwards.
      buffer.flush();
      buffer.clear();
      clearTimeout(keeping);
      // From here on the answer says what it has cost.
      conversation.setState(({ notice }) => ({ notice: notice === costNotice ? null : notice }));
      // This is the raw text, with placeholders still in it, and after a retraction it ends with
      // the policy line.
      return { text: received, isRetracted };
    },
  };
}
