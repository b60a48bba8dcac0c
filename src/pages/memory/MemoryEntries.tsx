/** The entries that came from other assistants' memory, as they were delivered. */
import { Brain } from "lucide-react";
import { Link } from "react-router";
import type { VendorMemoryEntry } from "#common/memory.ts";
import { Skeleton, TableFrame, useLoad } from "#ui/index.ts";
import { EmptyPanel } from "../../components/EmptyPanel.tsx";
import { PageIntro } from "../../components/PageIntro.tsx";
import { QueryError } from "../../components/QueryError.tsx";
import { listVendorEntries, NO_VENDOR_MEMORY } from "../../lib/memory/vendorMemory.ts";
import { projectsStore } from "../../lib/stores/projects.ts";
import { VendorMemoryEntryRow } from "./imports/VendorMemoryEntryRow.tsx";
import { MemoryTrail } from "./parts.tsx";

/**
 * Loads the imported entries of the active project and lists them in a table, one row for each.
 * The loaded list is the one copy that the page reads: the count in the heading, the empty panel
 * and the rows all come from it. A row hands its outcome to replaceEntry, which edits that list
 * directly, so the page follows without a second request.
 */
export default function MemoryEntries() {
  const projectId = projectsStore((state) => state.activeProject?.id);
  // The project id is both the argument and the key, so a switch of project asks for the other
  // list. Without an active project it is undefined, and the note about the current project is
  // left out.
  const {
    data: entries,
    error,
    reload,
    setData,
  } = useLoad(() => listVendorEntries(projectId), { key: projectId });
  // flatMap lets one pass replace or remove: an entry goes in as it is, an empty array vanishes.
  // With a, b, c listed, a call for b with `next` gives a, next, c, and a call without it gives a,
  // c. The order stays as it was.
  const replaceEntry = (id: string, next?: VendorMemoryEntry) =>
    setData((listed) => listed.flatMap((entry) => (entry.id === id ? (next ?? []) : entry)));

  // An empty list is truthy, so the heading then says "0 imported entries". Boolean() around the
  // length matters, since React would print a bare 0 on the page.
  return (
    <div className="page flow">
      <PageIntro title="Raw vendor imports" trail={<MemoryTrail here="Raw imports" />}>
        Compatibility source records
        {entries && ` · ${entries.length} imported ${entries.length === 1 ? "entry" : "entries"}`}
      </PageIntro>
      {projectId && <p className="note">Showing entries for current project</p>}
      <QueryError error={error} onRetry={reload} />
      {!entries && !error && <Skeleton />}
      {entries?.length === 0 && (
        <EmptyPanel icon={Brain} title="No memory yet" text={NO_VENDOR_MEMORY}>
          <Link to="/app/import">Import your chat history →</Link>
        </EmptyPanel>
      )}
      {Boolean(entries?.length) && (
        <TableFrame>
          <table className="table" aria-label="Raw vendor imports">
            <thead>
              <tr>
                <th scope="col">Vendor</th>
                <th scope="col">Content</th>
                <th scope="col">Imported</th>
                <th scope="col">
                  <span className="unseen">Actions</span>
                </th>
              </tr>
            </thead>
            <tbody>
              {entries?.map((entry) => (
                <VendorMemoryEntryRow
                  key={entry.id}
                  entry={entry}
                  onChange={(next) => replaceEntry(entry.id, next)}
                />
              ))}
            </tbody>
          </table>
        </TableFrame>
      )}
    </div>
  );
}
