/** The last question before something is lost. It starts on "Cancel", and everything but the button cancels. */
import { type ReactNode, useCallback, useId, useRef, useState } from "react";
import { Button } from "./Button.tsx";
import { useFocusTrap } from "./hooks/useFocusTrap.ts";

export interface ConfirmOptions {
  title: ReactNode;
  message?: ReactNode;
  confirmLabel?: string;
  cancelLabel?: string;
}

export function ConfirmDialog({
  title,
  message,
  confirmLabel = "Delete",
  cancelLabel = "Cancel",
  onConfirm,
  onCancel,
}: ConfirmOptions & { onConfirm(): void; onCancel(): void }) {
  const id = useId();
  const panel = useRef<HTMLDivElement>(null);
  useFocusTrap(panel, true);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: catches Escape from anywhere inside
    <div
      onKeyDown={(event) => {
        if (event.key !== "Escape") return;
        // A dialog behind this one must stay open.
        event.preventDefault();
        event.stopPropagation();
        onCancel();
      }}
    >
      {/* The second click of a double click on what asks lands here, and must not take the question away unread. */}
      <button
        className="scrim"
        type="button"
        aria-label="Close"
        tabIndex={-1}
        onClick={({ detail }) => detail < 2 && onCancel()}
      />
      <div
        ref={panel}
        className="dialog dialog--sm"
        // A click on the text then keeps the focus inside.
        tabIndex={-1}
        role="alertdialog"
        aria-modal="true"
        aria-labelledby={`${id}-title`}
        aria-describedby={message ? `${id}-message` : undefined}
      >
        <h2 className="heading" id={`${id}-title`}>
          {title}
        </h2>
        {message && <p id={`${id}-message`}>{message}</p>}
        <div className="dialog__foot">
          <Button onClick={onCancel}>{cancelLabel}</Button>
          {/* Nor must it confirm. */}
          <Button variant="danger-now" onClick={({ detail }) => detail < 2 && onConfirm()}>
            {confirmLabel}
          </Button>
        </div>
      </div>
    </div>
  );
}

/**
 * `const [confirm, question] = useConfirmDialog()`: render `question`, then `await confirm({ title })`. To ask from a
 * Dialog, render it inside that Dialog, which hides all else from screen readers.
 */
export function useConfirmDialog(): readonly [(options: ConfirmOptions) => Promise<boolean>, ReactNode] {
  const [pending, setPending] = useState<{ options: ConfirmOptions; answer(yes: boolean): void } | null>(
    null,
  );
  const confirm = useCallback(
    (options: ConfirmOptions) =>
      new Promise<boolean>((answer) =>
        setPending((earlier) => {
          earlier?.answer(false);
          return { options, answer };
        }),
      ),
    [],
  );
  const settle = (yes: boolean) => {
    pending?.answer(yes);
    setPending(null);
  };
  return [
    confirm,
    pending && (
      <ConfirmDialog {...pending.options} onConfirm={() => settle(true)} onCancel={() => settle(false)} />
    ),
  ];
}
