/** The user's own keys for model vendors: which are stored, and the way to add, replace or remove one. */

import { useRef, useState } from "react";
import { Link } from "react-router";
import { vendorLabel } from "#common/vendors.ts";
import {
  announce,
  Badge,
  Button,
  isComposingKey,
  LoadingState,
  Notice,
  useAction,
  useConfirmDialog,
  useLoad,
} from "#ui/index.ts";
import { EarlierPassphraseDialog } from "../../components/EarlierPassphraseDialog.tsx";
import { KEPT_KEY_TITLE, KeptKeyNote, KeptKeySwitch } from "../../components/keptKeys/KeptKeySwitch.tsx";
import { PageHeader } from "../../components/PageHeader.tsx";
import { QueryError } from "../../components/QueryError.tsx";
import { decryptLegacyBlob } from "../../lib/crypto/cipher.ts";
import { getEncryptionKey, restoreEncryptionKey } from "../../lib/crypto/contentKey.ts";
import { onSubmit } from "../../lib/onSubmit.ts";
import { useChatAddress } from "../../lib/stores/openChat.ts";
import { followEncryptionMode } from "../../lib/vault/encryptionMode.ts";
import { loadKeptKeys } from "../../lib/vault/ownKeys.ts";
import { useContentKey } from "../../lib/vault/useContentKey.tsx";
import { explainRefusedKey } from "../../lib/vault/validateVendorKey.ts";
import { deleteVendorKey, loadStoredKeys, saveVendorKey } from "./api.ts";
import { KEY_VENDORS, type KeyVendor } from "./keyVendors.ts";
import { type KeyReport, VendorKeyField } from "./VendorKeyField.tsx";
import "./vendors.css";

/** A key is unreadable when it lies under the content key of an earlier password. */
type KeyState = "stored" | "unreadable";

/**
 * One result of loadKeyStates, replaced as a whole on reload. A vendor without a stored key has no
 * entry in the map, so looking it up gives undefined, which the rows show as "No key stored".
 */
interface KeyStates {
  readonly states: ReadonlyMap<string, KeyState>;
  /** Of the passphrases that open unreadable keys, although they were given up. */
  readonly earlierSalts: readonly string[];
  /** The vendors whose keys the service keeps for what runs without a browser. */
  readonly kept: readonly string[];
}

/**
 * Sorts the stored keys by trying to decrypt each one. The content key is looked for first,
 * because the verdict depends on which one this tab holds. If following the encryption mode fails,
 * restoring the key is still tried.
 */
async function loadKeyStates(): Promise<KeyStates> {
  // Whoever is told that good keys are lost would forget them.
  const findKey = followEncryptionMode()
    .catch(() => {})
    .then(restoreEncryptionKey);
  // The search for the content key runs beside the two requests, but all three must finish before
  // getEncryptionKey is read below. If one of them rejects, the whole load fails and the page
  // offers a retry instead of a partial list.
  const [stored, { kept }] = await Promise.all([loadStoredKeys(), loadKeptKeys(), findKey]);
  const contentKey = getEncryptionKey();
  const states = new Map<string, KeyState>();
  const earlierSalts: string[] = [];
  for (const { vendor, key_blob, earlier_salt } of stored) {
    // A key with an earlier salt counts as unreadable without a trial. Without a content key
    // nothing can be tried, so the key passes as stored rather than being reported lost. Otherwise
    // the trial decides: a blob that decrypts to an empty text or throws is unreadable.
    const opens =
      !earlier_salt &&
      (!contentKey || (await decryptLegacyBlob(contentKey, key_blob).then(Boolean, () => false)));
    states.set(vendor, opens ? "stored" : "unreadable");
    // Two keys under the same passphrase add their salt twice. The page hands on only the first
    // entry, so repeats do no harm.
    if (earlier_salt) earlierSalts.push(earlier_salt);
  }
  return { states, earlierSalts, kept };
}

/**
 * Holds the latest report of the field and saves only a key reported as valid. There are two ways
 * to save: submitting the form once the key is valid, or pressing Enter early, which takeReport
 * completes when the answer comes.
 */
