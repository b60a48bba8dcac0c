/** The display name and the time zone. Each offers "Save" only while it differs from what is stored. */
import { useId, useState } from "react";
import { isTimeZone } from "#common/preferences.ts";
import { announce, Button, TextField, useAction } from "#ui/index.ts";
import { readDraft } from "../../../lib/drafts/draftStore.ts";
import { useDraft } from "../../../lib/drafts/useDraft.ts";
import { browserTimeZone } from "../../../lib/format.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";
import { authStore } from "../../../lib/stores/auth.ts";
import { savePreferences } from "../api.ts";
import { RoutineTimezoneDialog } from "./RoutineTimezoneDialog.tsx";

const NAME_DRAFT = "profile-name";
const ZONE_DRAFT = "profile-timezone";

/**
 * The field shows the draft if there is one and the saved name otherwise. Saving moves the saved
 * name through the auth store, so the "Save" button disappears by itself once the two agree.
 */
export function DisplayNameField() {
  const user = authStore((state) => state.user);
  const savedName = user?.name ?? "";
  const [name, setName] = useDraft(NAME_DRAFT, savedName);
  const { busy, error, run } = useAction();

  const save = async () => {
    // " Ada " is saved as "Ada", and a name of spaces alone as an empty one. The later comparison
    // with the draft uses the untrimmed `name`, since that is what the draft holds.
    const trimmed = name.trim();
    // If this throws, `run` shows the error, while the store keeps the old name and the draft
    // keeps what was typed.
    await savePreferences({ display_name: trimmed });
    // Everything that reads the user from the store, such as the heading beside the profile
    // picture, shows the new name without a reload.
    authStore.getState().setUser({ ...user, name: trimmed, display_name: trimmed });
    announce("Saved.");
    // What was typed meanwhile stays.
    if (readDraft(NAME_DRAFT) === name) setName(undefined);
  };

  return (
    <form className="profile-field" onSubmit={onSubmit(() => run(save))}>
      <TextField
        label="Display name"
        hint="Shown in the sidebar and across the app. Other people on this service see it too."
        error={error}
        placeholder={user?.email?.split("@")[0] || "Your name"}
        maxLength={200}
        value={name}
        onChange={(event) => setName(event.target.value)}
      />
      {name !== savedName && (
        <Button type="submit" busy={busy && "Saving..."}>
          Save
        </Button>
      )}
    </form>
  );
}

/**
 * `savedZone` is kept in state because the `stored` prop doesn't change after a save. With nothing
 * stored, the field proposes the browser's zone while `savedZone` is still empty, so "Save" is
 * offered at once: the proposal counts only after the user has confirmed it.
 */
export function TimeZoneField({ stored }: { stored: string }) {
  const [savedZone, setSavedZone] = useState(stored);
  const [zone, setZone] = useDraft(ZONE_DRAFT, savedZone || browserTimeZone());
  const [asksAboutRoutines, setAsksAboutRoutines] = useState(false);
  const { busy, error, setError, clearError, run } = useAction();
  const suggestionsId = useId();

  const save = async () => {
    // The field is free text, and the datalist only suggests. An unknown zone is therefore refused
    // here, before any request.
    if (!isTimeZone(zone))
      return setError(`"${zone}" is not a valid IANA timezone. Try America/New_York or Europe/London.`);
    if (!(await run(() => savePreferences({ profile_timezone: zone })))) return;
    announce("Saved.");
    // `savedZone` is still the old zone in this call, even after the state has been set. Going
    // from an empty zone to Europe/London asks nothing; going on to America/New_York opens the
    // dialog, which then gets the new zone.
    setAsksAboutRoutines(savedZone !== "" && savedZone !== zone);
    setSavedZone(zone);
    // The draft is dropped only if it is still the zone that was sent; a zone typed during the
    // request stays, and "Save" with it.
    if (readDraft(ZONE_DRAFT) === zone) setZone(undefined);
  };

  return (
    <>
      <form className="profile-field" onSubmit={onSubmit(save)}>
        <TextField
          label="Timezone"
          hint="Tells agents, Telegram and programs which day it is. A new routine goes by its device."
          error={error}
          placeholder="e.g. America/New_York"
          list={suggestionsId}
          value={zone}
          onChange={(event) => {
            setZone(event.target.value);
            // The error speaks of the text as it was, so it goes with the first change.
            clearError();
          }}
        />
        {zone !== savedZone && (
          <Button type="submit" busy={busy && "Saving..."}>
            Save
          </Button>
        )}
        <datalist id={suggestionsId}>
          {Intl.supportedValuesOf("timeZone").map((name) => (
            <option key={name} value={name} />
          ))}
        </datalist>
      </form>
      {asksAboutRoutines && (
        <RoutineTimezoneDialog newTz={savedZone} onClose={() => setAsksAboutRoutines(false)} />
      )}
    </>
  );
}
