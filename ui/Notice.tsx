/** A message in the flow of the page: an error, a warning, a hint or a success. */

import { Check, CircleAlert, TriangleAlert, X } from "lucide-react";
import { type ReactNode, useId } from "react";
import { cx } from "./helpers/cx.ts";
import { IconButton } from "./IconButton.tsx";
import { SvgIcon } from "./SvgIcon.tsx";

export type NoticeKind = "error" | "warning" | "info" | "success";

const SIGNS = { error: CircleAlert, warning: TriangleAlert, info: undefined, success: Check };

export interface NoticeProps {
  kind?: NoticeKind;
  title?: ReactNode;
  children?: ReactNode;
  /** One way out, at the end of the line. */
  action?: ReactNode;
  onDismiss?: (() => void) | undefined;
  role?: "alert" | "status" | "group" | undefined;
  /** Names a group. */
  "aria-label"?: string;
  className?: string;
}

export function Notice({
  kind = "info",
  title,
  children,
  action,
  onDismiss,
  className,
  ...named
}: NoticeProps) {
  const Sign = SIGNS[kind];
  const textId = useId();
  return (
    <div className={cx("notice", kind !== "info" && `notice--${kind}`, className)} {...named}>
      {Sign && <SvgIcon of={Sign} small />}
      <div id={textId}>
        {title && <strong>{title}</strong>}
        {children}
      </div>
      {action}
      {/* Described, so that those of two messages can be told apart by ear. */}
      {onDismiss && <IconButton label="Dismiss" aria-describedby={textId} icon={X} onClick={onDismiss} />}
    </div>
  );
}
