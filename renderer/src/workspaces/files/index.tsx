/** Local files that Corvane may use. */
import { PaneEmptyState } from "../../../../ui/index.ts";

export default function FilesWorkspace() {
  return (
    <section className="files-workspace" aria-label="Files">
      <PaneEmptyState text="Files that Corvane may use will stand here." />
    </section>
  );
}
