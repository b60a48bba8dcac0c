/** Terms on the left, values on the right. Pairs that are not there are left out. */
import type { ReactNode } from "react";
import { cx } from "./helpers/cx.ts";

export type Pair = readonly [term: string, value: ReactNode, valueClass?: string] | false | null | undefined;

export function DescriptionList({ pairs, className }: { pairs: readonly Pair[]; className?: string }) {
  return (
    <dl className={cx("description-list", className)}>
      {pairs.map(
        (pair) =>
          pair && (
            <div key={pair[0]}>
              <dt>{pair[0]}</dt>
              <dd className={pair[2]}>{pair[1]}</dd>
            </div>
          ),
      )}
    </dl>
  );
}
