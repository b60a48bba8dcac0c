/** Shows a report's figures, or that they are loading, or that they failed: a failure never looks like no data. */
import type { ReactNode } from "react";
import { AlertLine, type Loaded, LoadingState } from "#ui/index.ts";

export interface ReportStateProps<Data> {
  of: Pick<Loaded<Data>, "data" | "error" | "reload">;
  loading?: ReactNode;
  /** By default the error's own message. */
  failure?: string;
  children(data: Data): ReactNode;
}

/** After a failed reload, the last figures stay below the failure. */
export function ReportState<Data>({ of, loading = "Loading...", failure, children }: ReportStateProps<Data>) {
  const { data, error, reload } = of;
  if (data === undefined && !error)
    return typeof loading === "string" ? <LoadingState label={loading} /> : loading;
  return (
    <>
      {error && (
        <AlertLine onRetry={() => void reload()}>
          {failure ?? (error.message || "Failed to load data")}
        </AlertLine>
      )}
      {data !== undefined && children(data)}
    </>
  );
}
