/** A prompt's score, by dimension and by model. */
import type { PromptScore } from "#common/api/marketplace.ts";
import { Card, CardHeader, Meter } from "#ui/index.ts";

/**
 * Draws a prompt's score as meters, one card for the dimensions and one for the models. The
 * composite decides first whether there is anything to show; the details come separately and may
 * be absent. The order of the entries here is the order of the bars.
 */
const SCORE_DIMENSIONS = Object.entries({
  instruction_following: "Instruction following",
  output_quality: "Output quality",
  safety: "Safety",
  consistency: "Consistency",
  creativity: "Creativity",
  conciseness: "Conciseness",
  helpfulness: "Helpfulness",
});

/**
 * A null value draws an empty bar with a dash, which sets it apart from a real 0. The bar gets the
 * exact value and only the text is rounded: 72.6 reads "73".
 */
const ScoreBar = ({ label, value }: { label: string; value: number | null }) => (
  <Meter
    label={label}
    value={value ?? 0}
    start={label}
    end={value === null ? "—" : String(Math.round(value))}
  />
);

/**
 * A null composite ends here with the pending note, even if details were passed.
 */
export function Scores({ composite, score }: { composite: number | null; score: PromptScore | undefined }) {
  if (composite === null)
    return (
      <Card>
        <p className="note">Score pending — be the first to test this prompt.</p>
      </Card>
    );
  // With a composite but no details yet, both cards are left out and nothing is drawn. The run
  // count is optional: a model with 81 and 3 runs reads "81 · 3 runs", and without a count just
  // "81".
  const { breakdown, per_model = [] } = score ?? {};
  return (
    <>
      {breakdown && (
        <Card className="flow">
          <CardHeader level={2} title="Score breakdown" />
          {SCORE_DIMENSIONS.map(([key, label]) => (
            <ScoreBar key={key} label={label} value={breakdown[key] ?? null} />
          ))}
        </Card>
      )}
      {per_model.length > 0 && (
        <Card className="flow">
          <CardHeader level={2} title="Per-model scores" />
          {per_model.map(({ model_id, score: value, runs }) => (
            <Meter
              key={model_id}
              label={model_id}
              value={value ?? 0}
              start={model_id}
              end={`${value ?? "—"}${runs === undefined ? "" : ` · ${runs} runs`}`}
            />
          ))}
        </Card>
      )}
    </>
  );
}
