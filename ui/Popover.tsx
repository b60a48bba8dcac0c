/** A sheet that hangs from the control that opened it. Its user says what closes it. */

import { Popover as Base } from "@base-ui/react/popover";
import { useRender } from "@base-ui/react/use-render";
import {
  type ReactElement,
  type ReactNode,
  type RefObject,
  useCallback,
  useDeferredValue,
  useEffect,
  useLayoutEffect,
  useRef,
} from "react";
import { portalRoot } from "./Dialog.tsx";
import { cx } from "./helpers/cx.ts";
import { useBackCloses } from "./hooks/useBackCloses.ts";

export interface PopoverProps {
  open: boolean;
  /** `pressed` says that it was the trigger, and not what closes the sheet. */
  onOpenChange(open: boolean, pressed: boolean): void;
  /** The button that opens and closes it. */
  trigger: ReactElement<{ onClick?(): void }>;
  /** The sheet's accessible name. */
  label: string;
  /** Where the focus goes when it opens: by default to the first control inside, with false it stays. */
  initialFocus?: boolean | RefObject<HTMLElement | null>;
  children: ReactNode;
  closesOutside?: boolean;
  /** For a long sheet: it takes the window's height, and not only the room on its side of the trigger. */
  mayCoverTrigger?: boolean;
  side?: "bottom" | "top";
  align?: "start" | "center" | "end";
  className?: string;
}

let isDrawingFirstScreen = false;

/** Drawing a popover's button is quick, setting the popover up is not: a first screen with many is there sooner so. */
export function setFirstPopoversUpLater(): void {
  isDrawingFirstScreen = true;
}

interface PlainTriggerInput {
  trigger: PopoverProps["trigger"];
  onClick(): void;
  /** Called when it has the focus and goes. */
  onLeave(): void;
}

/** The button alone, until the popover is set up. */
function PlainTrigger({ trigger, onClick, onLeave }: PlainTriggerInput) {
  const button = useRef<HTMLElement>(null);
  useLayoutEffect(
    () => () => {
      if (button.current && button.current === document.activeElement) onLeave();
    },
    [onLeave],
  );
  return useRender({ render: trigger, ref: button, props: { onClick } });
}

export function Popover({
  open,
  onOpenChange,
  trigger,
  label,
  initialFocus = true,
  children,
  closesOutside = true,
  mayCoverTrigger = false,
  side = "bottom",
  align = "start",
  className,
}: PopoverProps) {
  useBackCloses(open, () => onOpenChange(false, false));
  const isSetUp = useDeferredValue(true, !isDrawingFirstScreen);
  useEffect(() => {
    isDrawingFirstScreen = false;
  }, []);
  const isPlain = !isSetUp && !open;
  const button = useRef<HTMLButtonElement>(null);
  const isFocused = useRef(false);
  // The next key may come at once, and it is meant for the button that was pressed.
  useLayoutEffect(() => {
    if (!isPlain && isFocused.current) button.current?.focus({ preventScroll: true });
    isFocused.current = false;
  }, [isPlain]);
  const keepFocus = useCallback(() => {
    isFocused.current = true;
  }, []);
  if (isPlain)
    return <PlainTrigger trigger={trigger} onClick={() => onOpenChange(true, true)} onLeave={keepFocus} />;
  return (
    <Base.Root
      open={open}
      onOpenChange={(next, details) => {
        const refused =
          (!closesOutside && details.reason === "outside-press") || details.reason === "focus-out";
        if (refused) details.cancel();
        else onOpenChange(next, details.reason === "trigger-press");
      }}
    >
      <Base.Trigger ref={button} render={trigger} />
      <Base.Portal container={portalRoot()}>
        <Base.Positioner
          className="popover-place"
          side={side}
          align={align}
          sideOffset={4}
          collisionPadding={8}
          collisionAvoidance={
            mayCoverTrigger
              ? { side: "shift", align: "shift", fallbackAxisSide: "none" }
              : { fallbackAxisSide: "none" }
          }
        >
          <Base.Popup
            className={cx("sheet popover", className)}
            aria-label={label}
            initialFocus={initialFocus}
          >
            {children}
          </Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  );
}

/** The sheet's own heading, with what stands at its end: usually the way to close it. */
export function PopoverHead({ title, children }: { title: ReactNode; children?: ReactNode }) {
  return (
    <div className="popover__head">
      <strong>{title}</strong>
      {children}
    </div>
  );
}
