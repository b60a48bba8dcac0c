/** The three planes of privacy: this computer, the account, and what a model gets to see. */
import type { ReactNode } from "react";
import { ChoiceList, cx, Switch } from "#ui/index.ts";
import type { Payload, PrivacyState } from "../../lib/bridge/index.ts";

/**
 * Each value is compared with state.cloudMode and sent on unchanged as the new cloudMode, so it
 * must stay a mode that the bridge knows. The wording can change freely, the values cannot.
 */
const CLOUD_MEMORY_MODES = [
  {
    value: "smart",
    title: "Smart memory",
    note: "Corvane can search your past chats to give better answers.",
    price:
      "Corvane's servers read your chats to do this. Smart chats go to your account, unless it is encrypted end to end, and lie here unencrypted.",
  },
  {
    value: "private",
    title: "Private memory",
    note: "Chats are encrypted on this computer before they are saved.",
    price:
      "New chats are not uploaded, only Private ones recall them, and developer tools are not captured. Imports, earlier Smart chats, those of your account and other devices, and results of agents and routines stay unencrypted. New chats in the web app are Private too, and saved there only with end-to-end encryption.",
  },
] as const;

/**
 * As with the memory modes, the values are what is stored and sent, here as redactionMode.
 * UNCONFIRMED_OFF_MODES finds its entry by the value "off".
 */
const REDACTION_MODES = [
  {
    value: "strict",
    title: "Strict",
    note: "Hides the most: names, emails, passwords, account numbers and more. Names are found after a greeting or a title alone.",
  },
  { value: "balanced", title: "Balanced", note: "Hides passwords and common personal details." },
  {
    value: "off",
    title: "Off",
    note: "Messages reach the model exactly as you type them. Passwords and keys in files and memory that go along stay hidden. Private mode still hides personal details, and where your account's service answers, it hides passwords and keys.",
  },
] as const;

/**
 * The same choices in the same order, with another note for "off" alone. It stands in while
 * state.hidesOnlySecrets is set, so the text does not promise that messages go out untouched while
 * secrets are still being hidden. Built once on loading, so renders share one array.
 */
const UNCONFIRMED_OFF_MODES = REDACTION_MODES.map((mode) =>
  mode.value === "off"
    ? {
        ...mode,
        note: "Chosen in your account. Passwords and keys are still hidden, until you choose Off here too.",
      }
    : mode,
);

interface PlanesInput {
  state: PrivacyState;
  /**
   * Locks the controls of all three planes, so a second change can't be started from here while
   * one is under way.
   */
  busy: boolean;
  /**
   * Each control sends just the one field that it changes. The label opens the notice that the
   * parent shows afterwards: "Cloud memory" becomes "Cloud memory updated."
   */
  onUpdate(changes: Payload<"privacy.update">, label: string): void;
}

/**
 * Keeps no state: the controls show what state says, and a pick only calls onUpdate. A choice
 * therefore moves when the parent passes the new state, and after a failed update the old one
 * still shows. For memory, a reachable account may choose; signed out with "private" may choose
 * too, and sees that the mode was kept; signed out with "smart" is asked to sign in; an account
 * that is out of reach for another reason is locked.
 */
export function PrivacyPlanes({ state, busy, onUpdate }: PlanesInput) {
  // The counts are shown just while the account is available; otherwise the footer explains the
  // state of the account instead.
  const { localPrivateMode, cloudAvailable, counts } = state;
  // Private memory outlasts a session that has expired, and must not need an account to be left.
  const canChooseMemory =
    cloudAvailable || (state.cloudState === "signed-out" && state.cloudMode === "private");
  return (
    <div className="privacy-planes">
      <Plane number="01" caption="This computer" title="Stay on this device">
        <p className="privacy-plane__text">
          {localPrivateMode
            ? "This window lets nothing leave the computer. Memory and file access still work here. The web app goes on as before, and so do your account's routines and agents: they still reach vendors and web pages."
            : "Corvane can save memory to your account and use it on your other devices. It also asks model vendors, and syncs with your paired devices."}
        </p>
        <Switch
          // "Connected, off" would say the opposite.
          aria-label={`Stay on this device: ${localPrivateMode ? "Local only" : "Connected"}`}
          checked={localPrivateMode}
          disabled={busy}
          onChange={(on) => onUpdate({ localPrivateMode: on }, "This device")}
        >
          {localPrivateMode ? "Local only" : "Connected"}
        </Switch>
      </Plane>
      <Plane number="02" caption="Your Corvane account" title="How memory is saved" dimmed={!canChooseMemory}>
        <ChoiceList
          label="Cloud memory mode"
          value={state.cloudMode}
          options={CLOUD_MEMORY_MODES}
          disabled={!canChooseMemory || busy}
          onPick={(cloudMode) => onUpdate({ cloudMode }, "Cloud memory")}
        />
        <footer className="note">
          {cloudAvailable ? (
            <>
              <span>{counts.smart} smart</span>
              <span>{counts.private} private</span>
              <span title="Since Corvane was started. Nothing of them is kept.">
                {counts.incognito} incognito
              </span>
            </>
          ) : canChooseMemory ? (
            "Kept from your last session."
          ) : state.cloudState === "signed-out" ? (
            "Sign in to manage cloud memory."
          ) : (
            "Cloud controls are temporarily unavailable."
          )}
        </footer>
      </Plane>
      <Plane number="03" caption="Before a message reaches a model" title="Hide personal details">
        <ChoiceList
          label="Vendor redaction mode"
          value={state.redactionMode}
          options={state.hidesOnlySecrets ? UNCONFIRMED_OFF_MODES : REDACTION_MODES}
          disabled={busy}
          onPick={(redactionMode) => onUpdate({ redactionMode }, "Vendor redaction")}
        />
        <footer className="note">
          How long a model vendor keeps your messages depends on that vendor and your account with them.
        </footer>
      </Plane>
    </div>
  );
}

/**
 * The common frame of the three planes. It holds no logic, so what a plane contains is up to its
 * caller.
 */
function Plane({
  number,
  caption,
  title,
  dimmed = false,
  children,
}: {
  /**
   * Text and not a number, because the leading zero of "01" is shown.
   */
  number: string;
  caption: string;
  title: string;
  /**
   * Changes the look alone. The children stay usable unless the caller disables them as well, as
   * the memory plane does with its list.
   */
  dimmed?: boolean;
  children: ReactNode;
}) {
  return (
    <article className={cx("privacy-plane", dimmed && "privacy-plane--dimmed")}>
      <p className="note">
        <span className="privacy-plane__number">{number}</span> {caption}
      </p>
      <h3 className="named">{title}</h3>
      {children}
    </article>
  );
}
