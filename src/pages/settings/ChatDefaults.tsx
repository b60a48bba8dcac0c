/** Everything that a new conversation starts from. The composer view and the favourites need no save. */
import { useState } from "react";
import { Link } from "react-router";
import type { AppPrefs } from "#common/api/settings/preferences.ts";
import type { AccountPreferences } from "#common/preferences.ts";
import { Badge, ChoiceList, localStore, SaveButton, SwitchRow, useLoad, useSave } from "#ui/index.ts";
import { CHAT_DEFAULT_KEYS } from "../../lib/chat/conversationSettings.ts";
import { DEFAULT_CHAT_PREFS, pickLike } from "../../lib/chat/preferences.ts";
import { useUnsavedChanges } from "../../lib/drafts/unsaved.ts";
import { advancedAddress } from "../../lib/navigation/homes.ts";
import { useComposerView } from "../../lib/preferences/composerView.ts";
import { readPromptPrefs, savePromptPrefs } from "../../lib/preferences/promptPrefs.ts";
import { useResponsive } from "../../lib/preferences/useBrowser.ts";
import { loadAppPrefs, loadPreferences, saveAppPrefs, savePreferences } from "./api.ts";
import { FavoritesManager } from "./chat/FavoritesManager.tsx";
import { NEW_CHAT_CHOICES, type NewChatDefaults, readNewChatDefaults } from "./chat/newChatDefaults.ts";
import { ProSettingsCards } from "./chat/ProSettingsCards.tsx";
import { loadProSettings, PRO_SETTINGS_KEY } from "./chat/proSettings.ts";
import { ErrorLine, SegmentedControl, SettingsCard, SettingsPage, SettingsRow } from "./parts/index.ts";
import { STORAGE_REFUSED } from "./parts/texts.ts";

type ApprovalPolicy = NonNullable<AppPrefs["plan_approval_policy"]>;

/**
 * `as const` keeps the values as literals, so that a pick fits `ApprovalPolicy` without a cast.
 */
const APPROVAL_POLICIES = [
  {
    value: "never",
    title: "Auto-approve everything",
    note: "Execute immediately without pausing. Plans still appear in the trace.",
  },
  {
    value: "risky",
    title: (
      <>
        Risky steps only <Badge>recommended</Badge>
      </>
    ),
    note: "Pause when the plan contains a file write, shell command, or payment.",
  },
  { value: "always", title: "Approve every plan", note: "Always pause for approval, even for safe plans." },
] as const;

const REPHRASE_HINT = (
  <>
    “light” acts while <Link to={advancedAddress("context")}>“Clean up my prompts before sending”</Link> is
    on.
  </>
);

/**
 * What this browser has stored lies over the defaults, so a field that was not stored still has a
 * value.
 */
const readChatPrefs = () => ({ ...DEFAULT_CHAT_PREFS, ...pickLike(DEFAULT_CHAT_PREFS, readPromptPrefs()) });

function ComposerViewCard() {
  const [view, setView] = useComposerView();
  // Both hooks have run before this return, so their order stays the same when a window changes
  // between narrow and wide.
  if (useResponsive().isMobile) return null;
  return (
    <section className="settings-card">
      <SwitchRow
        title="Show every composer control"
        note="The composer shows attach, model and private. This switch also shows mode, length, tone, context and live cost, in this browser alone."
        checked={view === "full"}
        onChange={(on) => setView(on ? "full" : "focused")}
      />
    </section>
  );
}

function NewChatDefaultsCard({
  account,
  values,
  onChange,
}: {
  account: AccountPreferences | undefined;
  values: NewChatDefaults;
  onChange(values: NewChatDefaults): void;
}) {
  // This is the fallback for a setting without a value in `values`. It is a privacy mode, so the
  // other settings need values of their own. Until the account has loaded no mode is claimed;
  // after that, an account without one counts as “smart”.
  const accountPrivacy = account ? (account.default_privacy_mode ?? "smart") : "";
  const { verifyMode } = CHAT_DEFAULT_KEYS;
  return (
    <SettingsCard
      title="New chat defaults"
      hint="Default values seeded into each new conversation. Changing these only affects future new chats — not your currently open ones. They are kept in this browser; your other browsers have their own. Safari forgets them after a week without a visit, unless Corvane is on the home screen. What you choose under Privacy stays with your account."
    >
      {NEW_CHAT_CHOICES.map(({ label, setting, options }) => (
        <SettingsRow key={setting} label={label} hint={setting === "rephraseMode" && REPHRASE_HINT}>
          <SegmentedControl<string>
            ariaLabel={label}
            options={options}
            value={values[CHAT_DEFAULT_KEYS[setting]] ?? accountPrivacy}
            onChange={(value) => onChange({ ...values, [CHAT_DEFAULT_KEYS[setting]]: value })}
          />
        </SettingsRow>
      ))}
      <SwitchRow
        title="Verify responses"
        note="After each answer, three other models answer the question too, and the answer is held against theirs. That makes about five more calls, which are in the cost under the answer."
        checked={values[verifyMode] === "1"}
        onChange={(on) => onChange({ ...values, [verifyMode]: on ? "1" : "0" })}
      />
    </SettingsCard>
  );
}

/**
 * Keeps the fields whose value differs from before: with `{ a: "1", b: "0" }` before and `{ a:
 * "1", b: "1" }` now, the result is `{ b: "1" }`. The comparison is shallow, so an object counts
 * as changed when it is another object.
 */
const pickChanges = <Values extends object>(now: Values, before: Values) =>
  Object.fromEntries(
    Object.entries(now).filter(([name, value]) => value !== before[name as keyof Values]),
  ) as Partial<Values>;

