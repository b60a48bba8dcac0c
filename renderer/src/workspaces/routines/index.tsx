/** AI work that runs on a schedule. */
import { PaneEmptyState } from "../../../../ui/index.ts";

export default function RoutinesWorkspace() {
  return (
    <section className="routines-workspace" aria-label="Routines">
      <PaneEmptyState text="Your routines will stand here." />
    </section>
  );
}
