/** What Corvane remembers: the conversation history of this computer. */
import { PaneEmptyState } from "../../../../ui/index.ts";

export default function MemoryWorkspace() {
  return (
    <section className="memory-workspace" aria-label="Memory">
      <PaneEmptyState text="Your conversations will stand here." />
    </section>
  );
}
