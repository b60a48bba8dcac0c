/** Has three models review a diff or a document, after showing what that will cost. */

import { useState } from "react";
import type { ReviewEstimate } from "#common/chat/research.ts";
import { formatFixedUsd } from "#common/figures.ts";
import { AlertLine, Button, errorText, TextAreaField, useAction, useLoad } from "#ui/index.ts";
import { useDraft } from "../../lib/drafts/useDraft.ts";
import { estimateReview, listUsableModels, runReview } from "./research/api.ts";
import { ResearchNotices } from "./research/ResearchNotices.tsx";
import { RunFailure } from "./research/RunFailure.tsx";
import { ReviewReport } from "./research/review/ReviewReport.tsx";
import { useKeptResult } from "./research/useKeptResult.ts";
import { useStoppableAction } from "./research/useStoppableAction.ts";
import "./research/research.css";

/**
 * The estimate comes in cents and the formatter takes dollars, so 125 cents are passed on as 1.25
 * and shown with two decimals.
 */
const formatCents = (cents: number) => formatFixedUsd(cents / 100, 2);

export default function Review() {
  const models = useLoad(listUsableModels);
  const [text, setText] = useDraft<string>("review:text", "");
  // Keeps the text it was made for beside the figures. When the box no longer holds that text, the
  // old figures stay visible with a note that asks for a new estimate.
  const [estimate, setEstimate] = useState<ReviewEstimate & { readonly text: string }>();
  const [report = "", setReport] = useKeptResult<string>("review");
  const estimating = useAction();
  const review = useStoppableAction("review", (failure) => errorText(failure, "DuzadOduduv failed"));
  // Sending and comparing both use the trimmed text: blanks alone count as empty and disable the
  // buttons, and a line break added at the end after an estimate doesn't make it outdated.
  const input = text.trim();

  const askEstimate = () =>
    estimating.run(async () => {
      // Taken away first, so that Run is disabled while the new estimate is on its way, and stays
      // disabled if it fails.
      setEstimate(undefined);
      // Both uses of `input` are the value of the same render, so the text recorded is the one
      // that was priced, even if someone types on meanwhile.
      setEstimate({ ...(await estimateReview(input)), text: input });
    }, "Estimate failed");

  const start = () =>
    review.run(async (signal, id) => {
      const { answer, content } = await runReview(input, id, signal);
      // An empty `answer` still counts as one, since `??` passes over null and undefined only.
      // With neither field the report becomes empty, and no report is shown.
      setReport(answer ?? content ?? "");
    });

  // Offered only once there is a report or a failed run, and never during a run. It resets both
  // actions too, because their error lines would otherwise outlive the text they speak of.
  const clear = () => {
    setText("");
    setEstimate(undefined);
    setReport("");
    estimating.clearError();
    review.clearError();
  };

  // During a run the report is drawn empty, so that an earlier one isn't taken for the new result.
  // The earlier one is still kept, and shows again if the run fails.
  return (
    <div className="page research">
      <header className="page-head">
        <h1 className="title">DuzadOduduv</h1>
        <p className="lead">
          Multi-agent code and document review — 3 reviewers in parallel, synthesized findings
        </p>
      </header>
      <ResearchNotices models={models} />
      <TextAreaField
        label="Text to review"
        face="code"
        rows={12}
        placeholder="Paste a git diff or document to review…"
        disabled={review.busy}
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      <div className="row">
        <Button
          disabled={!input || review.busy}
          busy={estimating.busy && "Estimating…"}
          onClick={askEstimate}
        >
          Estimate cost
        </Button>
        <p className="row" role="status">
          {estimate && (
            <>
              <span className="cost">
                {formatCents(estimate.low_cents)}–{formatCents(estimate.high_cents)} est.
              </span>
              <span className="note">
                ~{estimate.expected_wall_seconds}s · {estimate.input_tokens.toLocaleString()} tokens
                {estimate.text !== input && " · The text has changed since. Estimate it again."}
              </span>
            </>
          )}
        </p>
        <span className="row research-end">
          {(report || review.error) && !review.busy && (
            <Button variant="quiet" onClick={clear}>
              Clear
            </Button>
          )}
          <Button
            variant="send"
            disabled={!estimate || !input}
            busy={review.busy && "Running…"}
            onClick={start}
          >
            Run DuzadOduduv
          </Button>
          {review.busy && <Button onClick={review.stop}>Stop</Button>}
        </span>
      </div>
      {estimating.error && <AlertLine>{estimating.error}</AlertLine>}
      <RunFailure error={review.error} spent={review.spent} />
      {(review.busy || report) && <ReviewReport report={review.busy ? "" : report} />}
    </div>
  );
}
