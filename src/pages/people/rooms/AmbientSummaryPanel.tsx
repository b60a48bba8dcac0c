/** The room's summary, written anew on request. */
import { Button, CardHeader, LoadingState, useAction, useLoad } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { QueryError } from "../../../components/QueryError.tsx";
import { formatClock, formatDay } from "../parts/texts.ts";
import { loadSummary, refreshSummary } from "./api.ts";

/**
 * Loads a room's summary and shows it with the time of its last update. A refresh asks for a new
 * text and puts it in place of the loaded data, so both ways end in the same state and the same
 * markup. Readers who may not write see the summary but neither button. The day is named only when
 * the update wasn't made on the reader's own today.
 */
const isToday = (at: string) => formatDay(at) === formatDay(new Date().toISOString());

export function AmbientSummaryPanel({ roomId, mayWrite }: { roomId: string; mayWrite: boolean }) {
  const { data, error, loading, reload, setData } = useLoad(() => loadSummary(roomId), { key: roomId });
  const updating = useAction();
  // The reply holds only the text, so the time comes from the browser's clock. Both are set once
  // the request has succeeded: a failure leaves the old summary and its time on the screen.
  const refresh = () =>
    updating.run(async () =>
      setData({ synthesis: await refreshSummary(roomId), updatedAt: new Date().toISOString() }),
    );

  return (
    <aside className="room-panel" aria-label="Ambient Summary">
      <CardHeader
        title="Ambient Summary"
        actions={
          mayWrite && (
            <Button small busy={updating.busy && "Updating..."} onClick={refresh}>
              Refresh
            </Button>
          )
        }
      />
      <div className="flow room-panel__content">
        <QueryError error={error} what="the summary" onRetry={reload} />
        <ActionError text={updating.error} />
        {loading && <LoadingState label="Loading..." inline />}
        {data && !data.synthesis && (
          <>
            <p className="note">No ambient summary yet.</p>
            {mayWrite && (
              <Button small disabled={updating.busy} onClick={refresh}>
                Generate now
              </Button>
            )}
          </>
        )}
        {data?.synthesis && (
          <p className="people-text" role="status">
            {data.synthesis}
          </p>
        )}
        {data?.updatedAt && (
          <p className="note">
            Updated {isToday(data.updatedAt) ? "" : `${formatDay(data.updatedAt)}, `}
            {formatClock(data.updatedAt)}
          </p>
        )}
      </div>
    </aside>
  );
}
