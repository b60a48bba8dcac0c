/** A prompt's composite score, exactly as it was received. */
import { cx } from "#ui/index.ts";
import "./ScoreBadge.css";

/**
 * Shows a score or a pending label in a badge whose colour follows the score; null and undefined
 * both count as pending.
 */
export interface ScoreBadgeProps {
  score: number | null | undefined;
  pendingLabel?: string;
  large?: boolean;
}

/**
 * The bounds are inclusive: 80 is good, 79.9 and 60 are a warning, and 59 gives false, which adds
 * no colour class.
 */
function classOf(score: ScoreBadgeProps["score"]): string | false {
  if (score === null || score === undefined) return "score-badge--pending";
  return score >= 80 ? "badge--good" : score >= 60 && "badge--warning";
}

/**
 * A score of 0 is printed as 0, since only null and undefined fall back to the label.
 */
export function ScoreBadge({ score, pendingLabel = "Score pending", large = false }: ScoreBadgeProps) {
  return (
    <span className={cx("badge", classOf(score), large && "score-badge--large")}>
      {score ?? pendingLabel}
    </span>
  );
}
