/** The three assistants whose memory could be brought in, each with its count and its daily switch. */
import { Link } from "react-router";
import { Button, Checkbox, InlineConfirm, Mark, useAction, useLoad } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import {
  disconnectVendor,
  getVendorStatus,
  NO_VENDOR_MEMORY,
  syncVendor,
} from "../../../lib/memory/vendorMemory.ts";
import { getDailyVendors, setDailyVendors } from "../api.ts";
import { Section } from "../parts.tsx";

const MEMORY_SYNC_VENDORS = [
  { id: "openai", name: "ChatGPT", label: "OpenAI" },
  { id: "anthropic", name: "Claude", label: "Anthropic" },
  { id: "google", name: "Gemini", label: "Google" },
] as const;

interface CardProps {
  vendor: (typeof MEMORY_SYNC_VENDORS)[number];
  status: { count: number; last_sync: string | null } | undefined;
  /** Undefined while the stored choice is not known. */
  daily: boolean | undefined;
  onDailyChange(daily: boolean): void;
  onChanged(): Promise<void>;
}

function VendorMemorySyncCard({ vendor, status, daily, onDailyChange, onChanged }: CardProps) {
  const [updating, disconnecting] = [useAction(), useAction()];
  const count = status?.count ?? 0;
  const busy = updating.busy || disconnecting.busy;

  return (
    <li>
      <Mark of={vendor.name} />
      <div className="ruled-list__main">
        <p className="row">
          <strong>{vendor.name}</strong>
          <span className="note">{vendor.label}</span>
        </p>
        <p className="note">
          {count} {count === 1 ? "item" : "items"}
          {status?.last_sync && ` · Last updated ${new Date(status.last_sync).toLocaleDateString()}`}
        </p>
      </div>
      <Checkbox
        checked={daily ?? false}
        disabled={daily === undefined}
        onChange={({ target }) => onDailyChange(target.checked)}
      >
        Update every day
      </Checkbox>
      <Button
        small
        disabled={busy}
        busy={updating.busy && "Updating…"}
        onClick={() => updating.run(() => syncVendor(vendor.id).then(onChanged))}
      >
        Update now
      </Button>
      <InlineConfirm
        disabled={busy}
        confirmLabel="Disconnect"
        onConfirm={() => disconnecting.run(() => disconnectVendor(vendor.id).then(onChanged))}
      >
        Disconnect
      </InlineConfirm>
    </li>
  );
}

export function VendorMemoryCards() {
  const [status, daily] = [useLoad(getVendorStatus), useLoad(getDailyVendors)];
  const saving = useAction();

  const changeDaily = (id: string, wanted: boolean) =>
    saving.run(async () => {
      const before = daily.data ?? [];
      const next = [...before.filter((vendor) => vendor !== id), ...(wanted ? [id] : [])];
      daily.setData(next);
      await setDailyVendors(next).catch((failure) => {
        daily.setData(before);
        throw failure;
      });
    });

  return (
    <Section
      title="Bring in memory from other assistants"
      text={`Imported items are kept apart from memory. ${NO_VENDOR_MEMORY}`}
      action={<Link to="/app/memory/imports">See imported items →</Link>}
    >
      <ActionError text={saving.error} />
      <ul className="ruled-list">
        {MEMORY_SYNC_VENDORS.map((vendor) => (
          <VendorMemorySyncCard
            key={vendor.id}
            vendor={vendor}
            status={status.data?.[vendor.id]}
            daily={daily.data?.includes(vendor.id)}
            onDailyChange={(wanted) => changeDaily(vendor.id, wanted)}
            onChanged={status.reload}
          />
        ))}
      </ul>
    </Section>
  );
}
