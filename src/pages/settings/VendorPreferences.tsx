/** The vendors that the account's questions prefer and never go to, and daily amounts as a note in this browser. */
import { useState } from "react";
import { Link } from "react-router";
import { amountOf, readAmount } from "#common/amounts.ts";
import type { AccountPreferences } from "#common/preferences.ts";
import { vendorLabel } from "#common/vendors.ts";
import { AmountField, Chip, DataTable, SaveButton, useLoad } from "#ui/index.ts";
import { SaveConflictNotice } from "../../components/SaveConflictNotice.tsx";
import { useRecordForm } from "../../lib/drafts/useRecordForm.ts";
import { loadPreferences, type PreferenceChange, savePreferences } from "./api.ts";
import { loadUserPreferences, saveUserPreferences } from "./local/userPreferences.ts";
import { SETTINGS_VENDORS } from "./local/VendorModelPicker.tsx";
import { ErrorLine, SettingsCard, SettingsPage, WhenLoaded } from "./parts/index.ts";
import { toggleItem } from "./parts/lists.ts";
import { STORAGE_REFUSED } from "./parts/texts.ts";

const OFFERED = SETTINGS_VENDORS.filter(([id]) => id !== "auto").map(([id]) => id);
const CAP_RANGE = { min: 0 };

interface Lists {
  readonly favored: readonly string[];
  readonly blocked: readonly string[];
}

function VendorChips({
  list,
  lists,
  onChange,
}: {
  list: keyof Lists;
  lists: Lists;
  onChange(lists: Lists): void;
}) {
  const other = list === "favored" ? "blocked" : "favored";
  const vendors = [...new Set([...OFFERED, ...lists[list]])].filter((id) => !lists[other].includes(id));
  function toggle(vendor: string) {
    const chosen = toggleItem([...lists[list]], vendor);
    const left = lists[other].filter((id) => !chosen.includes(id));
    onChange(list === "favored" ? { favored: chosen, blocked: left } : { favored: left, blocked: chosen });
  }
  return (
    <div className="row">
      {vendors.map((id) => {
        const isChosen = lists[list].includes(id);
        return (
          <Chip
            key={id}
            checked={isChosen}
            aria-label={`${isChosen ? "Remove" : "Add"} ${vendorLabel(id)} from ${list}`}
            onClick={() => toggle(id)}
          >
            {vendorLabel(id)}
          </Chip>
        );
      })}
    </div>
  );
}

/** As they are typed, by vendor. */
type Caps = Readonly<Record<string, string>>;

const readCaps = (): Caps => {
  const { rate_limits = {} } = Object(loadUserPreferences().vendor_prefs);
  return Object.fromEntries(Object.entries(rate_limits).map(([vendor, cap]) => [vendor, String(cap)]));
};

function saveCaps(caps: Caps): void {
  const fault = Object.values(caps)
    .map((typed) => readAmount(typed, CAP_RANGE))
    .find((read) => "error" in read);
  if (fault && "error" in fault) throw new Error(fault.error);
  const amounts = Object.entries(caps).flatMap(([vendor, typed]) => {
    const amount = amountOf(typed, CAP_RANGE);
    return amount === null ? [] : [[vendor, amount]];
  });
  const vendor_prefs = { rate_limits: Object.fromEntries(amounts) };
  if (!("vendor_prefs" in saveUserPreferences({ vendor_prefs }))) throw new Error(STORAGE_REFUSED);
}

function DailyCaps({ caps, onChange }: { caps: Caps; onChange(caps: Caps): void }) {
  return (
    <DataTable
      label="Rate limits"
      rows={OFFERED}
      rowKey={(id) => id}
      columns={[
        { key: "vendor", header: "Vendor", cell: (id) => vendorLabel(id) },
        {
          key: "cap",
          header: "Daily limit (USD)",
          numeric: true,
          cell: (id) => (
            <AmountField
              className="settings-number"
              fieldClassName="settings-amount"
              label={<span className="unseen">Daily USD limit for {vendorLabel(id)}</span>}
              placeholder="—"
              range={CAP_RANGE}
              value={caps[id] ?? ""}
              onChange={(typed) => onChange({ ...caps, [id]: typed })}
            />
          ),
        },
      ]}
    />
  );
}

function VendorPreferencesForm({ stored }: { stored: AccountPreferences }) {
  const [caps, setCaps] = useState(readCaps);
  const form = useRecordForm(
    "settings:vendor-preferences",
    stored,
    async (change: Partial<AccountPreferences>) => {
      saveCaps(caps);
      await savePreferences(change as PreferenceChange);
    },
    2000,
  );
  const lists = { favored: form.values.favorite_vendors, blocked: form.values.blocked_vendors ?? [] };
  const change = ({ favored, blocked }: Lists) =>
    form.change({
      ...(favored !== lists.favored && { favorite_vendors: [...favored] }),
      ...(blocked !== lists.blocked && { blocked_vendors: [...blocked] }),
    });
  return (
    <>
      <SettingsCard title="Favorite vendors" hint="Routing prefers these when quality is comparable.">
        <VendorChips list="favored" lists={lists} onChange={change} />
      </SettingsCard>
      <SettingsCard title="Blocked vendors" hint="Routing will never use these vendors.">
        <VendorChips list="blocked" lists={lists} onChange={change} />
      </SettingsCard>
      <SettingsCard
        title="Rate limits"
        hint={
          <>
            A note in this browser, which stops nothing. <Link to="/app/usage?tab=budgets">A budget</Link>{" "}
            does.
          </>
        }
      >
        <DailyCaps caps={caps} onChange={setCaps} />
      </SettingsCard>
      <SaveConflictNotice conflict={form.conflict} />
      <ErrorLine text={form.save.error} />
      <div>
        <SaveButton save={form.save} savedLabel="✓ Saved" onClick={() => form.submit()}>
          Save
        </SaveButton>
      </div>
    </>
  );
}

export default function VendorPreferences() {
  const preferences = useLoad(loadPreferences);
  return (
    <SettingsPage
      title="Vendor preferences"
      subtitle="Shape Corvane's vendor routing decisions for every chat."
    >
      <WhenLoaded query={preferences} what="your vendor preferences">
        {(stored) => <VendorPreferencesForm stored={stored} />}
      </WhenLoaded>
    </SettingsPage>
  );
}
