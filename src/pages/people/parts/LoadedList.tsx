/** A loaded list in its states: failed, loading, empty, or as ruled rows. A failed load never looks empty. */
import type { ReactNode } from "react";
import { LoadingState, useEmptyNews } from "#ui/index.ts";
import { QueryError } from "../../../components/QueryError.tsx";
import "../../../components/PageIntro.css";
import "./parts.css";

export interface LoadedListProps<Item> {
  list: { data: readonly Item[] | undefined; error: unknown; loading: boolean; reload(): unknown };
  /** Completes "Could not load …". */
  what: string;
  empty: ReactNode;
  loadingLabel?: string;
  /** Draws one `li`. */
  children(item: Item): ReactNode;
}

const EmptyLine = ({ text }: { text: string }) => (
  <p className="note people-empty" role={useEmptyNews()}>
    {text}
  </p>
);

export function LoadedList<Item>({
  list,
  what,
  empty,
  loadingLabel = "Loading...",
  children,
}: LoadedListProps<Item>) {
  const { data, error, reload } = list;
  if (error && !data?.length) return <QueryError error={error} what={what} onRetry={reload} />;
  if (!data) return <LoadingState label={loadingLabel} inline />;
  if (data.length === 0) return typeof empty === "string" ? <EmptyLine text={empty} /> : empty;
  return (
    <>
      {error ? <QueryError error={error} what={what} onRetry={reload} /> : null}
      <ul className="ruled-list">{data.map(children)}</ul>
    </>
  );
}
