/** The devices that share this identity: who is in, letting a new one join, and joining from here. */

import { type FormEvent, useEffect, useState } from "react";
import { PAIRING_CODE_MS } from "#common/periods.ts";
import { AlertLine, Button, StatusLine, TextField, useAction, useLoad } from "#ui/index.ts";
import { useSyncStatus } from "../../bars/useStatus.ts";
import { Answer } from "../../lib/Answer.tsx";
import { type Result, syncBridge } from "../../lib/bridge/index.ts";
import { FailureLine } from "../../lib/failureLine.tsx";
import { formatDateTime } from "../../lib/format.ts";
import { confirmed } from "../../lib/questions.ts";
import { useRecoveryBackedUp } from "./useRecoveryBackedUp.ts";

/**
 * Taken from the bridge's result, so it follows any change to what sync.listDevices returns.
 */
type Device = Result<"sync.listDevices">["devices"][number];

/**
 * Used twice: inside the question asked before a removal, and as a standing note under the list.
 * The wording has to read well in both places.
 */
const REMOVAL_NOTE =
  "Removing a device re-wraps the keys. That device stops receiving new changes immediately and cannot read anything written after now. If another one of yours is off, it hears of this once it meets one that knows, and shares with the removed one until then.";
/**
 * Speaks of "the list above", so it has to be drawn below the device list. It also quotes button
 * and page names from elsewhere in the app, which must change here when they change there.
 */
const GIVE_AWAY_NOTE =
  "Giving a computer away? What was imported or captured on it is on no other one: save it there first, with “Export encrypted”. Copy the texts of its library entries, projects, routines, whiteboards and rooms that you made without an account: no export has them, and no other device. Files from a computer that you no longer have are in its folder “Corvane” alone: copy them too. Open Corvane on it and on one that you keep. If the list above does not name both, pair them first: an account alone brings no private chats along. Wait until both say “Synchronized”: what was said on it and has not arrived by then goes with it. Then remove it here on the one that you keep. On the one that goes, sign out, press “Remove all local” on the Memory page, and erase the disk: until then its keys and your recovery phrase stay on it.";
/**
 * The notice after a removal sends the reader "below" for what else to do, and this is the text it
 * means. Keep it under that notice.
 */
const STOLEN_NOTE =
  "Was a computer stolen or lost? Removing it here does not sign it out of your account: it still shows the account's chats, new ones too, and can ask at your cost. In the web app, open Settings, Account, Security and devices, and press “Remove” beside it and beside each browser that was signed in on it: that browser reads the same chats, and can sign the computer in again. Also revoke the keys of model vendors that it had, at those vendors.";
/**
 * Counts the code without its spaces. The field accepts one character more, since "1234 5678" is 9
 * characters long. The submit button strips white space before it compares: "1234 5678" and
 * "12345678" both give 8 and pass, while nine digits without a space do not.
 */
const CODE_LENGTH = 8;

/** Why a device may be one that no longer exists. */
const DOUBTS = {
  unanswered:
    "It has not answered this computer since it joined. If it is on and your conversations are missing there, show a pairing code on it and type it here. If it no longer exists, remove it.",
  replaced:
    "Another device of this name joined later, and this one has not answered since. If it is the same computer, remove this entry.",
};

/**
 * Combines three flows that share one device list: removing a device, approving a new one by its
 * code, and showing this computer's code so that another device can approve it. Each has its own
 * action for its error, and each change to the devices ends with a reload of the list. Bridge
 * events cover what happens on the other device, such as a request to join or a completed
 * approval.
 */
