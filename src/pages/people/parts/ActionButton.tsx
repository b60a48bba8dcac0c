/** A row's button with a busy state of its own. Its failure goes to `onError`, or else to the app's notices. */
import { Button, type ButtonProps, errorText, useAction } from "#ui/index.ts";
import { notifyToast } from "../../../lib/toastBus.ts";

export interface ActionButtonProps extends Omit<ButtonProps, "onClick" | "onError" | "busy"> {
  action(): Promise<unknown>;
  /** Asked first; the action runs only after a yes. */
  confirm?(): Promise<boolean>;
  /** Gets "" when the action starts. */
  onError?(text: string): void;
  fallback?: string;
  busyLabel?: string;
}

export function ActionButton({
  action,
  confirm,
  onError,
  fallback,
  busyLabel = "…",
  ...button
}: ActionButtonProps) {
  const { busy, run } = useAction((failure) => {
    (onError ?? notifyToast)(errorText(failure, fallback));
    return "";
  });
  async function start() {
    if (confirm && !(await confirm())) return;
    onError?.("");
    await run(action);
  }
  return <Button small {...button} busy={busy && busyLabel} onClick={start} />;
}
