/** The vendor keys that the team shares. A key is sent once and never comes back. */

import { useState } from "react";
import { TEAM_KEY_VENDORS } from "#common/people/teams.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Button, Select, useAction, useLoad } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { KeyInput } from "../../../components/KeyInput.tsx";
import { formatDate } from "../../../lib/format.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";
import { LoadedList } from "../parts/LoadedList.tsx";
import { Section } from "../parts/Section.tsx";
import { listKeys, removeKey, saveKey } from "./api.ts";
import type { TeamTabProps } from "./tabProps.ts";
import { useRemoval } from "./useRemoval.tsx";

/**
 * Stores one vendor key at a time for the team and lists the vendors that have one. The form keeps
 * the key and label in component state, not in a draft, and saving reloads the list. Removal goes
 * through a question from useRemoval and then drops the row locally. The vendor identifies a row
 * throughout: it is the list key, the argument for removal and the test for whether a save
 * replaces a key.
 */
export function TeamKeysTab({ team }: TeamTabProps) {
  const keys = useLoad(() => listKeys(team.id), { key: team.id });
  const removal = useRemoval("Remove this team key?", "The key could not be removed.");
  const { busy, error, run } = useAction();
  // Stays as picked after a save, whereas key and label are cleared.
  const [vendor, setVendor] = useState("anthropic");
  const [key, setKey] = useState("");
  const [label, setLabel] = useState("");

  // Undefined while the list has not loaded, so the button says "Save key" until a row for the
  // chosen vendor is known. It affects the wording only: save sends the same request in both
  // cases.
  const isReplaced = keys.data?.some((row) => row.vendor === vendor);

  // Run through the action, which supplies busy and error for the form. A failed request ends it
  // before the fields are cleared, so the typed key is still there for another try.
  async function save() {
    await saveKey(team.id, vendor, key, label);
    // What was typed meanwhile stays.
    setKey((now) => (now === key ? "" : now));
    // The label is compared with the one that was sent, as this function still holds the values
    // from the render that started it. If "work" was sent and the field now reads "work 2", the
    // newer text is kept.
    setLabel((now) => (now === label ? "" : now));
    // Fetched again and not patched, because saveKey's result is not used here and the row shows
    // an update time that comes with the list.
    await keys.reload();
  }
  // Waits for the server before the row goes, so a failed removal leaves the list as it was.
  async function remove(removed: string) {
    await removeKey(team.id, removed);
    // Uses the list as it is at that moment, so a reload that finished during the request is not
    // overwritten with older rows.
    keys.setData((all) => all.filter((row) => row.vendor !== removed));
  }

  return (
    <>
      {removal.notices}
      <Section
        title="Shared vendor keys"
        note="API keys uploaded here are available to all team members. Keys are stored server-side encrypted — members never see the plaintext. Until an administrator of this service sets the team a budget, members spend on them without a limit: invite whom you hardly know as External or Viewer."
      >
        <form className="people-form" onSubmit={onSubmit(() => run(save, "Failed to save key"))}>
          <Select
            aria-label="Vendor"
            value={vendor}
            options={TEAM_KEY_VENDORS.map((id) => [id, vendorLabel(id)] as const)}
            onPick={setVendor}
          />
          <KeyInput
            required
            aria-label="API key"
            placeholder="API key"
            value={key}
            onChange={({ target }) => setKey(target.value)}
          />
          <input
            className="input"
            aria-label="Label (optional)"
            placeholder="Label (optional)"
            value={label}
            onChange={({ target }) => setLabel(target.value)}
          />
          <Button type="submit" variant="primary" busy={busy && "Saving..."}>
            {isReplaced ? "Replace key" : "Save key"}
          </Button>
          <ActionError text={error} />
        </form>
      </Section>
      <Section title="Configured keys">
        <LoadedList list={keys} what="the keys" empty="No team keys configured">
          {(row) => (
            <li key={row.vendor}>
              <div className="ruled-list__main">
                <strong>{vendorLabel(row.vendor)}</strong>
                <span className="note">
                  {row.label && `${row.label} · `}Updated {formatDate(row.updated_at)}
                </span>
              </div>
              {removal.renderButton(
                `${vendorLabel(row.vendor)} will stop working for every team member.`,
                () => remove(row.vendor),
              )}
            </li>
          )}
        </LoadedList>
      </Section>
    </>
  );
}