export function DevicesSection({ recoveryPhraseBackedUp }: { recoveryPhraseBackedUp?: boolean }) {
  const ownFlag = useRecoveryBackedUp();
  // The prop wins whenever it is given, even as false, because ?? passes over only null and
  // undefined. With a prop of false and an own flag of true, the result is false.
  const backedUp = recoveryPhraseBackedUp ?? ownFlag;
  // Only a definite false blocks pairing. While the flag is still undefined the controls stay
  // usable and no warning appears, so the warning does not flash up during loading.
  const blocked = backedUp === false;
  const status = useSyncStatus();
  // The sync status serves as the revision of the list, so the devices shown keep up with what the
  // status reports.
  const devices = useLoad(syncBridge.listDevices, { revision: status });
  // Each answer stands at the button that asked for it: the section is higher than the window.
  const removal = useAction();
  const approval = useAction();
  const joining = useAction();
  // One running action disables the buttons of all three flows, so a removal and a pairing cannot
  // be started from here at the same time.
  const busy = removal.busy || approval.busy || joining.busy;
  // Message of a finished pairing, shared by both directions: this computer approved another one,
  // or was approved itself. An empty string means no message, as it does for notice and ownCode.
  const [paired, setPaired] = useState("");
  const [notice, setNotice] = useState("");
  const [typedCode, setTypedCode] = useState("");
  // Filled by showOwnCode and emptied once this device has been approved. Every change restarts
  // the effect that watches the code's age.
  const [ownCode, setOwnCode] = useState("");
  const [isCodeOld, setCodeOld] = useState(false);
  const { reload } = devices;
  // More than one entry is needed, because the list can hold this computer too. One entry gives
  // false, two give true, and a list that has not loaded counts as 0. A removed device never
  // counts as paired, however many entries it still has.
  const isPaired = !status.removed && (devices.data?.devices.length ?? 0) > 1;
  // Ignored while the list has an error, since the data may then come from an earlier read and
  // name a device that is no longer asking.
  const asking = devices.error ? undefined : devices.data?.asking;

  // Listens for pairing events for as long as the section is mounted. A request only reloads the
  // list, whose answer carries the name of the asking device.
  useEffect(() => {
    const stopRequests = syncBridge.onPairingRequested(() => void reload());
    const stopCompletions = syncBridge.onPairingCompleted(() => {
      // The code has done its work, so it is taken off the screen. This also ends the timer that
      // watches its age.
      setOwnCode("");
      setPaired("This device was approved and your vaults arrived.");
      void reload();
    });
    // Both subscriptions have to end here. One left behind would keep calling an old reload after
    // the section closed or the effect ran again.
    return () => {
      stopRequests();
      stopCompletions();
    };
  }, [reload]);

  // By the clock: the computer may sleep meanwhile, and timers with it.
  useEffect(() => {
    // A new code starts as valid. Without this reset, a code that follows an expired one would be
    // shown as expired until the next tick, up to five seconds later.
    setCodeOld(false);
    if (!ownCode) return;
    // The age counts from the moment the code reached this component, not from a time sent along
    // with it.
    const shownAt = Date.now();
    // Compares afresh on each tick, so after sleep the first tick already sees the full time that
    // has passed. The change to the expired text can come about five seconds late.
    const watch = setInterval(() => setCodeOld(Date.now() - shownAt >= PAIRING_CODE_MS), 5_000);
    // Runs when the code changes as well as on unmount, so only one interval exists at a time.
    return () => clearInterval(watch);
  }, [ownCode]);

  // Asks first, then revokes the device and reloads the list. The section's removal error stands
  // at the top of the list, beside any load error.
  const remove = async (device: Device) => {
    // Asked outside removal.run, so the buttons are not marked busy while the question is open,
    // and declining leaves an earlier notice as it was.
    if (!(await confirmed(`Remove ${device.label}? ${REMOVAL_NOTE}`, "Remove"))) return;
    // Clears the message about an earlier removal, which would otherwise stand next to the error
    // if this one fails.
    setNotice("");
    void removal.run(async () => {
      await syncBridge.revokeDevice(device.deviceId);
      // Set before the reload, so the removal is reported even when reading the list afterwards is
      // slow or fails.
      setNotice(
        `${device.label} was removed. Your devices send it nothing more once they have heard of it. If it was stolen or lost, read below what else to do.`,
      );
      await reload();
    });
  };

  // Approves the device whose code was typed. It clears the last success first, so that an error
  // never appears together with an older "approved" message.
  const approve = (event: FormEvent) => {
    event.preventDefault();
    setPaired("");
    void approval.run(async () => {
      // The code goes out as typed, with any space in it. Only the check on the button strips
      // white space, so pairDevice has to accept both forms.
      await syncBridge.pairDevice(typedCode);
      // Emptied only after success. After a failure the code stays in the field and can be
      // corrected.
      setTypedCode("");
      setPaired("The device was approved. Its keys were created for it and your vaults are on their way.");
      await reload();
    });
  };

  // Fetches a code for this computer and stores it, which starts the expiry effect. If the request
  // fails, a code shown earlier stays where it is, with the error above it.
  const showOwnCode = () =>
    void joining.run(async () => {
      const { displayCode } = await syncBridge.requestPairing();
      setOwnCode(displayCode);
    });

  return (
    <section className="devices" aria-label="Devices">
      <h2 className="heading">Devices</h2>
      <FailureLine action={removal.error} load={devices} />
      {status.removed && (
        <AlertLine>
          Another of your devices removed this one, or joined other computers without it. What was here stays;
          what is written since then can't be opened here. To come back, show a pairing code below and type it
          on a device that you still use.
        </AlertLine>
      )}
      {status.diskFull && (
        <AlertLine>
          The disk is full, so not all of your other devices' conversations are here. Free some space, and the
          rest comes by itself.
        </AlertLine>
      )}
      {devices.data?.isCopy && !status.removed && (
        <StatusLine>
          This computer got its data from another one's disk, so it counts as a device of its own. To use both
          together, show a pairing code below and type it on the other one.
        </StatusLine>
      )}
      {notice && !status.removed && <StatusLine onDismiss={() => setNotice("")}>{notice}</StatusLine>}
      <ul className="ruled-list">
        {(devices.error ? [] : devices.data?.devices)?.map((device) => (
          <li key={device.deviceId}>
            <div>
              <strong>{device.label}</strong>
              {device.lastSeenAt && <small>Last seen {formatDateTime(device.lastSeenAt)}</small>}
              {!device.lastSeenAt && !device.doubt && <small>Not seen yet</small>}
              {device.doubt && <p className="note">{DOUBTS[device.doubt]}</p>}
            </div>
            {!device.label.endsWith("(this device)") && (
              <Button variant="quiet" small disabled={busy} onClick={() => remove(device)}>
                Remove this device
              </Button>
            )}
          </li>
        ))}
      </ul>
      {devices.data?.unreached && !devices.error && !status.removed && (
        <p role="status">{devices.data.unreached}</p>
      )}
      <p className="note">{REMOVAL_NOTE}</p>
      <p className="note">{STOLEN_NOTE}</p>
      <p className="note">{GIVE_AWAY_NOTE}</p>
      {blocked && <StatusLine>Back up your recovery phrase before adding another device.</StatusLine>}
      <div className="pairing">
        <form className="stack" onSubmit={approve}>
          <h3 className="heading">Add a device that is in front of you</h3>
          {asking !== undefined && (
            <p role="status">
              A device named {asking} is asking to join
              {devices.data?.clocksDiffer
                ? ", but its clock and this one's are more than ten minutes apart. Set the right time on both, and show a new code on it."
                : ". Type the code shown on it to approve. Nothing is shared until you do."}
            </p>
          )}
          <TextField
            label="Code shown on the new device"
            inputMode="numeric"
            autoComplete="off"
            maxLength={CODE_LENGTH + 1}
            placeholder="1234 5678"
            face="code"
            disabled={blocked}
            value={typedCode}
            onChange={(event) => setTypedCode(event.target.value)}
          />
          <div>
            <Button
              type="submit"
              disabled={busy || blocked || typedCode.replace(/\s/g, "").length !== CODE_LENGTH}
            >
              Approve this device
            </Button>
          </div>
          {approval.error && (
            <Answer>
              <AlertLine>{approval.error}</AlertLine>
            </Answer>
          )}
        </form>
        <div className="stack">
          <h3 className="heading">This is the new device</h3>
          <p>
            {isPaired
              ? "This device is paired already. For a new one, show the code there and type it here: the other way round, the devices that you have now would have to be paired again."
              : "After restoring your identity from the recovery phrase, show a code here and type it on a device you already use."}
          </p>
          <div>
            <Button disabled={busy || blocked} onClick={showOwnCode}>
              Show my pairing code
            </Button>
          </div>
          {joining.error && (
            <Answer>
              <AlertLine>{joining.error}</AlertLine>
            </Answer>
          )}
          {ownCode && (
            <Answer>
              {isCodeOld ? (
                <p role="status">Your pairing code was valid for ten minutes. Show a new one.</p>
              ) : (
                <p role="status">
                  Type <strong className="pairing__code">{ownCode}</strong> on your other device. It stays
                  valid for ten minutes.
                </p>
              )}
            </Answer>
          )}
        </div>
      </div>
      {paired && !status.removed && (
        <Answer>
          <StatusLine onDismiss={() => setPaired("")}>{paired}</StatusLine>
        </Answer>
      )}
    </section>
  );
}
