/** Shows a form only once its record has arrived, so that a failed load can never be saved as the defaults. */
import type { ReactNode } from "react";
import { type Loaded, LoadingState } from "#ui/index.ts";
import { QueryError } from "../../../components/QueryError.tsx";

export function WhenLoaded<T>({
  query,
  what,
  label = "Loading...",
  children,
}: {
  query: Pick<Loaded<T>, "data" | "error" | "reload">;
  /** Completes "Could not load …". */
  what: string;
  label?: string;
  children(data: T): ReactNode;
}) {
  if (query.data !== undefined) return children(query.data);
  if (query.error) return <QueryError error={query.error} what={what} onRetry={query.reload} />;
  return <LoadingState label={label} />;
}
