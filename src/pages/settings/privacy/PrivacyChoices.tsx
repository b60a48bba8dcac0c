/** The default storage mode and the pseudonymiser mode. Each is saved as it is chosen, or taken back. */
import { useState } from "react";
import type { AccountPreferences } from "#common/preferences.ts";
import { Badge, ChoiceList, Notice, useSave } from "#ui/index.ts";
import { followAccountDefault } from "../../../lib/api/privacyMode.ts";
import { authStore } from "../../../lib/stores/auth.ts";
import { savePreferences } from "../api.ts";
import { ErrorLine, SettingsCard } from "../parts/index.ts";
import { SEALED_CONVERSATIONS } from "../parts/texts.ts";

/**
 * The texts of "smart" hold while the account has no personal key; storageModes below swaps them
 * once it has one.
 */
const STORAGE_MODES = [
  {
    value: "smart",
    title: (
      <>
        Smart <Badge>Recommended</Badge>
      </>
    ),
    note: "Corvane stores your conversations encrypted at rest (AES-256-GCM under a server-managed key), and draws on them for later answers. Best answers, lowest token cost.",
    price: "Corvane holds the server key to index your conversation content and build context.",
  },
  {
    value: "private",
    title: "Private",
    note: "Conversations encrypted at rest with your personal key. Not used to tune your routing. Entity extraction runs on your device.",
    price: "Less personalization, more tokens per query, no learning from your ratings.",
  },
] as const;

const PSEUDONYMIZER_MODES = [
  {
    value: "off",
    title: "Off",
    note: "The service hides only passwords and API keys. Your browser still replaces contact details and account numbers in your messages, but not in files. In Private mode it also replaces names, and does so in text files too.",
  },
  {
    value: "balanced",
    title: "Balanced",
    note: "Common personal-data patterns (email, phone, national identification number, credit card) are substituted before sending.",
  },
  {
    value: "strict",
    title: "Strict",
    note: "Balanced substitutions plus IP addresses, dates, long numbers, and names after a greeting or title.",
  },
] as const;

/**
 * Both fields are required here although the stored preferences may lack them, so that each list
 * has a value to show.
 */
type Choices = Required<Pick<AccountPreferences, "default_privacy_mode" | "pseudonymizer_mode">>;

export function PrivacyChoices({ stored }: { stored: AccountPreferences }) {
  // The stored preferences only seed this state; a later change of the prop does not reach it.
  // With || an empty string falls back to the default as well, not just a missing value.
  const [choices, setChoices] = useState<Choices>({
    default_privacy_mode: stored.default_privacy_mode || "smart",
    pseudonymizer_mode: stored.pseudonymizer_mode || "off",
  });
  // Both lists share one save state, so this remembers which of them the outcome belongs to. It
  // stays undefined until something is chosen.
  const [lastField, setLastField] = useState<keyof Choices>();
  const save = useSave();
  const hasPersonalKey = authStore((state) => state.user?.encryption_mode === "private");

  // Once the account has a personal key, "smart" can no longer promise what its own note says, so
  // its note is replaced and its price dropped. "private" passes through unchanged, and so does
  // the whole list for an account in Shared mode.
  const storageModes = STORAGE_MODES.map((mode) =>
    mode.value === "smart" && hasPersonalKey
      ? { ...mode, note: SEALED_CONVERSATIONS, price: undefined }
      : mode,
  );

  // Shows the new value first and saves it afterwards. Tying the value to Field keeps a
  // pseudonymiser mode from being stored as a storage mode, or the other way round.
  async function choose<Field extends keyof Choices>(field: Field, value: Choices[Field]) {
    setLastField(field);
    setChoices({ ...choices, [field]: value });
    // Just the changed field is sent, so the other preference is not written along with it. On
    // failure "choices" is still the state from before the click: with "smart" stored, a failed
    // pick of "private" shows "smart" again. Going back to the whole old object loses nothing,
    // because both lists are disabled while a save is running.
    if (!(await save.run(() => savePreferences({ [field]: value })))) return setChoices(choices);
    // No pseudonymiser mode is called "smart" or "private", so this test lets through storage
    // modes alone and also narrows the type. It comes after the save, so that the rest of the app
    // does not follow a default that the service has refused.
    if (value === "smart" || value === "private") followAccountDefault(value);
  }
  // Gives the result of the last save to the card it came from, and false, which renders nothing,
  // to the other one. Before any choice both cards get false.
  const outcomeOf = (field: keyof Choices) =>
    field === lastField && (save.saved ? <p role="status">Saved.</p> : <ErrorLine text={save.error} />);

  return (
    <>
      <SettingsCard
        title="Memory and sharing"
        hint="Controls how Corvane stores your conversations and whether your usage tunes your own routing."
      >
        <ChoiceList
          label="Memory and sharing"
          value={choices.default_privacy_mode}
          options={storageModes}
          disabled={save.busy}
          onPick={(mode) => choose("default_privacy_mode", mode)}
        />
        {choices.default_privacy_mode === "private" && !hasPersonalKey && (
          <Notice>
            Private conversations are saved only while the encryption mode below is Private too.
          </Notice>
        )}
        {outcomeOf("default_privacy_mode")}
      </SettingsCard>
      <SettingsCard
        title="Send to vendors"
        hint="Controls whether personal information is substituted before your prompt is sent to the AI vendor."
      >
        <ChoiceList
          label="Send to vendors"
          value={choices.pseudonymizer_mode}
          options={PSEUDONYMIZER_MODES}
          disabled={save.busy}
          onPick={(mode) => choose("pseudonymizer_mode", mode)}
        />
        {outcomeOf("pseudonymizer_mode")}
        <p className="note">
          Balanced mode recognizes: email addresses, phone numbers, US Social Security Numbers, credit card
          numbers, IBAN, bank account numbers, routing numbers, brokerage accounts, US EINs, US passports, and
          US driver's licenses. At every level, also Off, the privacy packs that you have installed apply, but
          not in Corvane Desktop while a vendor is connected there.
        </p>
        <p className="note">
          Corvane Desktop follows what you choose here and above while it is signed in. With Off it still
          hides passwords and keys, unless you confirm Off on that computer.
        </p>
      </SettingsCard>
    </>
  );
}
