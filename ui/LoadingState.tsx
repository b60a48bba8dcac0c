/** A small spinner with a label, in place of content that is loading. */
import { cx } from "./helpers/cx.ts";

export function LoadingState({ label = "Loading…", inline = false }: { label?: string; inline?: boolean }) {
  return (
    <p className={cx("loading", inline && "loading--inline")} role="status" aria-busy="true">
      <span className="ring" aria-hidden="true" /> {label}
    </p>
  );
}
