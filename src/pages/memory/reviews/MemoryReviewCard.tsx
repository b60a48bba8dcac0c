/** One candidate for memory, with its evidence and the five decisions on it. */
import { editableText, type MemoryCitation, type MemoryDecision, type MemoryReview } from "#common/memory.ts";
import { asRecord } from "#common/normalise.ts";
import { toolLabel } from "#common/toolNames.ts";
import { Button, type ButtonVariant, LoadingState, Notice, useAction, useLoad } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { useFormDraft } from "../../../lib/drafts/useDraft.ts";
import { decideReview, getReview } from "../api.ts";
import { twoDecimals } from "../parts.tsx";
import { listDecisions } from "./decisions.ts";
import { MemoryChoice } from "./MemoryChoice.tsx";

const UNCHANGED: { content?: string; targetId?: string } = {};
const VARIANTS: Partial<Record<MemoryDecision, ButtonVariant>> = { approve: "primary", reject: "danger" };

const citedText = (citation: MemoryCitation) =>
  editableText(citation.quote ?? asRecord(citation.evidence).excerpt ?? citation.evidence ?? citation);

export function MemoryReviewCard({ listed, onDecided }: { listed: MemoryReview; onDecided(): void }) {
  const completed = useLoad(() => getReview(listed.id), { enabled: !listed.candidate });
  const review = { ...listed, ...completed.data };
  const { candidate } = review;
  const [typed, changeTyped] = useFormDraft(`memory-review:${listed.id}`, UNCHANGED);
  const given = {
    content: editableText(candidate?.content),
    targetId: candidate?.targetMemoryId ?? "",
    ...typed,
  };
  const { busy, error, run } = useAction();
  const isOpen = review.state !== "approved" && review.state !== "rejected";

  async function decide(decision: MemoryDecision) {
    await decideReview(review.id, decision, given);
    changeTyped();
    onDecided();
  }

  return (
    <article className="flow memory-panel">
      <div className="memory-spread">
        <div>
          <p className="note">
            {listed.reason.replaceAll("_", " ")} · {listed.scopeType ?? listed.scope_type}
          </p>
          <h2 className="heading">{isOpen ? "Decision required" : "Decided"}</h2>
        </div>
        <span className="note">{toolLabel(listed.sourceTool ?? listed.source_tool ?? "")}</span>
      </div>
      {review.sourceAvailable === false ? (
        <Notice kind="warning">
          The evidence object is temporarily unavailable. Approval and merge are disabled; you can still
          reject the candidate.
        </Notice>
      ) : (
        completed.loading && <LoadingState inline label="Loading candidate evidence…" />
      )}
      {candidate && (
        <>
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
          {isOpen && (
            <MemoryChoice
              chosenId={given.targetId}
              isContradicted={
                listed.reason === "contradicts_a_memory" && given.targetId === candidate.targetMemoryId
              }
              onChoose={(targetId) => changeTyped({ targetId })}
            />
          )}
        </>
      )}
      <ActionError text={error || completed.error?.message} />
      <div className="row">
        {listDecisions(review, given).map(({ decision, label, enabled }) => (
          <Button
            key={decision}
            variant={VARIANTS[decision] ?? "plain"}
            disabled={busy || !enabled}
            onClick={() => run(() => decide(decision))}
          >
            {label}
          </Button>
        ))}
      </div>
      <p className="note">
        Corvane will not choose truth between conflicting sources.
        {isOpen && given.targetId && (
          <>
            {" "}
            {given.targetId === candidate?.targetMemoryId
              ? "“Approve” replaces the existing memory, "
              : "“Approve” remembers this beside the existing memory, "}
            “Merge” keeps both texts in it, and “Choose existing as truth” drops this candidate.
          </>
        )}
      </p>
    </article>
  );
}
