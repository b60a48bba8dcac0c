/** Keeps the inspector's trace view on the turn that runs, or on the answer that the user has asked about. */
import { useEffect, useRef } from "react";
import { useSearchParams } from "react-router";
import type { TraceStage } from "#common/chat/wire.ts";
import type { ChatMessage } from "../../../lib/chat/messages.ts";
import { useRightRail } from "../../../lib/inspector/RightRailProvider.tsx";
import { useWindowEvent } from "../../../lib/useWindowEvent.ts";
import { useConversation, useConversationState } from "../state/context.ts";

/**
 * Feeds the right rail's trace view from three sides. While a turn runs, a subscription to the
 * conversation turns its stages into a trace and passes that to the rail. The address parameter
 * `trace` opens the rail on the message that it names, once that message is loaded. The keyboard
 * shortcut and whoever uses the toggle go through one function, which closes an open trace or
 * picks what to show.
 */
const liveTrace = (stages: readonly TraceStage[]) => ({
  trace_stages: [...stages],
  trace_text: stages.map((stage) => stage.label ?? stage.stage).join("\n"),
});

/** How the address names a message. */
export const traceParamOf = (message: ChatMessage): string | undefined =>
  message.id ?? message.turn_idx?.toString();

/** An answer may also be named by its place in the conversation, as in earlier addresses. */
const isNamedBy = (param: string, message: ChatMessage): boolean =>
  [traceParamOf(message), message.turn_idx?.toString()].includes(param);

export function useToggleTrace(): () => void {
  const rail = useRightRail();
  const conversation = useConversation();
  return () => {
    if (rail.open && rail.view === "trace") return rail.setOpen(false);
    // State is read when the toggle is pressed, not when the component renders, so the choice fits
    // the turn as it stands then.
    const { messages, liveStages, phase } = conversation.getState();
    const isRunning = phase === "loading" || phase === "streaming";
    // A running turn has no finished answer yet, so the last good one is passed over and the live
    // stages show instead. With neither, the view opens on null.
    const answer = isRunning
      ? undefined
      : messages.findLast(({ role, error }) => role === "assistant" && !error);
    rail.openWithView("trace", answer ?? (liveStages.length > 0 ? liveTrace(liveStages) : null));
  };
}

export function useInspector(): void {
  const { setTraceMsg, openWithView } = useRightRail();
  const conversation = useConversation();
  const toggleTrace = useToggleTrace();

  useEffect(
    () =>
      conversation.subscribe(({ liveStages }, before) => {
        // The store reports other changes too, so the lists are compared by identity. An emptied
        // list is skipped, which leaves the last trace standing.
        if (liveStages !== before.liveStages && liveStages.length > 0) setTraceMsg(liveTrace(liveStages));
      }),
    [conversation, setTraceMsg],
  );

  const wanted = useSearchParams()[0].get("trace");
  const named = useConversationState(({ messages }) =>
    wanted === null ? undefined : messages.find((message) => isNamedBy(wanted, message)),
  );
  // Remembers which value was opened. The message may be replaced by a new object later, and
  // without this the rail would open again after the user had closed it.
  const handled = useRef<string | null>(null);
  useEffect(() => {
    if (!named || handled.current === wanted) return;
    handled.current = wanted;
    openWithView("trace", named);
  }, [named, wanted, openWithView]);

  useWindowEvent<KeyboardEvent>("keydown", (event) => {
    if (event.key !== "." || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    toggleTrace();
  });
}