export default function ChatDefaults() {
  // Read once, when the page opens. `opened` is the state that edits are measured against, and
  // both forms start from the very same objects, so without an edit there are no changes to pick.
  const [opened, setOpened] = useState(() => ({ newChat: readNewChatDefaults(), pro: loadProSettings() }));
  const [newChat, setNewChat] = useState(opened.newChat);
  const [proSettings, setProSettings] = useState(opened.pro);
  // Two counters instead of a flag, so that an edit made during a save is not taken for saved. If
  // the third edit is being saved while a fourth is made, `saved` becomes 3 and `made` is 4, and
  // the page remains unsaved.
  const [edits, setEdits] = useState({ made: 0, saved: 0 });
  const isUnsaved = edits.made !== edits.saved;
  useUnsavedChanges(isUnsaved, "The chat defaults are not saved.");
  const [chosenPreview, setChosenPreview] = useState<boolean>();
  const account = useLoad(loadPreferences).data;
  // The user's choice on this page comes first, then the account's, then this browser's.
  // `chosenPreview` stays undefined until the switch is touched, so an account that loads late can
  // still set what is shown.
  const showPreview = chosenPreview ?? account?.prompt_defaults?.showPreview ?? readChatPrefs().showPreview;
  const [chosenPolicy, setChosenPolicy] = useState<ApprovalPolicy>();
  const accountPolicy = useLoad(loadAppPrefs).data?.prefs.plan_approval_policy;
  // Same order as for the preview: a choice made here, the account's policy, this browser's.
  const approvalPolicy = chosenPolicy ?? accountPolicy ?? (readChatPrefs().approvalPolicy as ApprovalPolicy);
  const save = useSave();

  // Writes to this browser first and to the account afterwards. If a request fails, the local part
  // is already stored, but the edits still count as unsaved, so the user can save again.
  const saveDefaults = async () => {
    // Only what was changed here: another tab may have stored the rest anew.
    const pro = { ...loadProSettings(), ...pickChanges(proSettings, opened.pro) };
    const entries = Object.entries({
      ...pickChanges(newChat, opened.newChat),
      [PRO_SETTINGS_KEY]: JSON.stringify(pro),
    });
    // The writes are checked by reading them back below. A browser that refuses storage thus leads
    // to an error before anything is sent to the account, instead of a false “Saved”.
    for (const [key, text] of entries) localStore.set(key, text);
    savePromptPrefs({ showPreview, approvalPolicy });
    const isStored = entries.every(([key, text]) => localStore.get(key) === text);
    if (!isStored || readPromptPrefs().showPreview !== showPreview) throw new Error(STORAGE_REFUSED);
    // From here on later edits are measured against what was just stored. Otherwise the next save
    // would write these changes again, over what another tab may have stored since.
    setOpened({ newChat, pro: proSettings });
    // A policy that the user did not touch must not replace the account's with this browser's.
    if (chosenPolicy) await saveAppPrefs({ plan_approval_policy: chosenPolicy });
    // Compared with undefined because false is a real choice: the user may have switched the
    // preview off.
    if (chosenPreview === undefined) return;
    // The chat lays the account's switches over this browser's whenever it opens.
    const { prompt_defaults } = await loadPreferences();
    // The switches are loaded anew just before, and only `showPreview` is replaced among them, so
    // the account's other ones are kept. `base` tells the service which state this change started
    // from.
    await savePreferences({
      prompt_defaults: { ...prompt_defaults, showPreview },
      base: { prompt_defaults },
    });
  };
  // `edits.made` is the count from when the button was pressed, which is what the save covers.
  // After a failure `saved` is left alone.
  const submit = async () => {
    if (await save.run(saveDefaults)) setEdits((now) => ({ ...now, saved: edits.made }));
  };
  /** An edit takes the "Saved" mark back. */
  const editing =
    <Value,>(set: (value: Value) => void) =>
    (value: Value) => {
      save.clearSaved();
      // Counts from the latest state, so that two edits before the next render add 2 and not 1.
      setEdits((now) => ({ ...now, made: now.made + 1 }));
      set(value);
    };

  // The composer view and the favourites are not wrapped in `editing`, as they take effect without
  // this button. The vendor-side cards hand over some fields only, which are laid over the present
  // settings before they are set. The button gets `isUnsaved` along with the state of the save.
  return (
    <SettingsPage
      title="Chat defaults"
      subtitle="These settings apply to every new chat. Override them per-conversation in the chat toolbar."
    >
      <ComposerViewCard />
      <NewChatDefaultsCard account={account} values={newChat} onChange={editing(setNewChat)} />
      <FavoritesManager />
      <SettingsCard
        title="Execution Plan"
        hint="A pause shows a chat's model and cost before anything is sent to a vendor. A chat writes no file, runs no command and pays for nothing but its answer, so none of its turns pauses as risky. Agents ask before such steps whatever you choose here."
      >
        <SwitchRow
          title="Preview plan before sending"
          checked={showPreview}
          onChange={editing<boolean>(setChosenPreview)}
        />
        <SettingsRow
          label="Plan approval"
          hint="Decide when Corvane should pause for your approval before executing a plan."
        />
        <ChoiceList
          label="Plan approval"
          value={approvalPolicy}
          options={APPROVAL_POLICIES}
          onPick={editing<ApprovalPolicy>(setChosenPolicy)}
        />
      </SettingsCard>
      <ProSettingsCards
        settings={proSettings}
        change={editing((fields) => setProSettings({ ...proSettings, ...fields }))}
      />
      <div className="stack settings-save-bar">
        <ErrorLine text={save.error} />
        <div>
          <SaveButton save={{ ...save, isUnsaved }} savedLabel="✓ Saved" onClick={submit}>
            Save defaults
          </SaveButton>
        </div>
      </div>
    </SettingsPage>
  );
}
