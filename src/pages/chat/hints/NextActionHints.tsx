/** Suggests what to ask next. Running a suggestion hands the service's draft to the composer. */
import { ArrowRight, Check, CircleHelp, CirclePlus, Dot, Pencil, Undo2, Zap } from "lucide-react";
import { useState } from "react";
import { Chip, SvgIcon, useLatest, useLoad } from "#ui/index.ts";
import type { ChatMessage } from "../../../lib/chat/messages.ts";
import { outboundText } from "../../../lib/chat/outbound.ts";
import { type Hint, matchHints, runHint } from "../message/api.ts";
import type { HintAction } from "../message/props.ts";
import "./hints.css";

/**
 * Keyed by the category of a hint. A category that isn't listed here is drawn with a dot.
 */
const HINT_ICONS = new Map([
  ["reroll", Undo2],
  ["shortcut", Zap],
  ["refine", Pencil],
  ["mode", CirclePlus],
  ["clarify", CircleHelp],
  ["trust", Check],
  ["continue", ArrowRight],
]);

export interface NextActionHintsProps {
  /** A finished reply of smart mode: its text goes to the service. */
  msg: ChatMessage;
  /**
   * The question that this reply answers. Without it an empty text is sent in its place.
   */
  prompt: ChatMessage | undefined;
  messages: readonly ChatMessage[];
  onHintAction: ((action: HintAction) => void) | undefined;
}

/**
 * Asks for hints that fit the reply, shows them as chips, and passes the result of the chosen one
 * to onHintAction.
 */
export function NextActionHints({ msg, prompt, messages, onHintAction }: NextActionHintsProps) {
  // Shared by matching and running, so a hint is run on the same exchange that it was matched to.
  const exchange = {
    // As it came: a private name that it repeats stays here.
    last_assistant_response: msg._wireText ?? msg.content,
    last_user_message: (prompt && outboundText(prompt, "smart")) ?? "",
    active_vendor: msg.attribution?.[0]?.vendor || "claude",
    active_mode: msg.mode || "single",
  };
  // Only the user's messages count as turns: two questions with their two replies make 2.
  const matched = useLoad(
    () =>
      matchHints({
        ...exchange,
        response_length_chars: msg.content.length,
        conversation_turn_count: messages.filter(({ role }) => role === "user").length,
      }),
    { key: msg.turn_idx, revision: msg.content },
  );
  // Holds one id at most, since the other chips are disabled while a hint runs.
  const [runningId, setRunningId] = useState<string>();
  const begin = useLatest();

  // Starts a hint, or cancels the one that is running. Cancelling doesn't stop the request: it
  // only makes its result count for nothing. The position starts at 1.
  const runOrCancel = async (hint: Hint, position: number) => {
    // Has to come before the check for a running hint. The cancelling click thereby becomes the
    // newest, and the run it cancels finds itself outdated when its result arrives.
    const isNewest = begin();
    if (runningId) return setRunningId(undefined);
    setRunningId(hint.id);
    // A failed request ends like a refused one: the chip becomes clickable again and nothing is
    // handed on.
    const result = await runHint({ ...exchange, hint_id: hint.id }).catch(() => undefined);
    // An outdated run must leave the state alone, because runningId may already belong to a later
    // one.
    if (!isNewest()) return;
    setRunningId(undefined);
    if (result?.ok) onHintAction?.({ hint, result, position });
  };

  // The placeholder is for the first load only. While hints are loaded again, those already there
  // stay.
  if (matched.loading && !matched.data) return <HintSkeleton />;
  const hints = matched.data?.hints ?? [];
  if (hints.length === 0) return null;
  return (
    <div className="hints" role="toolbar" aria-live="off" aria-label="Suggested next actions">
      {hints.map((hint, index) => {
        const running = hint.id === runningId;
        return (
          <Chip
            key={hint.id}
            aria-label={running ? `Running: ${hint.chip_text} — click to cancel` : undefined}
            disabled={Boolean(runningId) && !running}
            // The second click of a double click lands on what cancels it.
            onClick={({ detail }) => detail < 2 && runOrCancel(hint, index + 1)}
          >
            <SvgIcon of={HINT_ICONS.get(hint.category) ?? Dot} small />
            {running ? <span className="thinking">Running…</span> : hint.chip_text}
          </Chip>
        );
      })}
    </div>
  );
}

/**
 * Three empty shapes that hold the place of the chips, hidden from screen readers because they say
 * nothing.
 */
function HintSkeleton() {
  return (
    <div className="hints" aria-hidden="true">
      <span className="skeleton" />
      <span className="skeleton" />
      <span className="skeleton" />
    </div>
  );
}
