/** One routine: what it does and when, the last run that was tried, and the runs before it. */

import { Badge, Button } from "#ui/index.ts";
import { AnswerText } from "../../lib/turnTexts.tsx";
import { centsText, runnerNote, runTime, scheduleText } from "./texts.ts";
import type { Preview, Routine, Routines, Run } from "./useRoutines.ts";

/**
 * Shows the routine that was picked, with buttons that pass it to the methods of `routines`,
 * followed by its latest preview and its run history. What is under way is read from
 * `routines.running`, a list of keys, which turns the matching button into a busy one.
 * `LatestPreview` and `History` just display what they are given and share `Output` for the text
 * of a run.
 */
export function RoutineReader({ routines, routine }: { routines: Routines; routine: Routine }) {
  // `preview` carries the id of its routine and is compared with it below. `runs` is shown as it
  // comes, so it has to belong to the routine that is selected.
  const { running, preview, runs } = routines;
  // Either source is enough: the routine's own record, or the key of a run that was started from
  // here, such as "run r1" for the id r1. The key holds the id, so a run of one routine does not
  // make another look busy.
  const isRunning = routine.running || running.includes(`run ${routine.id}`);
  // `busy` gets either false or the text to show meanwhile. Keys such as "stop" or "toggle" hold
  // no id, so they count for whichever routine is open. The offer to move the schedule needs a
  // known `runner` other than this computer; with none given, the button stays away.
  return (
    <>
      <header className="record-head">
        <p className="row note">
          {routine.enabled ? "Enabled routine" : "Paused routine"}
          <Badge>{routine.enabled ? "ON" : "OFF"}</Badge>
        </p>
        <h2 className="title">{routine.name}</h2>
        <p className="note">
          {scheduleText(routine.schedule)} · {routine.timezone} · budget{" "}
          {centsText(routine.budgetCentsPerRun)} per run
        </p>
        <p className="note">{runnerNote(routine)}</p>
        {routine.reads && routine.reads.length > 0 && (
          <p className="note">Reads {routine.reads.join(", ")}.</p>
        )}
        {routine.sendsTo && (
          <p className="note">
            Sends its results to <strong>{routine.sendsTo}</strong>.
          </p>
        )}
      </header>
      <p className="routine-page__description">{routine.description || "No description provided."}</p>
      <div className="row">
        <Button variant="send" busy={isRunning && "Running…"} onClick={() => routines.runNow(routine)}>
          Run preview now
        </Button>
        {isRunning && (
          <Button busy={running.includes("stop") && "Stopping…"} onClick={() => routines.stop(routine)}>
            Stop
          </Button>
        )}
        <Button busy={running.includes("toggle") && "Saving…"} onClick={() => routines.toggle(routine)}>
          {routine.enabled ? "Pause schedule" : "Enable schedule"}
        </Button>
        {routine.runner && routine.runner !== "this-computer" && (
          <Button busy={running.includes("move") && "Moving…"} onClick={() => routines.runHere(routine)}>
            Schedule it on this computer
          </Button>
        )}
        <Button
          variant="quiet"
          busy={running.includes("export") && "Exporting…"}
          onClick={() => routines.export(routine)}
        >
          Export YAML
        </Button>
        <Button
          variant="quiet"
          busy={running.includes("delete") && "Deleting…"}
          onClick={() => routines.remove(routine)}
        >
          Delete
        </Button>
      </div>
      {preview?.id === routine.id && <LatestPreview preview={preview} />}
      <History runs={runs} />
    </>
  );
}

/**
 * Does not deal with empty text itself: `LatestPreview` puts a sentence in its place, and
 * `History` leaves out runs that have no `outputPreview`.
 */
const Output = ({ text }: { text: string }) => (
  <div className="routine-output">
    <AnswerText text={text} />
  </div>
);

function LatestPreview({ preview }: { preview: Preview }) {
  // A preview without a tool chain gets an empty one, so the check of its length needs no case for
  // undefined and the heading appears with at least one step.
  const { status, costCents, output, toolChain = [] } = preview;
  return (
    <section className="routine-preview" aria-label="Latest preview">
      <h3 className="heading">
        Latest preview · {status} · <span className="cost">{centsText(costCents)}</span>
      </h3>
      <Output text={output || "The routine returned no text output."} />
      {toolChain.length > 0 && (
        <>
          <h4 className="note">Multi-vendor tool chain</h4>
          <ol className="steps">
            {toolChain.map((step) => (
              <li key={step.stepId}>
                {step.role} · {step.vendor}/{step.model} · <code>{step.actionName}</code> · {step.status}
              </li>
            ))}
          </ol>
        </>
      )}
    </section>
  );
}

/** Undefined runs have not been read. */
function History({ runs }: { runs: readonly Run[] | undefined }) {
  // Runs that were not read show neither a count nor “No runs recorded yet.”, which is kept for an
  // empty list. The index in the key tells apart two runs with the same start time.
  // `outputPreview` decides whether text is shown, and the full `output` is preferred where the
  // run has one. A failed run can show its text, its steps and its error together.
  return (
    <section className="routine-history" aria-label="Recent runs">
      <header>
        <h3 className="heading">Recent runs</h3>
        {runs && <span className="note">{runs.length} loaded</span>}
      </header>
      {runs?.length === 0 && <p>No runs recorded yet.</p>}
      <ul>
        {runs?.map((run, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a run has no name of its own
          <li key={`${run.startedAt} ${index}`}>
            <p className="note">
              <strong>{run.status}</strong> · {runTime(run.startedAt)} ·{" "}
              <span className="cost">{centsText(run.costCents)}</span>
            </p>
            {run.outputPreview && <Output text={run.output ?? run.outputPreview} />}
            {run.toolChain?.map((step) => (
              <p key={step.stepId} className="note">
                {step.role}: {step.vendor}/{step.model} ({step.actionName})
              </p>
            ))}
            {run.errorMessage && <p className="routine-history__failure">{run.errorMessage}</p>}
          </li>
        ))}
      </ul>
    </section>
  );
}
