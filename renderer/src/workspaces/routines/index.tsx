/** AI work that runs on a schedule: when each routine runs, what it did, and a run to try it. */
import { useContext } from "react";
import { AlertLine, Button, StatusLine } from "#ui/index.ts";
import { AccountChanges } from "../../app/shellState.ts";
import { BrelActions } from "./BrelActions.tsx";
import { ImportRoutine } from "./ImportRoutine.tsx";
import { RoutineIndex } from "./RoutineIndex.tsx";
import { RoutineReader } from "./RoutineReader.tsx";
import { useRoutines } from "./useRoutines.ts";
import "./routines.css";

/** How a list that is still empty gets its first routine. */
const FirstRoutine = () => (
  <>
    <h2 className="named">A routine asks a question for you on a schedule.</h2>
    <p>With a Corvane account, install one in the Library, under Marketplace.</p>
    <p>
      Or write one as a YAML file and choose Import YAML. In a terminal, <code>dw routine new</code> makes a
      file to start from.
    </p>
  </>
);

/** It begins anew with another user, who is not to read what the last one's run or action has brought. */
export default function RoutinesWorkspace() {
  // A new key makes React discard the old `Routines` and mount another, so the state held below it
  // starts from nothing. Whatever should be forgotten with a change of user has to live inside
  // `Routines`.
  return <Routines key={useContext(AccountChanges)} />;
}

function Routines() {
  // Called once, and its result is handed down, so the list, the reader and the actions agree on
  // the selection and on what is running. Called in `RoutinesWorkspace` instead, its state would
  // survive the new key.
  const routines = useRoutines();
  // `load` serves both “Refresh” and the retry beside an error.
  const { selected, waiting, error, load } = routines;

  // Without a selection there are two texts: the first steps when the list was read and is empty,
  // otherwise the request to select one. A list that is undefined falls under the second, since
  // nothing is known about it yet. The actions stand outside that choice and need no selected
  // routine.
  return (
    <section className="routines-workspace" aria-label="Routines workspace">
      <header className="workspace-head routines-hero">
        <div className="workspace-head__words">
          <h2>Routines that run on your terms.</h2>
          <p className="note">See when each routine runs, pause it, try it now, and check recent results.</p>
        </div>
        <ImportRoutine busy={routines.running.includes("import")} onImport={routines.importFile} />
        <Button variant="quiet" small onClick={() => void load()}>
          Refresh
        </Button>
      </header>
      <div className="routines-browser browser">
        <RoutineIndex
          routines={routines.list}
          loading={routines.loading}
          selected={selected?.id}
          onPick={routines.select}
        />
        <div className="browser__page routine-page">
          {error && <AlertLine onRetry={() => void load()}>{error}</AlertLine>}
          {waiting && (
            <StatusLine>
              “{waiting.name}” is imported, but switched off. Select it and choose “Enable schedule” to let it
              run.
            </StatusLine>
          )}
          {selected ? (
            <RoutineReader routines={routines} routine={selected} />
          ) : (
            <div className="routine-page__empty">
              <p className="note">CV / ROUTINES</p>
              {routines.list?.length === 0 ? (
                <FirstRoutine />
              ) : (
                <h2 className="named">Select a routine to inspect its schedule and run history.</h2>
              )}
            </div>
          )}
          <BrelActions
            actions={routines.actions}
            result={routines.actionResult}
            running={routines.running}
            onRun={routines.runAction}
          />
        </div>
      </div>
    </section>
  );
}
