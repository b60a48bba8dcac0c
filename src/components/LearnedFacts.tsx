/** Facts that memory has learned from conversations by itself, each with the user's words and an "Undo". */
import { useState } from "react";
import { Link } from "react-router";
import { Button, useAction } from "#ui/index.ts";
import { type LearnedFact, undoLearnedFact } from "../lib/memory/learned.ts";
import { ActionError } from "./ActionError.tsx";
import "./LearnedFacts.css";

/**
 * Each row undoes its own fact and remembers that by itself, so an undone fact stays in the list,
 * with a status in place of its button, for as long as the parent keeps passing it. The parent
 * hears of it through an optional callback.
 */
function LearnedFactRow({ fact, onUndone }: { fact: LearnedFact; onUndone?: (() => void) | undefined }) {
  const [undone, setUndone] = useState(false);
  const { busy, error, run } = useAction();
  const undo = () =>
    run(async () => {
      // Has to succeed before the row changes. If it rejects, the two steps below are skipped, the
      // button stays for another try, and the error appears under the text.
      await undoLearnedFact(fact);
      setUndone(true);
      onUndone?.();
    });
  return (
    <li>
      <div className="ruled-list__main">
        <Link
          className={undone ? "learned-fact--undone" : undefined}
          to={`/app/memory/library/${fact.memory_id}`}
        >
          <bdi>{fact.text}</bdi>
        </Link>
        {fact.quote && fact.quote !== fact.text && (
          <p className="note">
            You said: “<bdi>{fact.quote}</bdi>”
          </p>
        )}
        <ActionError text={error} />
      </div>
      {undone ? (
        <span className="note" role="status">
          {fact.restores ? "Undone, what was remembered before holds again" : "Forgotten"}
        </span>
      ) : (
        <Button small busy={busy && "Undoing…"} aria-label={`Undo: ${fact.text}`} onClick={undo}>
          Undo
        </Button>
      )}
    </li>
  );
}

/**
 * Rows are keyed by memory id, so the undone mark stays with its fact when the list changes around
 * it.
 */
export const LearnedFacts = ({
  facts,
  onUndone,
}: {
  facts: readonly LearnedFact[];
  onUndone?: () => void;
}) => (
  <ul className="ruled-list" aria-label="Learned from your chats">
    {facts.map((fact) => (
      <LearnedFactRow key={fact.memory_id} fact={fact} onUndone={onUndone} />
    ))}
  </ul>
);
