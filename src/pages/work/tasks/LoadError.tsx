/** A failed load, in the words of the work pages. */
import { AlertLine, type Loaded } from "#ui/index.ts";
import { workErrorMessage } from "./workItems.ts";

export function LoadError({ of: { error, reload } }: { of: Pick<Loaded<unknown>, "error" | "reload"> }) {
  return error && <AlertLine onRetry={reload}>{workErrorMessage(error)}</AlertLine>;
}
