/** What the marketplace's forms share: a labelled row of chips, and a list of what is wrong. */
import type { ReactNode } from "react";
import { Notice } from "../../../../ui/index.ts";

/** Takes the value out, or adds it at the end while there is room. */
export const toggled = <Value,>(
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

export function ProblemList({ problems }: { problems: readonly string[] }) {
  if (problems.length === 0) return null;
  return (
    <Notice kind="error" role="alert">
      <ul>
        {[...new Set(problems)].map((problem) => (
          <li key={problem}>{problem}</li>
        ))}
      </ul>
    </Notice>
  );
}
