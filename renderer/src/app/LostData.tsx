/** Tells that this computer's data could not be read, and lets the user choose the privacy settings anew. */
import { useState } from "react";
import { AlertLine, Button, Dialog, useAction } from "#ui/index.ts";
import { type Payload, type PrivacyState, privacyBridge } from "../lib/bridge/index.ts";

const REDACTION = { strict: "Strict", balanced: "Balanced", off: "Off" } as const;
/**
 * The settings from before the loss, in the case where they are known.
 */
type Settings = NonNullable<PrivacyState["earlier"]>;

/**
 * Smart mode that isn't local, with balanced redaction, reads "Connected, Smart memory, redaction
 * Balanced".
 */
const settingsText = ({ localPrivateMode, cloudMode, redactionMode }: Settings) =>
  `${localPrivateMode ? "Local only" : "Connected"}, ${cloudMode === "smart" ? "Smart" : "Private"} memory, redaction ${REDACTION[redactionMode]}`;

export function LostData({
  state,
  onChanged,
}: {
  state: PrivacyState | undefined;
  onChanged(state: PrivacyState): void;
}) {
  // Kept only in this component, so "Decide later" lasts until it is mounted anew. Both hooks
  // stand before the early return, because React needs the same hooks at each drawing.
  const [hidden, setHidden] = useState(false);
  const choice = useAction();
  // The state is undefined while it loads, and has no dataSetAside when nothing was lost; neither
  // case opens the dialog.
  if (!state?.dataSetAside || hidden) return null;
  const { dataSetAside, earlier } = state;
  // The state that the update returns goes up to the owner, and comes back as a prop. The dialog
  // isn't hidden here: it goes once that state no longer has dataSetAside. If the update fails,
  // onChanged isn't called, and the dialog stays open for another try.
  const choose = (settings: Payload<"privacy.update">) =>
    void choice.run(async () => onChanged(await privacyBridge.update(settings)));

  // Staying local is offered in any case, the earlier settings only where they could be had. Both
  // buttons are disabled while a choice is being saved, so that two updates can't overlap.
  return (
    <Dialog
      open
      // The strict settings stay, and the next start asks again.
      onOpenChange={() => setHidden(true)}
      title="This computer's data could not be read"
      description="Corvane has begun anew. Your privacy settings were lost too, so nothing leaves this computer until you choose."
      closeLabel="Decide later"
      foot={
        <>
          <Button disabled={choice.busy} onClick={() => choose({ localPrivateMode: true })}>
            Stay local only
          </Button>
          {earlier && (
            <Button variant="primary" disabled={choice.busy} onClick={() => choose(earlier)}>
              Use my earlier settings
            </Button>
          )}
        </>
      }
    >
      <div className="lost-data">
        {earlier && <p>Your earlier settings: {settingsText(earlier)}.</p>}
        <p>
          Projects, routines, library entries, rooms, whiteboards, the history and what was imported on this
          computer are empty. Nothing was deleted: the old file is kept, and a tool that repairs SQLite
          databases may read it.
        </p>
        <pre>{dataSetAside}</pre>
        <p>
          What your account holds comes back by itself once you are connected and signed in. Private chats,
          files that you have added and your keys were stored elsewhere, and are still there.
        </p>
        {choice.error && <AlertLine>{choice.error}</AlertLine>}
      </div>
    </Dialog>
  );
}
