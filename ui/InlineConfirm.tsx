/** A button that turns in place into "Confirm" and "Cancel". The focus starts on "Cancel"; Escape cancels. */
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from "react";
import { Button, type ButtonProps } from "./Button.tsx";
import { announce } from "./helpers/speakNews.ts";

/** A row that is still listed after this time hasn't gone because of it. */
const GONE_MS = 3000;

export interface InlineConfirmProps extends Omit<ButtonProps, "onClick" | "busy" | "ref"> {
  /** The pair stays, disabled, until a returned promise settles. Failures are the caller's to show. */
  onConfirm(): unknown;
  /** Stands before the pair. */
  question?: ReactNode;
  /** Read out by screen readers when the pair appears. */
  warning?: string;
  confirmLabel?: string;
  busyLabel?: string;
  /** With `onOpenChange`, for a list in which only one row may ask at a time. */
  open?: boolean;
  onOpenChange?(open: boolean): void;
}

export function InlineConfirm({
  onConfirm,
  question,
  warning,
  confirmLabel = "Confirm",
  busyLabel = confirmLabel,
  open: givenOpen,
  onOpenChange,
  small = true,
  children = "Delete",
  ...trigger
}: InlineConfirmProps) {
  const [ownOpen, setOwnOpen] = useState(false);
  const [busy, setBusy] = useState(false);
  const open = givenOpen ?? ownOpen;
  const focusTarget = useRef<HTMLButtonElement>(null);
  const wasOpen = useRef(open);

  useEffect(() => {
    // The pressed button has just left the page. Focus that has gone elsewhere meanwhile stays there.
    if (open !== wasOpen.current && (open || document.activeElement === document.body))
      focusTarget.current?.focus();
    wasOpen.current = open;
  }, [open]);

  // Where the button goes with what it deletes, nothing on the page says that it is done.
  const label = trigger["aria-label"] ?? (typeof children === "string" ? children : confirmLabel);
  const news = [label, trigger["aria-description"]].filter(Boolean).join(" ");
  const deletion = useRef({ news, isGone: false, doneAt: Number.NEGATIVE_INFINITY });
  deletion.current.news = news;
  useEffect(() => {
    const last = deletion.current;
    last.isGone = false;
    return () => {
      last.isGone = true;
      if (performance.now() - last.doneAt < GONE_MS) announce(`Done: ${last.news}`);
    };
  }, []);

  const setOpen = (next: boolean) => {
    setOwnOpen(next);
    onOpenChange?.(next);
  };
  const confirm = async () => {
    setBusy(true);
    try {
      await onConfirm();
      deletion.current.doneAt = performance.now();
      if (deletion.current.isGone) announce(`Done: ${news}`);
    } finally {
      setBusy(false);
      setOpen(false);
    }
  };
  const cancelOnEscape = (event: KeyboardEvent) => {
    if (event.key !== "Escape") return;
    event.stopPropagation();
    if (!busy) setOpen(false);
  };

  if (!open)
    return (
      <Button variant="quiet" small={small} {...trigger} ref={focusTarget} onClick={() => setOpen(true)}>
        {children}
      </Button>
    );
  return (
    <span className="inline-confirm">
      {question && <span role="alert">{question}</span>}
      {warning && (
        <span className="unseen" role="alert">
          {warning}
        </span>
      )}
      {/* The second click of a double click on the trigger lands here, and must not confirm. */}
      <Button
        variant="danger-now"
        small={small}
        busy={busy && busyLabel}
        onClick={(event) => event.detail < 2 && confirm()}
        onKeyDown={cancelOnEscape}
      >
        {confirmLabel}
      </Button>
      <Button
        small={small}
        disabled={busy}
        ref={focusTarget}
        onClick={() => setOpen(false)}
        onKeyDown={cancelOnEscape}
      >
        Cancel
      </Button>
    </span>
  );
}
