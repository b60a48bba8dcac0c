/** Grey bars in the shape of the lines to come, with a name for those who can't see them. */
import { cx } from "./helpers/cx.ts";

export function Skeleton({ lines = 3, label = "Loading…" }: { lines?: number; label?: string }) {
  return (
    <div className="bones" role="status" aria-busy="true">
      <span className="unseen">{label}</span>
      {[...Array(lines).keys()].map((line) => (
        <span
          key={line}
          className={cx("skeleton", line === lines - 1 && "skeleton--short")}
          aria-hidden="true"
        />
      ))}
    </div>
  );
}
