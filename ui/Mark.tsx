/** The index letter. It is drawn, not written, so that nobody reads it out before the name. */
import { cx } from "./helpers/cx.ts";

interface MarkProps {
  of: string;
  large?: boolean;
  mine?: boolean;
  /** How many letters of the name it shows. A short sign can stand there whole, as it is written. */
  letters?: 1 | 2 | "sign";
}

export function Mark({ of, large = false, mine = false, letters = 1 }: MarkProps) {
  const letter = letters === "sign" ? of : [...of.trim()].slice(0, letters).join("").toUpperCase() || "?";
  return (
    <span
      className={cx("mark", large && "mark--l", mine && "mark--mine", letters !== 1 && "mark--pair")}
      data-drawn={letter}
      aria-hidden="true"
    />
  );
}
