/** Every routine, with its switch and its schedule. */
import { PickRow } from "#ui/index.ts";
import { ListEndNote } from "../../lib/ListEndNote.tsx";
import { runnerText, scheduleText } from "./texts.ts";
import type { Routine } from "./useRoutines.ts";

interface RoutineIndexInput {
  routines: readonly Routine[];
  loading: boolean;
  selected: string | undefined;
  onPick(routine: Routine): void;
}

export function RoutineIndex({ routines, loading, selected, onPick }: RoutineIndexInput) {
  return (
    <section className="routines-index browser__list" aria-label="Routines">
      <header className="browser__list-head">
        <span>Routines</span>
        <span>{routines.length} shown</span>
      </header>
      {!loading && routines.length === 0 && (
        <p className="browser__empty routines-index__empty">
          <span>
            No routines yet. Create one with <code>dw routine new</code>, then import it with{" "}
            <code>dw routine import</code>.
          </span>
        </p>
      )}
      {routines.map((routine) => (
        <PickRow
          key={routine.id}
          title={routine.name}
          end={routine.enabled ? "On" : "Off"}
          note={`${scheduleText(routine.schedule)} · ${routine.timezone} · ${runnerText(routine)}`}
          current={routine.id === selected}
          onPick={() => onPick(routine)}
        />
      ))}
      <ListEndNote count={routines.length} noun="routines" className="browser__empty" />
    </section>
  );
}
