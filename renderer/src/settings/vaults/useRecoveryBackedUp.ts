/** Whether the recovery phrase has been backed up; undefined until that is known. */
import { useEffect, useState } from "react";
import { identityBridge } from "../../lib/bridge/index.ts";

/**
 * Window event on which every mounted use of the hook reads the status again.
 */
export const BACKUP_CHANGED = "corvane:recovery-backup-changed";

export function useRecoveryBackedUp(): boolean | undefined {
  const [backedUp, setBackedUp] = useState<boolean>();
  useEffect(() => {
    // Keeps an answer that arrives after unmounting from setting state.
    let gone = false;
    // A failed read goes back to undefined, not false, so callers that compare with `false` do not
    // warn on a mere failure.
    const read = () =>
      identityBridge.getIdentityStatus().then(
        ({ recoveryPhraseBackedUp }) => !gone && setBackedUp(recoveryPhraseBackedUp),
        () => !gone && setBackedUp(undefined),
      );
    void read();
    window.addEventListener(BACKUP_CHANGED, read);
    return () => {
      gone = true;
      window.removeEventListener(BACKUP_CHANGED, read);
    };
  }, []);
  return backedUp;
}
