/** What opens under a routine: its last runs, or the output of the run that was just started. */
import { ThumbsDown, ThumbsUp, X } from "lucide-react";
import { type ReactNode, useEffect, useRef, useState } from "react";
import type { FeedbackSignal, Routine, RoutineRunNowResult } from "#common/api/work/routines.ts";
import {
  Badge,
  Button,
  Card,
  CardHeader,
  CopyButton,
  IconButton,
  LoadingState,
  LoadMore,
  Notice,
  useAction,
  useLoad,
} from "#ui/index.ts";
import { Prose } from "#ui/markdown.tsx";
import { ActionError } from "../../../components/ActionError.tsx";
import { QueryError } from "../../../components/QueryError.tsx";
import { useCachedQuery } from "../../../lib/requestCache.ts";
import { routineRequests } from "../api.ts";
import { CodeBlock, formatDateTime, formatDollars, WholeText } from "../parts.tsx";

/**
 * Anything but exactly "success" counts as bad, so a new status of the service shows as "danger"
 * until it gets a case here.
 */
export const toneOfRun = (status: string) => (status === "success" ? "good" : "danger");

/**
 * Tests for a number, not for truth, so a run that cost 0 still shows its cost, while null and
 * undefined draw nothing. Cents become dollars here: 125 is passed on as 1.25 and drawn with the
 * four decimals that `formatDollars` uses by default.
 */
const Cost = ({ cents }: { cents: number | null | undefined }) =>
  typeof cents === "number" && <span className="cost">{formatDollars(cents / 100)}</span>;

/**
 * The common frame of the panels below. The close button comes last in the heading, after whatever
 * actions a panel adds.
 */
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

/** What the list begins with, and all that the service keeps: some routines run many times in a night. */
const [FIRST_RUNS, KEPT_RUNS] = [10, 100];

/**
 * Shows the latest runs, and offers "Show earlier" only while exactly 10 are listed and the long
 * list was not yet fetched. With 7 runs there can be no more, so no button appears. With exactly
 * 10 in all it does appear, and one press settles that there are none.
 */
export function RoutineHistoryPanel({
  routineId,
  onOpen,
  onClose,
}: {
  routineId: string;
  onOpen(runId: string): void;
  onClose(): void;
}) {
  const [isWhole, setWhole] = useState(false);
  // The cache key names the routine but not the limit, so the short and the long list share one
  // entry. That is why the request looks at `isWhole`: a retry after "Show earlier" has to ask for
  // 100 runs, or the list would shrink to 10.
  const {
    data: runs = [],
    loading,
    error,
    refetch,
    setData,
  } = useCachedQuery(`routines:${routineId}:history`, () =>
    routineRequests.listRuns(routineId, isWhole ? KEPT_RUNS : FIRST_RUNS),
  );
  const earlier = useAction();
  // The 100 runs replace the 10 shown; they are not appended, so no run is listed twice.
  // `setWhole` stands after the request on purpose: if that fails, `isWhole` stays false, the
  // button remains for another try, and `earlier.error` tells why.
  const showEarlier = async () => {
    setData(await routineRequests.listRuns(routineId, KEPT_RUNS));
    setWhole(true);
  };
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
            <Button small variant="quiet" onClick={() => onOpen(run.id)}>
              Open
            </Button>
          </p>
          {run.output_preview && <p className="work-clamp work-clamp--one">{run.output_preview}</p>}
          {run.error_message && <p className="field__error">{run.error_message}</p>}
        </div>
      ))}
      <ActionError text={earlier.error} />
      <LoadMore
        hasMore={!isWhole && runs.length === FIRST_RUNS}
        loading={earlier.busy}
        label="Show earlier"
        onLoadMore={() => void earlier.run(showEarlier)}
      />
    </Panel>
  );
}

/** Whoever wants it at another time, or with other words, imports this text again with the change. */
export function RoutineYamlPanel({ routine, onClose }: { routine: Routine; onClose(): void }) {
  const { data: yaml, error, reload } = useLoad(() => routineRequests.readYaml(routine.id));
  // The copy button waits for the text, so that nobody can copy before there is something to copy.
  return (
    <Panel title="YAML" actions={yaml && <CopyButton text={yaml} />} onClose={onClose}>
      <p className="note">
        To change this routine, copy its text, and import it again with your changes
        {routine.runner &&
          ", in Corvane Desktop on the computer that runs it. Imported here, it runs at the service"}
        .
      </p>
      <QueryError error={error} onRetry={reload} what="this routine" />
      {!yaml && !error && <LoadingState inline />}
      {yaml && <CodeBlock>{yaml}</CodeBlock>}
    </Panel>
  );
}

