/** Prompts, personas and other artifacts. */
import { PaneEmptyState } from "../../../../ui/index.ts";

export default function LibraryWorkspace() {
  return (
    <section className="library-workspace" aria-label="Library">
      <PaneEmptyState text="Your artifacts will stand here." />
    </section>
  );
}
