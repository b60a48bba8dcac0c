/** The pieces that the sections of a trace are made of. A figure that is not known is left out, with its label. */

import type { ReactNode } from "react";
import { formatFixedUsd } from "#common/figures.ts";
import { capitalize } from "#common/text.ts";
import { DescriptionList } from "#ui/index.ts";

type Figure = number | null | undefined;

const ifKnown = (format: (value: number) => string) => (value: Figure) =>
  value == null ? null : format(Number(value));

export const grouped = ifKnown((count) => count.toLocaleString());
export const milliseconds = ifKnown((ms) => `${ms}ms`);
export const dollars = ifKnown((usd) => formatFixedUsd(usd, 5));
export const initialCapital = (text: string | null | undefined) => (text ? capitalize(String(text)) : null);

export function TraceSection({
  title,
  action,
  children,
}: {
  title: string;
  action?: ReactNode;
  children: ReactNode;
}) {
  return (
    <section>
      <div className="inspector__heading">
        <h2>{title}</h2>
        {action}
      </div>
      {children}
    </section>
  );
}

type Facts = Record<string, ReactNode>;

const knownOf = (facts: Facts) =>
  Object.entries(facts).filter(([, value]) => value != null && value !== false);

export function FactList({ facts, className = "" }: { facts: Facts; className?: string }) {
  const pairs = knownOf(facts);
  return pairs.length > 0 && <DescriptionList pairs={pairs} className={className} />;
}

export function FactsSection({ title, facts }: { title: string; facts: Facts }) {
  if (knownOf(facts).length === 0) return null;
  return (
    <TraceSection title={title}>
      <FactList facts={facts} />
    </TraceSection>
  );
}

/** Rows that have no id and never change places. */
export function TraceList<Item>({
  items,
  children,
}: {
  items: readonly Item[];
  children(item: Item, index: number): ReactNode;
}) {
  return (
    <ul>
      {items.map((item, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the place is the row's only identity
        <li key={index}>{children(item, index)}</li>
      ))}
    </ul>
  );
}
