/** Where the user's words go, and the switches that change it. */

import { useEffect, useState } from "react";
import { AlertLine, cx, errorText, Notice, Skeleton, StatusLine, useAction, useLatest } from "#ui/index.ts";
import { useRuntimeStatus, useSyncStatus } from "../../bars/useStatus.ts";
import { type Payload, type PrivacyState, privacyBridge, type Result } from "../../lib/bridge/index.ts";
import { PRODUCT_SITE, WEB_APP } from "../../lib/publicSites.ts";
import { CloudAccountCards } from "./CloudAccountCards.tsx";
import { PrivacyPlanes } from "./PrivacyPlanes.tsx";
import { PrivateModeSettings } from "./PrivateModeSettings.tsx";
import { RedactionPreview } from "./RedactionPreview.tsx";

const DOCUMENTS = [
  [`${PRODUCT_SITE}/terms.html`, "Terms of Service"],
  [`${PRODUCT_SITE}/privacy.html`, "Privacy Policy"],
  [`${PRODUCT_SITE}/dpa.html`, "Data Processing Addendum (DPA)"],
  [`${WEB_APP}/tester-supplement-v1.1.html`, "Tester Supplement (v1.1)"],
] as const;

interface PrivacyInput {
  /**
   * Undefined while the window has no state yet. The section then shows a skeleton until its own
   * reading succeeds.
   */
  state: PrivacyState | undefined;
  /**
   * Called after a change made here, not after a plain reading.
   */
  onChanged?(state: PrivacyState): void;
}

/**
 * The state has three sources: the window's prop, the reading on opening and the answer to a
 * change. Each calls begin, which makes an earlier reading stale, so a late answer can't replace a
 * newer state.
 */
export function PrivacyWorkspace({ state: given, onChanged }: PrivacyInput) {
  const [state, setState] = useState(given);
  const [loadError, setLoadError] = useState("");
  const [notice, setNotice] = useState("");
  // Kept here and not in RedactionPreview, so that it can be cleared when the account is deleted.
  const [preview, setPreview] = useState<Result<"privacy.preview">>();
  const begin = useLatest();
  const change = useAction();
  const exporting = useAction();
  const deletion = useAction();
  // One flag for all three actions, so changing a setting, exporting and deleting exclude one
  // another.
  const busy = change.busy || exporting.busy || deletion.busy;

  /** The window hears of it also when the section has been left meanwhile. */
  const take = (next: PrivacyState) => {
    // Called for its effect on a reading still under way. If load started first and the switch is
    // flipped before it answers, isNewest() is false when the older state arrives, and the switch
    // does not jump back.
    begin();
    setState(next);
    onChanged?.(next);
  };
  const load = async () => {
    setLoadError("");
    try {
      // Has to come before the await: taken afterwards, the mark would always look newest and a
      // stale answer would pass.
      const isNewest = begin();
      const loaded = await privacyBridge.getState();
      // The window reads for itself: told of this, it would drop a newer answer that is on its way to it.
      if (isNewest()) setState(loaded);
    } catch (error) {
      setLoadError(errorText(error));
    }
  };

  useEffect(() => {
    // A prop that is still undefined must not wipe out a state that this section has already read
    // for itself.
    if (!given) return;
    begin();
    setState(given);
  }, [given, begin]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: read once each time the section opens
  useEffect(() => void load(), []);

  // Nothing is shown ahead of the answer. The state that the bridge returns replaces the old one,
  // and if the call fails, both the state and the notice are left out.
  const update = (changes: Payload<"privacy.update">, label: string) => {
    setNotice("");
    void change.run(async () => {
      take(await privacyBridge.update(changes));
      setNotice(`${label} updated.`);
    });
  };

  // There is one line for both errors, and a failed change goes before a failed reading.
  const error = change.error || loadError;
  // Reads the state again but does not repeat the change. The change's error is cleared first,
  // since it would otherwise hide the result of the reading.
  const tryAgain = () => {
    change.clearError();
    void load();
  };
  const alert = error && <AlertLine onRetry={tryAgain}>{error}</AlertLine>;
  // Stands below all the hooks, which React needs in the same order on every render. From here on,
  // state is defined.
  if (!state) return <div>{alert || <Skeleton lines={8} label="Loading privacy settings…" />}</div>;

  return (
    <section className="privacy-workspace" aria-label="Privacy and data controls">
      <header className="privacy-head">
        <h2 className="moment">Know where every word goes.</h2>
        <p className="lead">
          Choose what stays on this computer, what Corvane remembers, and what is hidden before a message
          reaches a model.
        </p>
        <Seal state={state} />
      </header>
      {alert}
      {notice && <StatusLine onDismiss={() => setNotice("")}>{notice}</StatusLine>}
      {state.waitsForAccount && (
        <Notice kind="warning">
          Your choice holds on this computer. Your account gets it as soon as it can be reached.
        </Notice>
      )}
      <PrivacyPlanes state={state} busy={busy} onUpdate={update} />
      {state.cloudState !== "signed-out" && (
        <p className="note">
          What you choose under 02 and 03 is saved in your account: it holds on your other computers, and here
          until you sign out. The web app follows it with rules of its own.
        </p>
      )}
      <div className="privacy-lower">
        <RedactionPreview result={preview} onResult={setPreview} />
        <CloudAccountCards
          blocked={!state.cloudAvailable || busy}
          exporting={exporting}
          deletion={deletion}
          onDeleted={() => {
            // The preview was made before the deletion and is dropped with the account.
            setPreview(undefined);
            // Returned, so that the deletion can wait for the new state.
            return load();
          }}
        />
      </div>
      <PrivateModeSettings localOnly={state.localPrivateMode} redactionMode={state.redactionMode} />
      <footer className="privacy-links note">
        {DOCUMENTS.map(([address, name]) => (
          <a key={name} href={address} target="_blank" rel="noreferrer">
            {name}
          </a>
        ))}
      </footer>
    </section>
  );
}

/**
 * Sums up the state in a badge. Local only overrules everything; otherwise a paired device, a
 * reachable account or enabled sync is each enough to light it.
 */
function Seal({ state }: { state: PrivacyState }) {
  // A count of 1 is no pair yet; from 2 on there is another device to sync with.
  const isPaired = useSyncStatus().deviceCount > 1;
  // Chats go to an account that is out of reach as soon as it is back.
  const { syncEnabled } = useRuntimeStatus();
  // Compared with true, and with false below, so a value that is neither, such as undefined, does
  // not light the seal and does not claim that new chats are left out. With an available account,
  // no pair and syncEnabled false, the text is "Synced, except new chats".
  const synced = (isPaired || state.cloudAvailable || syncEnabled === true) && !state.localPrivateMode;
  const syncedText =
    !isPaired && syncEnabled === false ? "Synced, except new chats" : "Synced across devices";
  return (
    <div className={cx("seal", synced && "seal--lit")}>
      <span>{synced ? "SYNCED" : "THIS DEVICE"}</span>
      <strong>
        {state.localPrivateMode ? "Private — this device only" : synced ? syncedText : "This device only"}
      </strong>
      <small>
        {state.cloudAvailable
          ? `${state.cloudMode} memory · ${state.redactionMode} redaction`
          : state.cloudState === "signed-out"
            ? "Account signed out"
            : "Cloud controls temporarily unavailable"}
      </small>
    </div>
  );
}
