/** The kit's one way to draw an icon: from lucide, hidden from assistive technology, in the text's colour. */
import type { LucideIcon } from "lucide-react";
import { cx } from "./helpers/cx.ts";

export type { LucideIcon };

export function SvgIcon({ of: Icon, small = false }: { of: LucideIcon; small?: boolean }) {
  return <Icon className={cx("icon", small && "icon--s")} aria-hidden="true" />;
}
