/** Asks the service to pull in what other assistants remember, and lists the entries that it holds. */
import { Brain } from "lucide-react";
import { useState } from "react";
import type { VendorMemoryEntry } from "#common/memory.ts";
import { Button, DataTable, InlineConfirm, Mark, Skeleton, useAction, useLoad } from "#ui/index.ts";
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
  syncVendor,
} from "../../../lib/memory/vendorMemory.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";

const VENDOR_MEMORY_PROVIDERS = [
  {
    id: "openai",
    name: "OpenAI",
    label: "ChatGPT",
    description: "Import memory entries from your ChatGPT account.",
  },
  {
    id: "anthropic",
    name: "Anthropic",
    label: "Claude Projects",
    description: "Import project descriptions and system prompts from Claude.",
  },
  {
    id: "google",
    name: "Google",
    label: "Gemini",
    description: "Import cached context from your Gemini account.",
  },
] as const;

interface ProviderProps {
  provider: (typeof VENDOR_MEMORY_PROVIDERS)[number];
  count: number;
  onSynced(): Promise<void>;
}

function ProviderRow({ provider, count, onSynced }: ProviderProps) {
  const [key, setKey] = useState("");
  const { busy, error, run } = useAction();

  async function sync() {
    const reply = await syncVendor(provider.id, key.trim());
    if (reply.error) throw new Error(reply.error);
    await onSynced();
  }

  return (
    <li>
      <Mark of={provider.name} />
      <div className="ruled-list__main">
        <p className="row">
          <strong>{provider.name}</strong>
          <span className="note">{provider.label}</span>
          {count > 0 && (
            <span className="note">
              {count} {count === 1 ? "item" : "items"} synced
            </span>
          )}
        </p>
        <p className="note">{provider.description}</p>
      </div>
      <form className="import-key" onSubmit={onSubmit(() => run(sync))}>
        <input
          className="input"
          type="password"
          autoComplete="off"
          aria-label={`${provider.name} API key`}
          placeholder="API key"
          value={key}
          onChange={({ target }) => setKey(target.value)}
        />
        <Button type="submit" busy={busy && "Syncing…"} disabled={!key.trim()}>
          Sync
        </Button>
      </form>
      <ActionError text={error} />
    </li>
  );
}

function RemoveEntry({ entry, onRemoved }: { entry: VendorMemoryEntry; onRemoved(): void }) {
  const { error, run } = useAction();
  return (
    <>
      <InlineConfirm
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

export function LiveSyncTab() {
  const entries = useLoad(() => listVendorEntries());
  const drop = (id: string) => entries.setData((listed) => listed.filter((entry) => entry.id !== id));

  return (
    <>
      <PageIntro title="Live sync">{NO_VENDOR_MEMORY}</PageIntro>
      <ul className="ruled-list">
        {VENDOR_MEMORY_PROVIDERS.map((provider) => (
          <ProviderRow
            key={provider.id}
            provider={provider}
            count={entries.data?.filter(({ vendor_name }) => vendor_name === provider.id).length ?? 0}
            onSynced={entries.reload}
          />
        ))}
      </ul>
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
              { key: "vendor", header: "Vendor", cell: ({ vendor_name }) => vendor_name },
              { key: "content", header: "Content", cell: entryPreview },
              { key: "imported", header: "Imported", cell: entryDate },
              {
                key: "actions",
                header: "Actions",
                headerHidden: true,
                numeric: true,
                cell: (entry) => <RemoveEntry entry={entry} onRemoved={() => drop(entry.id)} />,
              },
            ]}
          />
        )}
      </div>
    </>
  );
}
