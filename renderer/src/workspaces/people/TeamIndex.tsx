/** Every team of the account. */
import { Mark, PickRow } from "#ui/index.ts";
import type { Team } from "./usePeople.ts";

interface TeamIndexInput {
  teams: readonly Team[] | undefined;
  loading: boolean;
  selected: string | undefined;
  onPick(id: string): void;
}

/**
 * An undefined `teams` and an empty one mean different things: undefined with `loading` off reads
 * as a failed load, an empty array as an account without teams. While the first load runs neither
 * message shows, and teams already held stay listed during a later one.
 */
export function TeamIndex({ teams, loading, selected, onPick }: TeamIndexInput) {
  return (
    <section className="people-index" aria-label="Your teams">
      <h2 className="heading">Your teams</h2>
      {!loading && !teams && <p>Your teams could not be loaded.</p>}
      {teams?.length === 0 && <p>No teams available. Create one or sign in with a team account.</p>}
      {teams?.map(({ id, name, role, teamType }) => (
        <PickRow
          key={id}
          start={<Mark of={name} />}
          title={name}
          note={`${role} · ${teamType}`}
          current={id === selected}
          onPick={() => onPick(id)}
        />
      ))}
    </section>
  );
}
