/** The alert for a list or record that failed to load: `<QueryError error={list.error} onRetry={list.reload} />`. */
import { AlertLine } from "#ui/index.ts";

export interface QueryErrorProps {
  error: { message?: string } | null | undefined;
  onRetry?: (() => unknown) | undefined;
  /** Completes "Could not load …" when the error has no message. */
  what?: string;
}

export function QueryError({ error, onRetry, what = "this list" }: QueryErrorProps) {
  if (!error) return null;
  return (
    <AlertLine onRetry={onRetry && (() => void onRetry())}>
      {error.message || `Could not load ${what}.`}
    </AlertLine>
  );
}
