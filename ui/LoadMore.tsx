/** The button under a paged list. It is gone when the last page has come. */
import { Button } from "./Button.tsx";
import { useKeptFocus } from "./hooks/useKeptFocus.ts";

export interface LoadMoreProps {
  hasMore: boolean;
  loading: boolean;
  onLoadMore(): void;
  label?: string;
  busyLabel?: string;
}

export function LoadMore({
  hasMore,
  loading,
  onLoadMore,
  label = "Load more",
  busyLabel = "Loading…",
}: LoadMoreProps) {
  useKeptFocus(loading);
  if (!hasMore) return null;
  return (
    <div className="load-more">
      <Button busy={loading && busyLabel} onClick={() => onLoadMore()}>
        {label}
      </Button>
    </div>
  );
}