function KeyForm({ vendor, onSaved, onCancel }: { vendor: KeyVendor; onSaved(): void; onCancel(): void }) {
  const [{ status, key, reason }, setReport] = useState<KeyReport>({ status: null, key: "" });
  /** Enter was pressed before the vendor had said whether the key is good. */
  const awaitsCheck = useRef(false);
  const [ensureContentKey, vaultDialogs] = useContentKey();
  const { busy, error, run } = useAction();
  // The content key comes first, since saving encrypts with it. If the user gives up there, or the
  // request fails, onSaved is not called and the form stays open with the typed key.
  const save = async (checked: string) => {
    if ((await ensureContentKey()) && (await run(() => saveVendorKey(vendor, checked)))) onSaved();
  };
  // Takes the key from the report, because the state set one line earlier is visible only in the
  // next render. The flag is cleared on every report: after Enter, a "valid" answer saves once,
  // while a refusal or further typing cancels the wish to save.
  const takeReport = (report: KeyReport) => {
    setReport(report);
    if (report.status === "valid" && awaitsCheck.current) void save(report.key);
    awaitsCheck.current = false;
  };
  // A failed save takes precedence over the explanation of a refused key.
  const problem = error || (status === "invalid" && explainRefusedKey(vendor.label, reason));
  return (
    <>
      <form className="stack" onSubmit={onSubmit(() => save(key))}>
        <VendorKeyField
          vendor={vendor}
          autoFocus
          onReport={takeReport}
          onKeyDown={(event) => {
            // The submit button is disabled until the key is valid, so an early Enter does not
            // submit the form and is remembered here instead. Any other key press sets the flag
            // back to false. With a valid status the flag stays false too, or the form's own
            // submit and the flag could both save.
            awaitsCheck.current = event.key === "Enter" && !isComposingKey(event) && status === null;
          }}
        />
        {problem && (
          <p className="field__error" role="alert">
            {problem}
          </p>
        )}
        <div className="row">
          <Button variant="primary" type="submit" disabled={status !== "valid"} busy={busy && "Saving…"}>
            Save key
          </Button>
          <Button onClick={onCancel}>Cancel</Button>
        </div>
      </form>
      {vaultDialogs}
    </>
  );
}

/**
 * Shows one vendor with its key's state and the actions that fit it. Adding, replacing and
 * removing all end in onChanged, which reloads the states, so the row keeps no copy of them.
 */
function ProviderRow({
  id,
  state,
  isKept,
  onChanged,
}: {
  id: string;
  state: KeyState | undefined;
  /**
   * A kept key keeps its switch even when its state is "unreadable" or undefined.
   */
  isKept: boolean;
  onChanged(): void;
}) {
  const [editing, setEditing] = useState(false);
  const [confirm, question] = useConfirmDialog();
  const removal = useAction();
  // Undefined for a stored key whose vendor is not in KEY_VENDORS. Such a row can still remove its
  // key, but offers no form to add or replace one.
  const vendor = KEY_VENDORS.find((known) => known.id === id);
  const label = vendorLabel(id);

  const remove = async () => {
    const confirmed = await confirm({
      title: `Remove your ${label} key?`,
      message: `Its models can't answer with your key until you add one again.${
        isKept
          ? " Routines, agents and other programs then also need their switch again. To renew the key for all of them, use “Replace”."
          : ""
      }`,
      confirmLabel: "Remove",
    });
    // Neither a declined question nor a failed request may announce a removal. After a failure the
    // row shows the error and the key stays listed.
    if (!confirmed || !(await removal.run(() => deleteVendorKey(id)))) return;
    announce(`Key removed: ${label}`);
    onChanged();
  };
  // Runs only after a successful save. The form closes at once, while the badge changes when the
  // reload has finished.
  const finishEditing = () => {
    setEditing(false);
    announce(`Key stored: ${label}`);
    onChanged();
  };

  return (
    <li aria-label={label}>
      <div className="row">
        <span className="provider-list__name">{label}</span>
        {state === "stored" && <Badge tone="good">Key stored</Badge>}
        {state === "unreadable" && <Badge tone="warning">Enter this key again</Badge>}
        {!state && <span className="note">No key stored</span>}
        {state && (
          <Button
            small
            variant="danger"
            aria-description={label}
            busy={removal.busy && "Removing…"}
            onClick={remove}
          >
            Remove
          </Button>
        )}
        {vendor && (
          <Button small aria-description={label} aria-expanded={editing} onClick={() => setEditing(!editing)}>
            {state ? "Replace" : "Add key"}
          </Button>
        )}
      </div>
      {(state === "stored" || isKept) && <KeptKeySwitch vendor={id} isKept={isKept} onChanged={onChanged} />}
      {removal.error && (
        <p className="field__error" role="alert">
          {removal.error}
        </p>
      )}
      {vendor && editing && (
        <KeyForm vendor={vendor} onSaved={finishEditing} onCancel={() => setEditing(false)} />
      )}
      {question}
    </li>
  );
}

