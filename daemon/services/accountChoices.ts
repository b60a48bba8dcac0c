/**
 * The copy of the account's models and privacy modes, with the changes made here that it has not got yet laid over
 * it. `choicesSync.ts` keeps it in step; `choices.ts` and `privacy.ts` prefer it to this computer's own.
 */
import type { AccountChoices, SHARED_PREFERENCES } from "#common/api/settings/choices.ts";
import type { Documents } from "./documents.ts";

const COPY = "account-choices";

/** What may be changed while the account is out of reach. */
export type UnsentChoices = Partial<Pick<AccountChoices, keyof typeof SHARED_PREFERENCES>>;

interface Stored {
  /** Missing until the account has answered once. */
  readonly pulled?: AccountChoices | undefined;
  readonly unsent: UnsentChoices;
}

export type AccountChoicesCopy = ReturnType<typeof createAccountChoicesCopy>;

export function createAccountChoicesCopy(documents: Documents) {
  const listeners: (() => void)[] = [];
  let stored = documents.get<Stored>(COPY, { unsent: {} });

  return {
    /** A missing field leaves this computer's own choice in force. */
    inForce: (): Partial<AccountChoices> => ({ ...stored.pulled, ...stored.unsent }),
    read: (): Stored => stored,
    /** Writes only on a change, also against what a full disk has kept. */
    write({ pulled, unsent }: Stored): void {
      const known = [stored, documents.get<Stored>(COPY, { unsent: {} })];
      if (known.every((it) => JSON.stringify([pulled, unsent]) === JSON.stringify([it.pulled, it.unsent])))
        return;
      stored = { pulled, unsent };
      documents.set(COPY, stored);
      for (const listener of listeners) listener();
    },
    onChange: (listener: () => void): void => void listeners.push(listener),
  };
}
