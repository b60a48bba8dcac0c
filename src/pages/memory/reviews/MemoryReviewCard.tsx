/** One candidate for memory. What it says and the usual decisions stand in sight, its evidence and the others behind "Details". */
import { useState } from "react";
import {
  editableText,
  type MemoryCitation,
  type MemoryDecision,
  type MemoryReview,
  memoryBodyText,
} from "#common/memory.ts";
import { asRecord } from "#common/normalise.ts";
import { toolLabel } from "#common/toolNames.ts";
import { announce, Button, type ButtonVariant, LoadingState, Notice, useAction, useLoad } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { useFormDraft } from "../../../lib/drafts/useDraft.ts";
import { decideReview } from "../../../lib/memory/reviews.ts";
import { getReview } from "../api.ts";
import { twoDecimals } from "../parts.tsx";
import { listDecisions } from "./decisions.ts";
import { MemoryChoice } from "./MemoryChoice.tsx";

/**
 * An absent key means "not edited". The card relies on this twice: a draft with no keys leaves the
 * details closed, and `content` is left undefined for a merge unless it was typed.
 */
const UNCHANGED: { content?: string; targetId?: string } = {};
/**
 * Decisions without an entry get the "plain" variant.
 */
const VARIANTS: Partial<Record<MemoryDecision, ButtonVariant>> = { reject: "quiet" };
/** Possible without a look at the details. Of what would replace a memory, both texts can be kept. */
const USUAL: readonly MemoryDecision[] = ["approve", "reject"];
/**
 * Taken when the candidate has a `known` text. Merge then moves from the details up into the line,
 * because keeping both texts is one of the ordinary answers.
 */
const USUAL_FOR_CHANGE: readonly MemoryDecision[] = ["approve", "merge", "reject"];

/**
 * Takes the most exact wording there is: the quote, then the excerpt within the evidence, then the
 * whole evidence, and last the citation itself. Only null and undefined fall through, so an empty
 * quote is shown as it is.
 */
const citedText = (citation: MemoryCitation) =>
  editableText(citation.quote ?? asRecord(citation.evidence).excerpt ?? citation.evidence ?? citation);
/**
 * Without a time it gives back nothing, which the heading line filters out together with its
 * separator.
 */
const localDate = (time: string | undefined) => time && new Date(time).toLocaleDateString();

/**
 * Joins three sources: the row from the list, the full review if the row lacks its candidate, and
 * the draft typed on this card. `given` is what the fields show and what `listDecisions` judges;
 * `decide` sends it on.
 */
