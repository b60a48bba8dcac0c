/** Why a run has brought no result, and what it has cost all the same. */
import type { Usage } from "#common/chat/wire.ts";
import { formatFixedUsd, markEstimate } from "#common/figures.ts";
import { AlertLine } from "#ui/index.ts";

export function RunFailure({ error, spent }: { error: string; spent: Usage | undefined }) {
  if (!error) return null;
  return (
    <div>
      <AlertLine>{error}</AlertLine>
      <p className="note" role="status">
        {spent?.cost_usd
          ? `This run has cost ${markEstimate(formatFixedUsd(spent.cost_usd), spent.cost_unknown)}.`
          : ""}
      </p>
    </div>
  );
}
