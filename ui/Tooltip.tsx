/** A short explanation that appears on hover and on keyboard focus, and goes with Escape. */
import { Tooltip as Base } from "@base-ui/react/tooltip";
import { type ReactElement, type ReactNode, useId, useState } from "react";
import { portalRoot } from "./Dialog.tsx";
import "./styles/tooltip.css";

export interface TooltipProps {
  content: ReactNode;
  /** One element that can take the focus. */
  children: ReactElement;
  side?: "top" | "bottom" | "left" | "right";
  delayMs?: number;
}

export function Tooltip({ content, children, side = "top", delayMs = 300 }: TooltipProps) {
  const id = useId();
  const [open, setOpen] = useState(false);
  return (
    <Base.Root open={open} onOpenChange={setOpen} disabled={!content}>
      <Base.Trigger render={children} delay={delayMs} aria-describedby={open ? id : undefined} />
      <Base.Portal container={portalRoot()}>
        <Base.Positioner className="tooltip-place" side={side} sideOffset={6} collisionPadding={8}>
          <Base.Popup className="sheet tooltip" role="tooltip" id={id}>
            {content}
          </Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  );
}