/** They open with their passphrase. Who has forgotten it lets all of them go at once, and nothing asks for them any more. */
function UnreadableKeys({
  ids,
  earlierSalt,
  onChanged,
}: {
  /**
   * Not empty: the page shows this notice only when at least one key is unreadable.
   */
  ids: readonly string[];
  /**
   * Undefined when no stored key came with an earlier salt. The notice then offers no passphrase
   * dialog, only entering the keys again or forgetting them.
   */
  earlierSalt: string | undefined;
  onChanged(): void;
}) {
  const [isOpening, setOpening] = useState(false);
  const [confirm, question] = useConfirmDialog();
  const forgetting = useAction();
  // The words for the sentences below: one id gives "Forget this key?", two or more give "Forget
  // these keys?".
  const [these, them] = ids.length > 1 ? ["these keys", "them"] : ["this key", "it"];
  const names = ids.map((id) => vendorLabel(id)).join(", ");
  // Without a salt the keys cannot be opened from here, so the question names the other way before
  // they are deleted.
  const hint = earlierSalt
    ? ""
    : " If you remember the earlier passphrase and have conversations under it, open those first: your keys come along.";
  const forget = async () => {
    const confirmed = await confirm({
      title: `Forget ${these}?`,
      message: `${names}: nothing can answer with ${them} until you enter ${them} again.${hint}`,
      confirmLabel: "Forget",
    });
    if (!confirmed) return;
    await forgetting.run(async () => {
      // Deletes one after the other and stops at the first failure. If the second of three fails,
      // the first is gone and the other two remain.
      for (const id of ids) await deleteVendorKey(id);
    });
    // Reloads after a failure as well, since some of the keys may already be deleted and the
    // notice must name only those that are left.
    onChanged();
  };
  return (
    <Notice
      kind="warning"
      className="provider-note"
      title={`Saved under an earlier password or passphrase: ${names}`}
      action={
        <span className="row">
          {earlierSalt && (
            <Button small onClick={() => setOpening(true)}>
              Open with that passphrase
            </Button>
          )}
          <Button small busy={forgetting.busy && "Forgetting…"} onClick={forget}>
            Forget {these}
          </Button>
        </span>
      }
    >
      Your present one does not open {these}. {earlierSalt ? "Use the earlier passphrase, enter" : "Enter"}{" "}
      {them} again below, or forget {them}.{forgetting.error && <p role="alert">{forgetting.error}</p>}
      {question}
      {isOpening && earlierSalt && (
        <EarlierPassphraseDialog
          salt={earlierSalt}
          wanted="vendor keys"
          onCancel={() => setOpening(false)}
          onOpened={() => {
            // Closes the dialog before the reload. If keys under another passphrase remain, the
            // notice then offers the first salt of the new result.
            setOpening(false);
            onChanged();
          }}
        />
      )}
    </Notice>
  );
}

/**
 * Loads the states once and hands reload to everything that changes a key, so the notices and rows
 * are drawn from the same result. The rows follow the order of KEY_VENDORS, then come stored
 * vendors missing from it; the Set keeps an id found in both from appearing twice.
 */
export default function Vendors() {
  const { data, error, reload } = useLoad(loadKeyStates);
  // A question there may have waited for the key.
  const chatAddress = useChatAddress();
  // Gives the ids of the unreadable keys. While nothing is loaded the list is empty, so no warning
  // appears too early.
  const unreadable = [...(data?.states ?? [])].flatMap(([id, state]) => (state === "unreadable" ? id : []));
  return (
    <div className="page">
      <PageHeader title="Model vendors" />
      <p className="lead">
        Add the API key of a vendor to chat with its models. Each key is checked with its vendor and encrypted
        in your browser before it is stored. <Link to="/app/help/byok-setup">What is an API key?</Link>{" "}
        <Link to="/app/settings/vendors/bulk">Set up several keys at once →</Link>
      </p>
      {data && data.states.size > 0 && (
        <p>
          <Link to={chatAddress}>Ask a question →</Link>
        </p>
      )}
      <QueryError error={error} what="your keys" onRetry={reload} />
      {!data && !error && <LoadingState />}
      {unreadable.length > 0 && (
        <UnreadableKeys ids={unreadable} earlierSalt={data?.earlierSalts[0]} onChanged={reload} />
      )}
      {data && data.states.size > 0 && (
        <Notice className="provider-note" title={KEPT_KEY_TITLE}>
          <p className="note">
            Your keys are used while you work here and for half an hour afterwards, and for as long as your
            imported conversations are read. What else runs while you are away needs one that the service
            keeps. Without it, that fails, or asks with a key of your team or of the service, whose owner can
            read it at the vendor. Switch on below which of yours may serve.
          </p>
          <KeptKeyNote />
        </Notice>
      )}
      {data && (
        <ul className="provider-list">
          {[...new Set([...KEY_VENDORS.map(({ id }) => id), ...data.states.keys()])].map((id) => (
            <ProviderRow
              key={id}
              id={id}
              state={data.states.get(id)}
              isKept={data.kept.includes(id)}
              onChanged={reload}
            />
          ))}
        </ul>
      )}
    </div>
  );
}
