/** One routine with its buttons and, when it is the open one, its panel. */
import { Play, X } from "lucide-react";
import { useState } from "react";
import type { Routine, RoutineRunNowResult } from "#common/api/work/routines.ts";
import { describeReads } from "#common/dwp/document.ts";
import { formatPlainUsd } from "#common/figures.ts";
import { Badge, Button, InlineConfirm, SvgIcon, useAction } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { StopButton } from "../agents/StopButton.tsx";
import { routineRequests } from "../api.ts";
import { formatDateTime } from "../parts.tsx";
import {
  RoutineHistoryPanel,
  RoutineOutputPanel,
  RoutineRunPanel,
  RoutineYamlPanel,
  toneOfRun,
} from "./RoutinePanels.tsx";

/** What it learns, and who gets to know the result. */
function Reach({ routine: { reads, asks, sends_to } }: { routine: Routine }) {
  // Nothing is drawn for a routine that neither reads anything nor sends its results, so that no
  // empty line is left in the row.
  const read = describeReads(reads, asks);
  if (read.length === 0 && !sends_to) return null;
  return (
    <p className="row note">
      {read.length > 0 && <span>Reads {read.join(", ")}</span>}
      {sends_to && (
        <span>
          Sends its results to <strong>{sends_to}</strong>
        </span>
      )}
    </p>
  );
}

/**
 * One value at a time, so opening one of these panels closes the other. The text of a single run
 * is not among them: it hangs on `runId`, and can therefore stand open together with the history
 * it was picked from.
 */
export type PanelKind = "history" | "output" | "yaml";

/**
 * What is open and whether deletion is being confirmed belong to the parent, which hears of
 * changes through the callbacks. The row itself keeps only the last output, its busy marks and its
 * errors.
 */
interface RoutineRowProps {
  routine: Routine;
  panel: PanelKind | undefined;
  /** The run whose text is open. */
  runId: string | undefined;
  isConfirming: boolean;
  /**
   * Undefined closes the open panel.
   */
  onPanel(panel: PanelKind | undefined): void;
  onConfirming(isConfirming: boolean): void;
  onRan(status: string): void;
  /** A run was stopped, perhaps one that another page has started. */
  onStopped(): unknown;
  /**
   * Undefined closes the run's text.
   */
  onOpenRun(runId: string | undefined): void;
  onMove(): Promise<unknown>;
  onToggle(): void;
  onDelete(): unknown;
}

export function RoutineRow({
  routine,
  panel,
  runId,
  isConfirming,
  onPanel,
  onConfirming,
  onRan,
  onStopped,
  onOpenRun,
  onMove,
  onToggle,
  onDelete,
}: RoutineRowProps) {
  const { id, name, description, enabled, last_status, next_run_at, runner } = routine;
  // Only a routine with a runner can be overdue: its time has passed and it is still listed as the
  // next one, so the row says "waiting since" instead of "next:". The clock is read while drawing,
  // so the words change with the next render, not at the minute itself.
  const isOverdue = runner && next_run_at && Date.parse(next_run_at) < Date.now();
  // Lives in the row, not in the parent. The output panel needs both `panel === "output"` and a
  // result, so a row that was mounted anew shows no output until the next run.
  const [result, setResult] = useState<RoutineRunNowResult>();
  // Two actions, so that running and moving each have a busy mark and neither blocks the other's
  // button. Their errors share one line with `stopError`, where the first that is set wins:
  // running, then moving, then stopping.
  const [running, moving] = [useAction(), useAction()];
  const [stopError, setStopError] = useState("");
  // True for a run started by this row and for one that the routine's data reports, such as one
  // begun elsewhere. Either way the stop button is offered.
  const isRunning = running.busy || routine.is_running;
  // The old output is dropped first, so it cannot be taken for that of the new run. If `runNow`
  // throws, the steps after it are skipped: the parent hears neither `onRan` nor `onPanel`, and
  // the message appears in the row's error line. The panel is opened last, once there is a result
  // to put into it.
  const runNow = () =>
    running.run(async () => {
      setResult(undefined);
      setResult(await routineRequests.runNow(id));
      onRan("success");
      onPanel("output");
    });

  // The History and YAML buttons work as switches: pressed while their panel is open, they pass
  // undefined and close it. `onPanel` is also how each panel's own close button reports, so the
  // parent has a single way to learn of it.
  return (
    <li>
      <div className="ruled-list__main">
        <p className="row">
          <strong>{name}</strong>
          <Badge>{enabled ? "enabled" : "disabled"}</Badge>
          {last_status && <Badge tone={toneOfRun(last_status)}>last: {last_status}</Badge>}
        </p>
        {description && <p>{description}</p>}
        <p className="row note">
          {routine.schedule_cron ? (
            <>
              <code>{routine.schedule_cron}</code>
              <span>{routine.timezone}</span>
            </>
          ) : (
            <span>no schedule in its YAML, so it runs only when you start it</span>
          )}
          {next_run_at && (
            <span>
              {isOverdue ? "waiting since" : "next:"} {formatDateTime(next_run_at)}
            </span>
          )}
          <span>{runner ? `runs on the computer “${runner.name}”` : "runs at the service"}</span>
          <span>{`a run may cost ${formatPlainUsd(routine.budget_cents_per_run / 100)}`}</span>
        </p>
        <Reach routine={routine} />
      </div>
      <div className="row">
        <Button small title="Runs it once, at the service" busy={isRunning && "Running…"} onClick={runNow}>
          <SvgIcon of={Play} small /> Run
        </Button>
        {isRunning && (
          <StopButton
            agent={name}
            stop={() => routineRequests.stop(id)}
            report={{ setError: setStopError, onStopped }}
          />
        )}
        {runner && (
          <Button
            small
            variant="quiet"
            title="Then it runs also while that computer is off"
            busy={moving.busy && "…"}
            onClick={() => moving.run(onMove)}
          >
            Run at the service
          </Button>
        )}
        <Button small variant="quiet" onClick={onToggle}>
          {enabled ? "Disable" : "Enable"}
        </Button>
        <Button
          small
          variant="quiet"
          aria-expanded={panel === "history"}
          onClick={() => onPanel(panel === "history" ? undefined : "history")}
        >
          History
        </Button>
        <Button
          small
          variant="quiet"
          aria-expanded={panel === "yaml"}
          onClick={() => onPanel(panel === "yaml" ? undefined : "yaml")}
        >
          YAML
        </Button>
        <InlineConfirm
          aria-label={`Delete ${name}`}
          question="From your account and its computers?"
          confirmLabel="Delete"
          open={isConfirming}
          onOpenChange={onConfirming}
          onConfirm={onDelete}
        >
          <SvgIcon of={X} small />
        </InlineConfirm>
      </div>
      <ActionError text={running.error || moving.error || stopError} />
      {runId && <RoutineRunPanel runId={runId} onClose={() => onOpenRun(undefined)} />}
      {panel === "history" && (
        <RoutineHistoryPanel routineId={id} onOpen={onOpenRun} onClose={() => onPanel(undefined)} />
      )}
      {panel === "yaml" && <RoutineYamlPanel routine={routine} onClose={() => onPanel(undefined)} />}
      {panel === "output" && result && (
        <RoutineOutputPanel result={result} onClose={() => onPanel(undefined)} />
      )}
    </li>
  );
}
