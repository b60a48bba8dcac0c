/** What other assistants remembered about the user. None offers it by API, so only exports bring some. */
import { Brain } from "lucide-react";
import type { VendorMemoryEntry } from "#common/memory.ts";
import { vendorLabel } from "#common/vendors.ts";
import { DataTable, InlineConfirm, Skeleton, useAction, useLoad } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { EmptyPanel } from "../../../components/EmptyPanel.tsx";
import { PageIntro } from "../../../components/PageIntro.tsx";
import { QueryError } from "../../../components/QueryError.tsx";
import {
  deleteVendorEntry,
  entryDate,
  entryPreview,
  listVendorEntries,
  NO_VENDOR_MEMORY,
} from "../../../lib/memory/vendorMemory.ts";

/**
 * Every row has its own action state, so a failed deletion shows its error beside the entry it
 * concerns. onRemoved is chained to the deletion and runs only once that has succeeded; after a
 * failure the row stays and can be tried again.
 */
function RemoveEntry({ entry, onRemoved }: { entry: VendorMemoryEntry; onRemoved(): void }) {
  const { error, run } = useAction();
  return (
    <>
      <InlineConfirm
        question="From Corvane; the vendor keeps it."
        confirmLabel="Remove"
        busyLabel="…"
        onConfirm={() => run(() => deleteVendorEntry(entry.id).then(onRemoved))}
      >
        Remove
      </InlineConfirm>
      <ActionError prefix="Delete failed: " text={error} />
    </>
  );
}

/**
 * Loads the entries once and then edits the loaded list in place. The skeleton needs both loading
 * and no data, so rows already listed stay visible during a reload. An empty list still counts as
 * data: the table is drawn then and shows its empty panel.
 */
export function LiveSyncTab() {
  const entries = useLoad(() => listVendorEntries());
  // Takes the row out of the loaded list instead of fetching it again. The filter works on the
  // list that setData hands it, not on the one this render saw, so the other rows are kept as they
  // are by then.
  const drop = (id: string) => entries.setData((listed) => listed.filter((entry) => entry.id !== id));

  return (
    <>
      <PageIntro title="Live sync">{NO_VENDOR_MEMORY}</PageIntro>
      <div className="flow import-group">
        <h2 className="heading">Imported Entries</h2>
        <QueryError error={entries.error} onRetry={entries.reload} />
        {entries.loading && !entries.data && <Skeleton />}
        {entries.data && (
          <DataTable
            label="Imported Entries"
            rows={entries.data}
            rowKey={({ id }) => id}
            empty={
              <EmptyPanel
                icon={Brain}
                title="No imported memory yet"
                text="Entries from a vendor's memory would be listed here."
              />
            }
            columns={[
              { key: "vendor", header: "Vendor", cell: ({ vendor_name }) => vendorLabel(vendor_name) },
              { key: "content", header: "Content", cell: entryPreview },
              { key: "imported", header: "Imported", cell: entryDate },
              {
                key: "actions",
                header: "Actions",
                headerHidden: true,
                numeric: true,
                // The row hands over its own id here, so RemoveEntry needs to know nothing about
                // the list it stands in.
                cell: (entry) => <RemoveEntry entry={entry} onRemoved={() => drop(entry.id)} />,
              },
            ]}
          />
        )}
      </div>
    </>
  );
}
