/** What went wrong on a screen: the user's last action, else the load behind it, which can be tried again. */
import { AlertLine, type Loaded } from "#ui/index.ts";

interface FailureInput {
  /** The failure of the last action; empty when there was none. */
  action: string;
  load: Pick<Loaded<unknown>, "reload"> & { error: Error | string | undefined };
}

export function FailureLine({ action, load }: FailureInput) {
  if (action) return <AlertLine>{action}</AlertLine>;
  if (!load.error) return null;
  const text = load.error instanceof Error ? load.error.message : load.error;
  return <AlertLine onRetry={() => void load.reload()}>{text}</AlertLine>;
}
