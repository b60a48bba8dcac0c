/** What a rule adds to every turn, in tokens and in money. */
import { formatFixedUsd } from "#common/figures.ts";
import { vendorLabel } from "#common/vendors.ts";
import { useLoad } from "#ui/index.ts";
import { estimateRow, type LibraryRow } from "../api.ts";

/**
 * Takes cents and prints dollars. Amounts below one cent get four decimals, as 0.3 cents is 0.003
 * dollars and would read as zero with two; 250 cents give 2.5 with two decimals, and exactly 0
 * gets none. An unknown price becomes a dash, which keeps it apart from a free one.
 */
export function formatCentsPerTurn(cents: number | undefined): string {
  if (cents === undefined) return "—";
  return formatFixedUsd(cents / 100, cents === 0 ? 0 : cents < 1 ? 4 : 2);
}

export function CostEstimateBadge({ row, preferredVendor }: { row: LibraryRow; preferredVendor: string }) {
  // Other kinds are never estimated; without data and without loading they render nothing.
  const enabled = row.kind === "policy" || row.kind === "guideline";
  // The source is part of the key, so a changed text is estimated anew under the same id.
  const { data, loading } = useLoad(() => estimateRow(row), { key: [row.id, row.source_yaml], enabled });
  if (!data) return loading && <span className="note">…</span>;

  const { additional_tokens: tokens, tokenizer = "approx", per_model } = data;
  if (tokens === 0)
    return (
      <span
        className="note"
        title="This entry adds no system-prompt content (or has no protocol source — re-save to enable cost estimate)."
      >
        +0 tokens · {formatCentsPerTurn(0)}/turn
      </span>
    );

  const vendors = Object.keys(per_model);
  // The preferred vendor wins if it has a price, then "anthropic", then the first one listed. With
  // no vendors at all the preferred one is still named, with a dash for its price.
  const main =
    [preferredVendor, "anthropic"].find((vendor) => vendors.includes(vendor)) ??
    vendors[0] ??
    preferredVendor;
  const priced = (vendor: string, separator = " ") =>
    `${vendorLabel(vendor)}${separator}${formatCentsPerTurn(per_model[vendor]?.cents_per_turn)}`;
  // The line has room for two more vendors and leaves "local" out, while the tooltip lists them
  // all.
  const others = vendors.filter((vendor) => vendor !== main && vendor !== "local").slice(0, 2);
  const tooltip = [
    `+${tokens} tokens per turn (${tokenizer})`,
    ...vendors.map((vendor) => `${priced(vendor, ": ")}/turn`),
  ];
  return (
    <span className="note" title={tooltip.join("\n")}>
      +{tokens}t · {priced(main)}
      {others.length > 0 && ` (${others.map((vendor) => priced(vendor)).join(", ")})`}
    </span>
  );
}
