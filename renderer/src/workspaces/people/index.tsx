/** Teams, spaces and rooms. */
import { PaneEmptyState } from "../../../../ui/index.ts";

export default function PeopleWorkspace() {
  return (
    <section className="people-workspace" aria-label="People">
      <PaneEmptyState text="Your teams will stand here." />
    </section>
  );
}
