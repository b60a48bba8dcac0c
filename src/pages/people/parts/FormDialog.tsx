/** A dialog around a small form. It closes after a success, and stays open with the message after a failure. */
import type { ReactNode } from "react";
import { Button, Dialog, type DialogSize, useAction } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { onSubmit } from "../../../lib/onSubmit.ts";

export interface FormDialogProps {
  title: string;
  description?: string;
  size?: DialogSize;
  submitLabel?: string;
  busyLabel?: string;
  fallback?: string;
  isComplete?: boolean;
  submit(): Promise<unknown>;
  onClose(): void;
  children: ReactNode;
}

export function FormDialog(props: FormDialogProps) {
  const {
    size = "sm",
    submitLabel = "Create",
    busyLabel = "Creating...",
    isComplete = true,
    onClose,
  } = props;
  const { busy, error, run } = useAction();
  async function send() {
    if (isComplete && (await run(props.submit, props.fallback))) onClose();
  }
  return (
    <Dialog open size={size} title={props.title} description={props.description} onOpenChange={onClose}>
      <form className="stack" onSubmit={onSubmit(send)}>
        {/* It closes with the end of the request, and would take along what was typed meanwhile. */}
        <div className="stack" inert={busy}>
          {props.children}
        </div>
        <ActionError text={error} />
        <div className="dialog__foot">
          <Button onClick={onClose}>Cancel</Button>
          <Button type="submit" variant="primary" disabled={!isComplete} busy={busy && busyLabel}>
            {submitLabel}
          </Button>
        </div>
      </form>
    </Dialog>
  );
}
