/** Projects that give a conversation its instructions and memory. */
import { PaneEmptyState } from "../../../../ui/index.ts";

export default function ProjectsWorkspace() {
  return (
    <section className="projects-workspace" aria-label="Projects">
      <PaneEmptyState text="Your projects will stand here." />
    </section>
  );
}