export function MemoryReviewCard({ listed, onDecided }: { listed: MemoryReview; onDecided(): void }) {
  // A row that already brings its candidate needs no second request.
  const completed = useLoad(() => getReview(listed.id), { enabled: !listed.candidate });
  // The loaded review overrides the row field by field. Until it arrives, spreading undefined adds
  // nothing, so the card can already show what the list knows.
  const review = { ...listed, ...completed.data };
  const { candidate } = review;
  // The review's id is part of the key, so that text typed for one candidate never turns up on
  // another.
  const [typed, changeTyped] = useFormDraft(`memory-review:${listed.id}`, UNCHANGED);
  // What was typed before a reload must not hide.
  const [isOpened, setOpened] = useState<boolean>();
  // Undefined until "Details" is first clicked. Up to then the draft decides; afterwards the click
  // does, so a card with a draft can still be closed.
  const isOpen = isOpened ?? Object.keys(typed).length > 0;
  // `typed` comes last so that it wins, even when it is empty: a cleared text field stays ""
  // instead of falling back to the candidate's text, and "Approve edited" is then disabled. An
  // empty `targetId` means that no memory is chosen.
  const given = {
    content: editableText(candidate?.content),
    targetId: candidate?.targetMemoryId ?? "",
    ...typed,
  };
  // Shared by both rows of buttons, so that one decision under way disables all the others on this
  // card.
  const { busy, error, run } = useAction();
  const usual = candidate?.known ? USUAL_FOR_CHANGE : USUAL;
  // A decided review keeps its text and evidence in sight but offers no more decisions, nor the
  // choice of another memory.
  const isDecided = review.state === "approved" || review.state === "rejected";

  // The order matters: if `decideReview` throws, nothing after it runs, so the draft stays,
  // nothing is announced and the parent is not told.
  async function decide(decision: MemoryDecision) {
    // What was not edited is merged as it was found.
    await decideReview(review, decision, decision === "merge" ? { ...given, content: typed.content } : given);
    // The draft has served its purpose once the decision is accepted. Left in place, it would open
    // the details again wherever this review is shown.
    changeTyped();
    // The next candidate's button takes the focus, and is called the same.
    announce(["approve", "edit", "merge"].includes(decision) ? "Remembered" : "Not remembered");
    onDecided();
  }
  // Besides being shown, these words describe each button to a screen reader, since every card has
  // an "Approve" and a "Reject" of its own.
  const words = candidate && memoryBodyText(candidate.content);
  // Called with two opposite conditions, so that each decision stands in just one place. For a
  // candidate with a `known` text, approve, merge and reject stand in the line, while edit and
  // authoritative wait behind "Details".
  const listButtons = (wanted: (decision: MemoryDecision) => boolean) =>
    listDecisions(review, given)
      .filter(({ decision }) => wanted(decision))
      .map(({ decision, label, enabled }) => (
        <Button
          key={decision}
          small
          variant={VARIANTS[decision] ?? "plain"}
          aria-description={words}
          disabled={busy || !enabled}
          onClick={() => run(() => decide(decision))}
        >
          {label}
        </Button>
      ));

  // `sourceAvailable` is compared with false because undefined means that nothing was said about
  // the evidence. The warning then takes the place of the loading line.
  return (
    <li className="memory-review">
      <p className="memory-spread note">
        <span>
          {listed.reason.replaceAll("_", " ")} · {listed.scopeType ?? listed.scope_type}
        </span>
        <span>
          {[toolLabel(listed.sourceTool ?? listed.source_tool ?? ""), localDate(candidate?.saidAt)]
            .filter(Boolean)
            .join(" · ")}
        </span>
      </p>
      {review.sourceAvailable === false ? (
        <Notice kind="warning">
          The evidence object is temporarily unavailable. Approval and merge are disabled; you can still
          reject the candidate.
        </Notice>
      ) : (
        completed.loading && <LoadingState inline label="Loading candidate evidence…" />
      )}
      <div className="memory-review__line">
        {candidate && (
          <p className="memory-review__text named">
            <bdi>{words}</bdi>
          </p>
        )}
        <div className="row">
          {!isDecided && listButtons((decision) => usual.includes(decision))}
          {candidate && (
            <Button
              small
              variant="quiet"
              aria-description={words}
              aria-expanded={isOpen}
              onClick={() => setOpened(!isOpen)}
            >
              Details
            </Button>
          )}
        </div>
      </div>
      {candidate?.known && !isOpen && (
        <p className="memory-review__known">
          <span className="note">Remembered so far, said {localDate(candidate.known.saidAt)}</span>
          <bdi>{memoryBodyText(candidate.known.content)}</bdi>
          <span className="note">
            {(listed.scopeType ?? listed.scope_type) === "team" && "Your whole team reads this memory. "}
            “Approve” replaces all of it, “Merge” keeps both texts.
          </span>
        </p>
      )}
      {isOpen && candidate && (
        <div className="flow memory-review__details">
          <textarea
            className="input"
            aria-label={`Candidate content ${review.id}`}
            rows={5}
            value={given.content}
            onChange={({ target }) => changeTyped({ content: target.value })}
          />
          <dl className="memory-spread">
            {[
              ["Proposed action", candidate.relation ?? "new"],
              ["Confidence", twoDecimals(candidate.confidence)],
              ["Trust", twoDecimals(candidate.trust)],
              ["Sensitivity", candidate.sensitivity ?? "unknown"],
            ].map(([term, value]) => (
              <div key={term}>
                <dt className="note">{term}</dt>
                <dd>{value}</dd>
              </div>
            ))}
          </dl>
          {[...(candidate.citations ?? []).entries()].map(([at, citation]) => (
            <blockquote key={at} className="memory-quote">
              <p className="note">Evidence · {citation.authority ?? citation.type ?? "source"}</p>
              {citedText(citation)}
            </blockquote>
          ))}
          {!isDecided && (
            <>
              <MemoryChoice
                chosenId={given.targetId}
                isContradicted={
                  listed.reason === "contradicts_a_memory" && given.targetId === candidate.targetMemoryId
                }
                onChoose={(targetId) => changeTyped({ targetId })}
              />
              <div className="row">{listButtons((decision) => !usual.includes(decision))}</div>
              {given.targetId && (
                <p className="note">
                  {given.targetId === candidate.targetMemoryId
                    ? "“Approve” replaces the existing memory, "
                    : "“Approve” remembers this beside the existing memory, "}
                  “Merge” keeps both texts in it, and “Choose existing as truth” drops this candidate.
                </p>
              )}
            </>
          )}
        </div>
      )}
      <ActionError text={error || completed.error?.message} />
    </li>
  );
}
