/** The vendors that the account's questions prefer and never go to, and what each may cost in a day. */
import { useState } from "react";
import { readAmount, writeAmount } from "#common/amounts.ts";
import type { OfferedModel } from "#common/api/models.ts";
import type { AccountPreferences } from "#common/preferences.ts";
import { vendorLabel } from "#common/vendors.ts";
import { AmountField, Chip, DataTable, useLoad } from "#ui/index.ts";
import { useRecordForm } from "../../lib/drafts/useRecordForm.ts";
import { loadPreferencesWithModels, type PreferenceChange, savePreferences } from "./api.ts";
import { listVendorChoices, type VendorChoice } from "./local/vendorChoices.ts";
import { FormEnd, SettingsCard, SettingsPage, WhenLoaded } from "./parts/index.ts";
import { toggleItem } from "./parts/lists.ts";

/**
 * Edits the favoured and blocked vendors and the daily spending limit of each, all as one form
 * with one save. The form's values hold amounts as numbers, while the text in the limit fields is
 * kept separately, so that half-typed input survives. A change to a field always updates the text,
 * but reaches the form only when it can be read as an amount. Saving checks the text again before
 * anything is sent. This range is shared by the field, the check while typing and the check on
 * saving, which must agree.
 */
const LIMIT_RANGE = { min: 0, max: 1_000_000 };

/**
 * The two lists travel together because a change to one may take a vendor out of the other.
 */
interface Lists {
  readonly favored: readonly string[];
  readonly blocked: readonly string[];
}

function VendorChips({
  list,
  lists,
  offered,
  onChange,
}: {
  list: keyof Lists;
  lists: Lists;
  offered: readonly VendorChoice[];
  onChange(lists: Lists): void;
}) {
  // The list that this set of chips doesn't edit; its vendors are hidden here.
  const other = list === "favored" ? "blocked" : "favored";
  // Vendors already in the list are added to those on offer, so one that is no longer offered can
  // still be removed. The set drops duplicates and keeps the order, offered ones first: offered a,
  // b with c in the list gives a, b, c. If b is in the other list, a and c remain.
  const vendors = [...new Set([...offered.map(([id]) => id), ...lists[list]])].filter(
    (id) => !lists[other].includes(id),
  );
  // Whatever is chosen here is filtered out of the other list, so that no vendor is both favoured
  // and blocked after a toggle. With a favoured and b blocked, adding c to the favourites reports
  // a and c as favoured and b as blocked.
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

/**
 * Throws at the first text that can't be read, with the reader's own message, and returns nothing
 * when all are fine.
 */
function requireAmounts(typed: Readonly<Record<string, string>>): void {
  for (const text of Object.values(typed)) {
    const read = readAmount(text, LIMIT_RANGE);
    if ("error" in read) throw new Error(read.error);
  }
}

function VendorPreferencesForm({ stored, models }: { stored: AccountPreferences; models: OfferedModel[] }) {
  /** As far as the user has changed them; what is no amount yet must stay as it is typed. */
  const [typed, setTyped] = useState<Readonly<Record<string, string>>>({});
  // Works on a draft over the stored preferences and hands the callback just the changed fields,
  // which is why its argument is `Partial`.
  const form = useRecordForm(
    "settings:vendor-preferences",
    stored,
    async (change: Partial<AccountPreferences>) => {
      // Has to come before the request. The form keeps the last readable amount, so if 12 was
      // typed and then spoiled, saving without this check would store 12 while the field shows
      // something else.
      requireAmounts(typed);
      await savePreferences(change as PreferenceChange);
      // What is stored now may be another device's amount.
      setTyped((now) => (now === typed ? {} : now));
    },
    2000,
  );
  const { favorite_vendors: favored, blocked_vendors: blocked = [], vendor_daily_usd = {} } = form.values;
  const lists = { favored, blocked };
  // Translates the two lists back into the account's field names. The spreads make new arrays,
  // since `Lists` holds read-only ones.
  const change = (next: Lists) =>
    form.change({
      ...(next.favored !== favored && { favorite_vendors: [...next.favored] }),
      ...(next.blocked !== blocked && { blocked_vendors: [...next.blocked] }),
    });
  // Typed text is spread last and so wins over the stored amount. With 5 stored and the field just
  // emptied, the field shows the empty text and not "5".
  const limits = {
    ...Object.fromEntries(Object.entries(vendor_daily_usd).map(([id, amount]) => [id, writeAmount(amount)])),
    ...typed,
  };
  function changeLimit(vendor: string, text: string) {
    // Stored before the text is read, so the field shows exactly what was typed even when the
    // function returns early.
    setTyped({ ...typed, [vendor]: text });
    const read = readAmount(text, LIMIT_RANGE);
    // What is no amount yet must not take the limit away: the next visit knows only the draft.
    if ("error" in read) return;
    // Takes the vendor out first, then puts it back only if there is an amount. From a: 5 and b:
    // 2, a null reading for a leaves b: 2, and a reading of 3 gives b: 2 and a: 3. Zero is an
    // amount and is kept, since only null removes the limit.
    const { [vendor]: _, ...others } = vendor_daily_usd;
    form.change({
      vendor_daily_usd: read.value === null ? others : { ...others, [vendor]: read.value },
    });
  }
  const offered = listVendorChoices(models);
  // The keys of `limits` go in beside the models, so vendors with a stored or typed limit are
  // taken into account too, including one whose field was just cleared. Ollama gets no row for a
  // spending limit.
  const paid = listVendorChoices(models, Object.keys(limits)).filter(([id]) => id !== "ollama");
  return (
    <>
      <SettingsCard title="Favorite vendors" hint="Routing prefers these when quality is comparable.">
        <VendorChips list="favored" lists={lists} offered={offered} onChange={change} />
      </SettingsCard>
      <SettingsCard title="Blocked vendors" hint="Routing will never use these vendors.">
        <VendorChips list="blocked" lists={lists} offered={offered} onChange={change} />
      </SettingsCard>
      <SettingsCard
        title="Rate limits"
        hint="Per-vendor daily spend caps. Empty = no limit. A vendor that has cost this much gets no more questions until midnight UTC."
      >
        <DataTable
          label="Rate limits"
          rows={paid}
          rowKey={([id]) => id}
          columns={[
            { key: "vendor", header: "Vendor", cell: ([, label]) => label },
            {
              key: "cap",
              header: "Daily limit (USD)",
              numeric: true,
              // `limits` has no entry for a vendor without a limit, and the empty string then
              // keeps the field controlled and lets the placeholder show.
              cell: ([id, label]) => (
                <AmountField
                  className="settings-number"
                  fieldClassName="settings-amount"
                  label={<span className="unseen">Daily USD limit for {label}</span>}
                  placeholder="—"
                  range={LIMIT_RANGE}
                  value={limits[id] ?? ""}
                  onChange={(text) => changeLimit(id, text)}
                />
              ),
            },
          ]}
        />
      </SettingsCard>
      <FormEnd form={form} savedLabel="✓ Saved">
        Save
      </FormEnd>
    </>
  );
}

/**
 * The form is mounted only after the load, so its draft starts from real preferences. The loaded
 * object is spread into the form's props and must therefore carry the names `stored` and `models`.
 */
export default function VendorPreferences() {
  const preferences = useLoad(loadPreferencesWithModels);
  return (
    <SettingsPage
      title="Vendor preferences"
      subtitle="Shape Corvane's vendor routing decisions for every chat."
    >
      <WhenLoaded query={preferences} what="your vendor preferences">
        {(loaded) => <VendorPreferencesForm {...loaded} />}
      </WhenLoaded>
    </SettingsPage>
  );
}
