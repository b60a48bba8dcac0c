/** Shows the stored recovery phrase, or walks through its backup. The words are forgotten when the block closes. */

import { useState } from "react";
import { AlertLine, Button, useAction } from "#ui/index.ts";
import { identityBridge } from "../../lib/bridge/index.ts";
import { useStepFocus } from "../../lib/focus.ts";
import { RecoveryPhraseReveal } from "../../onboarding/RecoveryPhraseReveal.tsx";
import { BACKUP_CHANGED } from "./useRecoveryBackedUp.ts";

/**
 * Moves between a closed state with one button and the open phrase. When there is no backup yet,
 * the button opens the phrase with verify set to true; afterwards it only shows it. Both ways
 * fetch the words at that moment.
 */
export function RecoveryPhraseBackup({ backedUp }: { backedUp: boolean | undefined }) {
  // The only place in this component that holds the words. Undefined means closed, so clearing it
  // also drops them.
  const [shown, setShown] = useState<{ phraseWords: string[]; verify: boolean }>();
  const { busy, error, run } = useAction();
  // Counts the closings, so that each one gives useStepFocus a value it has not had before. A
  // plain flag would stay the same from the second closing on. The 0 of the first render is turned
  // into undefined, since nothing has been closed yet.
  const [closings, setClosings] = useState(0);
  const block = useStepFocus<HTMLDivElement>(closings || undefined);
  const close = () => {
    setShown(undefined);
    setClosings((count) => count + 1);
  };

  // Also serves as the retry, which reads the words again and keeps the verify setting of the open
  // block.
  const reveal = (verify: boolean) =>
    void run(async () => {
      const { phraseWords } = await identityBridge.showRecoveryPhrase();
      setShown({ phraseWords, verify });
    });
  const confirm = () =>
    void run(async () => {
      // Comes first, so that a failure leaves the phrase open with the error below it and the
      // backup is not announced as done.
      await identityBridge.markRecoveryPhraseBackedUp();
      close();
      // Sent once the mark is stored, so whoever reads the flag in answer to this event finds the
      // new value.
      window.dispatchEvent(new Event(BACKUP_CHANGED));
    });

  // Undefined means that the flag is not known yet, and showing either text could be wrong. The
  // return has to stay below the hooks, which React needs to run in the same order on every
  // render.
  if (backedUp === undefined) return null;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would stand for a form
    <div ref={block} className="recovery-backup" role="group" aria-label="Recovery phrase">
      {shown ? (
        <RecoveryPhraseReveal
          phraseWords={shown.phraseWords}
          verify={shown.verify}
          shownAgainLater
          onConfirmed={confirm}
          onRetry={() => reveal(shown.verify)}
          onClose={close}
        />
      ) : (
        <>
          <h2 className="heading">Recovery phrase</h2>
          <p className="lead">
            {backedUp
              ? "Backed up."
              : "Not backed up. The recovery phrase is the only way to restore your identity and private data on a new computer."}
          </p>
          <p className="note">
            The phrase itself holds no conversations. It lets a new computer join your others, and opens an
            encrypted export: save one below now and then, and keep it elsewhere. It also has what you
            imported or captured on this computer. Library entries, projects, routines, whiteboards and rooms
            that you made without an account are in no export: copy their texts.
          </p>
          <Button disabled={busy} onClick={() => reveal(!backedUp)}>
            {backedUp ? "Show the recovery phrase" : "Back up the recovery phrase"}
          </Button>
        </>
      )}
      {error && <AlertLine>{error}</AlertLine>}
    </div>
  );
}
