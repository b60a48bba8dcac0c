/** Every routine, with its switch and its schedule. */
import { PickRow, Skeleton } from "#ui/index.ts";
import { ListEndNote } from "../../lib/ListEndNote.tsx";
import { runnerText, scheduleText } from "./texts.ts";
import type { Routine } from "./useRoutines.ts";

/**
 * Lists the routines as rows to pick from and tells three cases apart: still loading, could not be
 * read, and read but empty. An undefined list counts as a failure once `loading` is over, while an
 * empty array gives “No routines yet.”
 */
interface RoutineIndexInput {
  /** Undefined until they have been read. */
  routines: readonly Routine[] | undefined;
  /**
   * Can be true while an earlier list is at hand; the placeholder then stands above the rows,
   * which stay.
   */
  loading: boolean;
  /**
   * The id of the current routine; undefined marks no row.
   */
  selected: string | undefined;
  onPick(routine: Routine): void;
}

export function RoutineIndex({ routines, loading, selected, onPick }: RoutineIndexInput) {
  return (
    <section className="routines-index browser__list" aria-label="Routines">
      <header className="browser__list-head">
        <span>Routines</span>
        {routines && <span>{routines.length} shown</span>}
      </header>
      {loading && (
        <div className="browser__empty">
          <Skeleton label="Loading routines…" />
        </div>
      )}
      {!loading && !routines && <p className="browser__empty">Your routines could not be loaded.</p>}
      {routines?.length === 0 && <p className="browser__empty">No routines yet.</p>}
      {routines?.map((routine) => (
        <PickRow
          key={routine.id}
          title={routine.name}
          end={routine.enabled ? "On" : "Off"}
          note={`${scheduleText(routine.schedule)} · ${routine.timezone} · ${runnerText(routine)}`}
          current={routine.id === selected}
          onPick={() => onPick(routine)}
        />
      ))}
      <ListEndNote count={routines?.length ?? 0} noun="routines" className="browser__empty" />
    </section>
  );
}
