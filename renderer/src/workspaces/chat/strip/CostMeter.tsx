/** What the next message is expected to cost, and on request what the last one and the whole chat did cost. */
import { useMemo, useState } from "react";
import { cx } from "#ui/index.ts";
import type { ThreadEntry } from "../chatState.ts";
import { chatCostTotals, estimateShortParts, estimateText, turnCostText } from "../spending/texts.ts";
import { useChat } from "../useChat.ts";

/**
 * Entries without meta, such as questions, fall out, because flatMap flattens the empty array to
 * nothing.
 */
const answersOf = (thread: readonly ThreadEntry[]) => thread.flatMap(({ meta }) => meta ?? []);

/**
 * The button shows the short form of the estimate at all times; the full texts are drawn only
 * while open.
 */
export function CostMeter() {
  const [open, setOpen] = useState(false);
  const estimateState = useChat((state) => state.estimateState);
  const thread = useChat((state) => state.thread);
  // The estimate changes as the user types, the thread does not. Keeping the result until the
  // thread changes saves adding up the whole chat each time.
  const actual = useMemo(() => {
    const answers = answersOf(thread);
    const last = answers.at(-1);
    // A missing bound becomes null, so that turnCostText goes on to the one in the usage. With no
    // answers yet, lastTurn is undefined and the text says so.
    return turnCostText({
      lastTurn: last && { usage: last.usage, expectedHigh: last.expectedHigh ?? null },
      chat: chatCostTotals(answers),
    });
  }, [thread]);
  const short = estimateShortParts(estimateState);
  const expected = estimateText(estimateState);

  return (
    <div className="control-strip__costs">
      <button
        type="button"
        className="control-strip__meter"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        {short.words || "Expected cost"}
        {short.cost && <span className="cost"> {short.cost}</span>}
      </button>
      {open && (
        <div className="control-strip__rows">
          <p className={cx(expected.warning && "is-warning")}>
            <span>Expected</span> {expected.text}
          </p>
          <p>
            <span>Actual</span> {actual.last}
            {actual.more && " - more than expected"}
            {actual.chat && ` · ${actual.chat}`}
          </p>
        </div>
      )}
    </div>
  );
}
