/** How a debate ended and what was said in it; with a raw result, both side by side. */

import type { DebateAnswer, DebateResult } from "#common/chat/research.ts";
import { formatFixedUsd } from "#common/figures.ts";
import { pluralize } from "#common/text.ts";
import { Badge, Card } from "#ui/index.ts";
import { Prose } from "#ui/markdown.tsx";
import { ResultSection } from "../ResultSection.tsx";

type Tone = "good" | "warning" | "danger";

/**
 * A reason that is not listed is still shown, under its own text and in the warning tone.
 */
const STOP_REASONS = new Map<string, { label: string; tone: Tone }>([
  ["consensus", { label: "✓ Consensus", tone: "good" }],
  ["cap", { label: "Round cap", tone: "warning" }],
  ["budget", { label: "Budget", tone: "danger" }],
  ["error", { label: "error", tone: "danger" }],
]);

/**
 * Every other confidence, "unknown" included, falls back to the warning tone.
 */
const CONFIDENCE_TONES = new Map<string, Tone>([
  ["high", "good"],
  ["low", "danger"],
]);

/**
 * With a raw result the two panels stand under their own h2 headings and are given level 3; a
 * single panel gets level 2. The separate final answers appear only in the single view. The
 * figures on top are those of `result` alone, so the cost and time of the raw debate are not part
 * of them.
 */
export function DebateResultView({ result, raw }: { result: DebateResult; raw: DebateResult | undefined }) {
  const finalAnswers = result.transcript?.finalAnswers ?? [];
  return (
    <>
      <Figures result={result} />
      {raw ? (
        <div className="debate-comparison">
          <section className="research">
            <h2 className="named">With context (memory, goals, history, …)</h2>
            <DebateResultPanel result={result} level={3} />
          </section>
          <section className="research">
            <h2 className="named">Raw — no context injected</h2>
            <DebateResultPanel result={raw} level={3} />
          </section>
        </div>
      ) : (
        <>
          <DebateResultPanel result={result} level={2} />
          {finalAnswers.length > 0 && (
            <ResultSection title="Final answers">
              <AnswerCards answers={finalAnswers} />
            </ResultSection>
          )}
        </>
      )}
    </>
  );
}

function Figures({ result: { stoppedAt, transcript, telemetry } }: { result: DebateResult }) {
  // Falls back to the transcript's reason only when `stoppedAt` is null or undefined. With neither
  // there is no badge.
  const reason = stoppedAt ?? transcript?.exitReason;
  const known = STOP_REASONS.get(reason ?? "");
  // Cost and latency are compared with null so that a 0 is still shown. The round count prefers
  // the reported `rounds_taken`, then the number of rounds in the transcript, then 0.
  return (
    <p className="row">
      {reason && <Badge tone={known?.tone ?? "warning"}>{known?.label ?? reason}</Badge>}
      {telemetry?.totalCostUsd != null && (
        <span className="cost">{formatFixedUsd(telemetry.totalCostUsd)}</span>
      )}
      {telemetry?.totalLatencyMs != null && <span className="note">{telemetry.totalLatencyMs}ms</span>}
      <span className="note">
        {pluralize(transcript?.rounds_taken ?? transcript?.rounds?.length ?? 0, "round")}
      </span>
    </p>
  );
}

function DebateResultPanel({ result, level }: { result: DebateResult; level: 2 | 3 }) {
  // `dissent` gets no default on purpose of the check below: a missing list hides the section,
  // while an empty one states that all participants agreed.
  const { verdict, dissent, whyLog = [], transcript } = result;
  // `||` also turns an empty string into "unknown", so the badge and its spoken label always have
  // a text.
  const confidence = verdict?.confidence || "unknown";
  // Dissent and decisions are both brought into the shape that `Points` takes. A decision may be a
  // bare string, which becomes a point without a reason, or an object with a decision and a
  // reason. Rounds are keyed by their number, so it must be unique within a transcript.
  return (
    <>
      {verdict && (
        <ResultSection
          level={level}
          title={
            <span className="row">
              Verdict
              <span role="img" aria-label={`Confidence: ${confidence}`}>
                <Badge tone={CONFIDENCE_TONES.get(confidence) ?? "warning"}>{confidence}</Badge>
              </span>
            </span>
          }
        >
          <Prose text={verdict.verdict ?? ""} />
        </ResultSection>
      )}
      {dissent && (
        <ResultSection level={level} title="Dissent" label="Dissenting positions">
          {dissent.length === 0 && <p className="note">No dissent — all participants agreed.</p>}
          <Points
            points={dissent.map(({ model, position, reason }) => ({
              text: position ? `${model} · ${position}` : model,
              reason,
            }))}
          />
        </ResultSection>
      )}
      {whyLog.length > 0 && (
        <ResultSection level={level} title="Decisions">
          <Points
            points={whyLog.map((entry) =>
              typeof entry === "string" ? { text: entry } : { text: entry.decision, reason: entry.reason },
            )}
          />
        </ResultSection>
      )}
      {transcript?.rounds?.map(({ round, answers }) => (
        <ResultSection key={round} level={level} title={`Round ${round}`}>
          <AnswerCards answers={answers} />
        </ResultSection>
      ))}
    </>
  );
}

function Points({ points }: { points: readonly { text: string; reason?: string | undefined }[] }) {
  // Keeps an empty `ul` off the page, as happens when the dissent list is empty and only its note
  // is shown.
  if (points.length === 0) return null;
  return (
    <ul className="research-points">
      {Array.from(points.entries(), ([place, { text, reason }]) => (
        <li key={place}>
          {text}
          {reason && <p className="note">{reason}</p>}
        </li>
      ))}
    </ul>
  );
}

/**
 * Serves the rounds as well as the final answers. Cards are keyed by position, so a participant
 * may occur more than once. `response` wins over `answer` unless it is null or undefined, so an
 * empty response is shown as empty.
 */
function AnswerCards({ answers }: { answers: readonly DebateAnswer[] }) {
  // The latency goes through `Boolean` because React would print a bare 0; a latency of 0 or none
  // leaves the figure out.
  return (
    <div className="research-cards">
      {Array.from(answers.entries(), ([place, { participantId, response, answer, latencyMs }]) => (
        <Card key={place} className="research-card">
          <p className="row">
            <strong>{participantId}</strong>
            {Boolean(latencyMs) && <span className="note research-end">{latencyMs}ms</span>}
          </p>
          <Prose text={response ?? answer ?? ""} />
        </Card>
      ))}
    </div>
  );
}
