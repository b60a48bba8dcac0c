/** What went wrong on a screen: the user's last action, else the load behind it, which can be tried again. */
import { AlertLine } from "../../../ui/index.ts";
import type { Loaded } from "./useLoad.ts";

interface FailureInput {
  /** The failure of the last action; empty when there was none. */
  action: string;
  load: Pick<Loaded<unknown>, "error" | "reload">;
}

export function FailureLine({ action, load }: FailureInput) {
  if (action) return <AlertLine>{action}</AlertLine>;
  return load.error && <AlertLine onRetry={() => void load.reload()}>{load.error}</AlertLine>;
}
