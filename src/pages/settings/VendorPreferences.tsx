/** The vendors that the user favours, blocks or caps, as a note in this browser. */
import { Chip, DataTable } from "#ui/index.ts";
import { advancedAddress } from "../../lib/navigation/homes.ts";
import { LocalPanel } from "./local/LocalPanel.tsx";
import { SETTINGS_VENDORS } from "./local/VendorModelPicker.tsx";
import { SettingsCard } from "./parts/index.ts";
import { toggleItem } from "./parts/lists.ts";

interface VendorPrefs {
  favored: string[];
  blocked: string[];
  /** US dollars a day, by vendor. */
  rate_limits: Record<string, number>;
}

interface Editing {
  prefs: VendorPrefs;
  change(fields: Partial<VendorPrefs>): void;
}

const DEFAULTS: VendorPrefs = { favored: [], blocked: [], rate_limits: {} };
const VENDORS = SETTINGS_VENDORS.filter(([id]) => id !== "auto");

function VendorChips({ list, prefs, change }: Editing & { list: "favored" | "blocked" }) {
  const other = list === "favored" ? "blocked" : "favored";
  const toggle = (vendor: string) => {
    const chosen = toggleItem(prefs[list], vendor);
    change({ [list]: chosen, [other]: prefs[other].filter((id) => !chosen.includes(id)) });
  };
  return (
    <div className="row">
      {VENDORS.filter(([id]) => !prefs[other].includes(id)).map(([id, label]) => (
        <Chip
          key={id}
          checked={prefs[list].includes(id)}
          aria-label={`${prefs[list].includes(id) ? "Remove" : "Add"} ${label} from ${list}`}
          onClick={() => toggle(id)}
        >
          {label}
        </Chip>
      ))}
    </div>
  );
}

function DailyCaps({ prefs, change }: Editing) {
  const setCap = (vendor: string, typed: string) => {
    const { [vendor]: _, ...others } = prefs.rate_limits;
    change({ rate_limits: typed === "" ? others : { ...others, [vendor]: Number(typed) } });
  };
  return (
    <DataTable
      label="Rate limits"
      rows={VENDORS}
      rowKey={([id]) => id}
      columns={[
        { key: "vendor", header: "Vendor", cell: ([, label]) => label },
        {
          key: "cap",
          header: "Daily limit (USD)",
          numeric: true,
          cell: ([id, label]) => (
            <input
              className="input settings-number"
              type="number"
              min={0}
              step={0.5}
              placeholder="—"
              aria-label={`Daily USD limit for ${label}`}
              value={prefs.rate_limits[id] ?? ""}
              onChange={(event) => setCap(id, event.target.value)}
            />
          ),
        },
      ]}
    />
  );
}

export default function VendorPreferences() {
  return (
    <LocalPanel
      title="Vendor preferences"
      subtitle="Shape Corvane's vendor routing decisions for every chat."
      storageKey="vendor_prefs"
      working={{ label: "the AI mode in Context, and for limits a budget", path: advancedAddress("context") }}
      defaults={DEFAULTS}
    >
      {(prefs, change) => (
        <>
          <SettingsCard title="Favorite vendors" hint="Routing prefers these when quality is comparable.">
            <VendorChips list="favored" prefs={prefs} change={change} />
          </SettingsCard>
          <SettingsCard
            title="Blocked vendors"
            hint="This list blocks nothing. A policy with a vendor allowlist does."
          >
            <VendorChips list="blocked" prefs={prefs} change={change} />
          </SettingsCard>
          <SettingsCard
            title="Rate limits"
            hint="Per-vendor daily spend caps. They stop nothing; a budget does."
          >
            <DailyCaps prefs={prefs} change={change} />
          </SettingsCard>
        </>
      )}
    </LocalPanel>
  );
}
