/** What the marketplace's forms share: a labelled row of chips, of which several can be chosen. */
import type { ReactNode } from "react";

/** Takes the value out, or adds it at the end while there is room. */
export const toggleInList = <Value,>(
  list: readonly Value[],
  value: Value,
  max = Number.POSITIVE_INFINITY,
): Value[] => (list.includes(value) ? list.filter((one) => one !== value) : [...list, value].slice(0, max));

export function ChipGroup({ legend, children }: { legend: string; children: ReactNode }) {
  return (
    <fieldset className="market-fieldset">
      <legend className="field__label">{legend}</legend>
      <div className="market-chips">{children}</div>
    </fieldset>
  );
}