/**
 * Each entry holds the signal sent to the service, the button's label and its icon. `as const`
 * keeps the signals as literal types, which `rate` needs to accept them as a `FeedbackSignal`.
 */
const RATINGS = [
  ["thumbs_up", "Good output", ThumbsUp],
  ["thumbs_down", "Poor output", ThumbsDown],
] as const;

/** Above a result that others get only by the user's word. */
function HeldResult({ runId, host, onSent }: { runId: string; host: string; onSent(): unknown }) {
  // `onSent` is chained to the request, so it runs only after a successful sending, and the button
  // stays busy until a promise that `onSent` returns has settled too. In `RoutineRunPanel` it is
  // the reload, after which the run itself decides whether this notice is still drawn.
  const { busy, error, run } = useAction();
  return (
    <Notice
      action={
        <Button
          small
          busy={busy && "Sending…"}
          onClick={() => run(() => routineRequests.sendRun(runId).then(onSent))}
        >
          Send it
        </Button>
      }
    >
      <strong>{host}</strong> gets this result only once you have read it and send it.
      <ActionError text={error} />
    </Notice>
  );
}

/** A run from the history or a notice, with its whole text. */
export function RoutineRunPanel({ runId, onClose }: { runId: string; onClose(): void }) {
  // `RoutineRow` gives this panel no key, so it stays mounted when another run is opened and only
  // `runId` changes. The load therefore has to be tied to the id.
  const { data: run, error, reload } = useLoad(() => routineRequests.findRun(runId), { key: runId });
  const box = useRef<HTMLDivElement>(null);
  // Waits for the run, since before that there is no box to scroll to. "nearest" scrolls no
  // further than needed, and not at all if the box is in view. Only the branch for a successful
  // run sets `box`, so for others this does nothing.
  useEffect(() => {
    if (run) box.current?.scrollIntoView({ block: "nearest" });
  }, [run]);
  // A successful run is drawn by the same panel as a fresh output, with its fields put into the
  // shape of `RoutineRunNowResult`. The key by `runId` gives each run a new panel, or the rating
  // pressed for one run would still show on the next.
  if (run?.status === "success")
    return (
      <div ref={box} className="work-row-panel flow">
        {run.waits_to_be_sent_to && (
          <HeldResult runId={runId} host={run.waits_to_be_sent_to} onSent={reload} />
        )}
        <RoutineOutputPanel
          key={runId}
          title={`Output of ${formatDateTime(run.started_at)}`}
          result={{ run_id: runId, output: run.text, cost_cents: run.cost_cents }}
          isWhole={Boolean(run.waits_to_be_sent_to)}
          onClose={onClose}
        />
      </div>
    );
  // Serves the three other cases: still loading, failed to load, and a run that did not succeed,
  // whose text is then drawn as an error.
  return (
    <Panel title={run ? `Run of ${formatDateTime(run.started_at)}` : "Run"} onClose={onClose}>
      <QueryError error={error} onRetry={reload} what="this run" />
      {!run && !error && <LoadingState inline />}
      {run && <p className="field__error">{run.text}</p>}
    </Panel>
  );
}

/**
 * Draws the result of "Run" as well as a stored run. With `isWhole` the text is shown by
 * `WholeText` instead of as Markdown, so that the user sees everything that would be passed on.
 */
export function RoutineOutputPanel({
  title = "Output",
  result,
  isWhole = false,
  onClose,
}: {
  title?: string;
  result: RoutineRunNowResult;
  /** Others get it once the user has read it. */
  isWhole?: boolean;
  onClose(): void;
}) {
  // Begins unset each time the panel is mounted: `result` carries no earlier rating.
  const [rating, setRating] = useState<FeedbackSignal>();
  // The button looks pressed at once, before the service has answered. If the request fails, the
  // mark is taken back, with no error text.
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
    <Panel title={title} actions={actions} onClose={onClose}>
      {isWhole ? <WholeText text={result.output} /> : <Prose text={result.output} />}
    </Panel>
  );
}
