/** What opens under a routine: its last runs, or the output of the run that was just started. */
import { ThumbsDown, ThumbsUp, X } from "lucide-react";
import { type ReactNode, useState } from "react";
import type { FeedbackSignal, RoutineRunNowResult } from "#common/api/work/routines.ts";
import { Badge, Card, CardHeader, IconButton, LoadingState } from "#ui/index.ts";
import { QueryError } from "../../../components/QueryError.tsx";
import { useCachedQuery } from "../../../lib/requestCache.ts";
import { routineRequests } from "../api.ts";
import { formatDateTime, formatDollars } from "../parts.tsx";

export const toneOfRun = (status: string) => (status === "success" ? "good" : "danger");

const Cost = ({ cents }: { cents: number | null | undefined }) =>
  typeof cents === "number" && <span className="cost">{formatDollars(cents / 100)}</span>;

function Panel({
  title,
  actions,
  onClose,
  children,
}: {
  title: string;
  actions?: ReactNode;
  onClose(): void;
  children: ReactNode;
}) {
  return (
    <Card className="work-row-panel flow">
      <CardHeader
        level={2}
        title={title}
        actions={
          <div className="row">
            {actions}
            <IconButton label="Close" icon={X} onClick={onClose} />
          </div>
        }
      />
      {children}
    </Card>
  );
}

export function RoutineHistoryPanel({ routineId, onClose }: { routineId: string; onClose(): void }) {
  const {
    data: runs = [],
    loading,
    error,
    refetch,
  } = useCachedQuery(`routines:${routineId}:history`, () => routineRequests.listRuns(routineId));
  return (
    <Panel title="Run History" onClose={onClose}>
      <QueryError error={error as Error | null} onRetry={refetch} what="the run history" />
      {loading && <LoadingState inline />}
      {!loading && !error && runs.length === 0 && <p className="note">No runs yet.</p>}
      {runs.map((run) => (
        <div key={run.id}>
          <p className="row note">
            <Badge tone={toneOfRun(run.status)}>{run.status}</Badge>
            <time>{formatDateTime(run.started_at)}</time>
            <Cost cents={run.cost_cents} />
          </p>
          {run.output_preview && <p className="work-clamp work-clamp--one">{run.output_preview}</p>}
          {run.error_message && <p className="field__error">{run.error_message}</p>}
        </div>
      ))}
    </Panel>
  );
}

const RATINGS = [
  ["thumbs_up", "Good output", ThumbsUp],
  ["thumbs_down", "Poor output", ThumbsDown],
] as const;

export function RoutineOutputPanel({ result, onClose }: { result: RoutineRunNowResult; onClose(): void }) {
  const [rating, setRating] = useState<FeedbackSignal>();
  function rate(signal: FeedbackSignal) {
    setRating(signal);
    routineRequests.rate(result.run_id, signal).catch(() => setRating(undefined));
  }
  const actions = (
    <>
      <Cost cents={result.cost_cents} />
      {RATINGS.map(([signal, label, icon]) => (
        <IconButton
          key={signal}
          label={label}
          title={label}
          icon={icon}
          variant={rating === signal ? "plain" : "quiet"}
          aria-pressed={rating === signal}
          onClick={() => rate(signal)}
        />
      ))}
    </>
  );
  return (
    <Panel title="Output" actions={actions} onClose={onClose}>
      <p className="work-text">{result.output}</p>
    </Panel>
  );
}
