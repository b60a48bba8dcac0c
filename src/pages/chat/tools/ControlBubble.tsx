/** A composer control with a bubble above it, for its error and for what else it has to say. */
import type { ReactNode } from "react";
import { AlertLine } from "#ui/index.ts";
import "./tools.css";

export function ControlBubble({
  error,
  onDismissError,
  content,
  align = "end",
  children,
}: {
  error: string;
  onDismissError(): void;
  content?: ReactNode;
  /** The edge of the control that the bubble lines up with. */
  align?: "start" | "end";
  children: ReactNode;
}) {
  return (
    <div className="control-bubble">
      {children}
      {(error || content) && (
        <div className={`sheet control-bubble__sheet control-bubble__sheet--${align}`}>
          {error && <AlertLine onDismiss={onDismissError}>{error}</AlertLine>}
          {content}
        </div>
      )}
    </div>
  );
}
