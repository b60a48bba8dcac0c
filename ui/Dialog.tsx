/** The modal dialog: holds the focus, gives it back at the end, and says why it is about to close. */
import { Dialog as Base } from "@base-ui/react/dialog";
import { X } from "lucide-react";
import { type ReactNode, useRef } from "react";
import { cx } from "./helpers/cx.ts";
import { useBackCloses } from "./hooks/useBackCloses.ts";
import { SvgIcon } from "./SvgIcon.tsx";

export type DialogSize = "sm" | "md" | "lg" | "xl" | "wide" | "full" | "drawer";
export type DialogPlacement = "center" | "top" | "left" | "right" | "bottom";

export interface DialogProps {
  open: boolean;
  onOpenChange(open: boolean): void;
  title: ReactNode;
  /** One line above the title. */
  eyebrow?: ReactNode;
  description?: ReactNode;
  children?: ReactNode;
  /** Buttons at the bottom; the one of class "start" stands apart on the left. */
  foot?: ReactNode;
  size?: DialogSize;
  placement?: DialogPlacement;
  closeLabel?: string;
  /** Without it only the page closes the dialog: no ×, no Escape, no press outside. */
  dismissible?: boolean;
  /** Of the ways to dismiss it, a press outside can be left out alone. */
  closesOutside?: boolean;
  /** No padding and no visible title: the content draws itself to the edge. */
  bare?: boolean;
  /** Off where a field is not what the dialog is for: on a phone its keyboard would cover the rest. */
  focusesField?: boolean;
  /** Both go on the panel. */
  className?: string | undefined;
  contentClassName?: string | undefined;
}

/** Every dialog and popover is drawn into this element, so that no page clips it. */
export function portalRoot(): HTMLElement {
  const found = document.getElementById("dw-portal-root");
  if (found) return found;
  const root = document.createElement("div");
  root.id = "dw-portal-root";
  document.body.append(root);
  return root;
}

const FIRST_FIELD = 'input:not(:disabled, [tabindex="-1"]), textarea:not(:disabled), select:not(:disabled)';

export function Dialog({
  open,
  onOpenChange,
  title,
  eyebrow,
  description,
  children,
  foot,
  size = "lg",
  placement = "center",
  closeLabel = "Close dialog",
  dismissible = true,
  closesOutside = true,
  bare = false,
  focusesField = true,
  className,
  contentClassName,
}: DialogProps) {
  const popup = useRef<HTMLDivElement>(null);
  useBackCloses(open && dismissible, () => onOpenChange(false));
  return (
    <Base.Root
      open={open}
      disablePointerDismissal={!dismissible || !closesOutside}
      onOpenChange={(next, details) => {
        // The second click of a double click on what opens it lands beside it, and must not close it unread.
        const isSecondClick = details.reason === "outside-press" && details.event.detail > 1;
        if (!next && (!dismissible || isSecondClick)) details.cancel();
        else onOpenChange(next);
      }}
    >
      <Base.Portal container={portalRoot()}>
        <Base.Backdrop className="scrim" />
        <Base.Popup
          ref={popup}
          // A form is there to be filled in, so it starts at its first field and not at the ×.
          initialFocus={() =>
            (focusesField && popup.current?.querySelector<HTMLElement>(FIRST_FIELD)) || true
          }
          aria-modal="true"
          // React also tells a form around this dialog, which would be sent along unasked.
          onSubmit={(event) => event.stopPropagation()}
          className={cx(
            "dialog",
            size !== "lg" && placement !== "bottom" && `dialog--${size}`,
            placement !== "center" && `dialog--${placement}`,
            bare && "dialog--bare",
            className,
            contentClassName,
          )}
        >
          {bare ? (
            <Base.Title className="unseen">{title}</Base.Title>
          ) : (
            <div className="dialog__head">
              <div>
                {eyebrow && <p className="note">{eyebrow}</p>}
                <Base.Title className={size === "sm" ? "heading" : "title"}>{title}</Base.Title>
              </div>
              {dismissible && (
                <Base.Close className="button button--quiet button--icon" aria-label={closeLabel}>
                  <SvgIcon of={X} small />
                </Base.Close>
              )}
              {description && <Base.Description>{description}</Base.Description>}
            </div>
          )}
          {children}
          {foot && <div className="dialog__foot">{foot}</div>}
        </Base.Popup>
      </Base.Portal>
    </Base.Root>
  );
}
