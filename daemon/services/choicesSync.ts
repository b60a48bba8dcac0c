/** Keeps the copy of the account's models and privacy modes in step, and takes changes to the account. */
import { isDeepStrictEqual } from "node:util";
import type { AccountChoices, ChoicesChange } from "#common/api/settings/choices.ts";
import { REDACTION_MODES } from "#common/vocabulary.ts";
import { refuseCommand } from "#node/commands.ts";
import { createKeyedQueue } from "#node/queue.ts";
import type { AccountChoicesCopy, UnsentChoices } from "./accountChoices.ts";
import type { AccountService } from "./accountService.ts";
import type { AccountSync } from "./accountSync.ts";
import type { Choices } from "./choices.ts";
import type { Privacy } from "./privacy.ts";
import type { Session } from "./session.ts";
import { waitAtMost } from "./waitAtMost.ts";

type Field = keyof UnsentChoices;

const QUEUE = "choices";
/** After this long the window gets the copy. */
const READ_PATIENCE_MS = 500;
const WRITE_PATIENCE_MS = 3_000;

/** The weakest first. */
const PROTECTION: Partial<Record<Field, readonly unknown[]>> = {
  default_privacy_mode: ["smart", "private"],
  pseudonymizer_mode: REDACTION_MODES,
};

const protectsMore = (field: Field, one: unknown, other: unknown): boolean =>
  (PROTECTION[field]?.indexOf(one) ?? 0) > (PROTECTION[field]?.indexOf(other) ?? 0);

export type ChoicesSync = ReturnType<typeof createChoicesSync>;

export function createChoicesSync(options: {
  copy: AccountChoicesCopy;
  session: Pick<Session, "status" | "isSignedOut" | "isSigningOut">;
  privacy: Pick<Privacy, "keepStricterModes">;
  choices: Pick<Choices, "selectOwn">;
  accountService: Pick<AccountService, "ask">;
  accountSync: Pick<AccountSync, "addStep">;
}) {
  const { copy, session, privacy, choices, accountService, accountSync } = options;
  const queue = createKeyedQueue();
  let accountsLeft = 0;
  let wasReached = false;

  /** A waiting change gives way when the account's choice has changed meanwhile, unless it protects more. */
  function adopt(next: AccountChoices, sent: ChoicesChange): void {
    const { pulled, unsent } = copy.read();
    const stillWaits = (field: Field) => {
      if (isDeepStrictEqual(unsent[field], next[field])) return false;
      const isChangedThere = pulled && !(field in sent) && !isDeepStrictEqual(pulled[field], next[field]);
      return !isChangedThere || protectsMore(field, unsent[field], next[field]);
    };
    const waiting = Object.entries(unsent).filter(([field]) => stillWaits(field as Field));
    copy.write({ pulled: next, unsent: Object.fromEntries(waiting) });
  }

  /** Without a change it only reads. */
  async function exchange(leftBefore: number, change?: ChoicesChange): Promise<void> {
    try {
      // It may have waited for its turn while the account changed.
      if (accountsLeft !== leftBefore) throw refuseCommand("SIGNED_OUT", "Sign in to Corvane first.");
      const reply = await (change
        ? accountService.ask("PATCH /v1/account/choices", { body: change })
        : accountService.ask("GET /v1/account/choices"));
      if (!Array.isArray(reply.favorite_models))
        throw refuseCommand("CLOUD_REFUSED", "The service sent no choices.");
      wasReached = true;
      adopt(reply, change ?? {});
    } catch (failure) {
      wasReached = false;
      throw failure;
    }
  }

  const hasUnsent = () => Object.keys(copy.read().unsent).length > 0;

  /** Fails with the reason when the account is out of reach, and then changes nothing. */
  function send(change: ChoicesChange): Promise<void> {
    const leftBefore = accountsLeft;
    return queue.run(QUEUE, () => exchange(leftBefore, change));
  }

  const sync = () =>
    queue.run(QUEUE, async () => {
      await exchange(accountsLeft);
      if (hasUnsent()) await exchange(accountsLeft, copy.read().unsent);
    });

  accountSync.addStep({
    name: "preferences",
    run: sync,
    forget() {
      accountsLeft++;
      wasReached = false;
      // A session that ends by itself must not weaken the protection behind the user's back, nor bring in a vendor.
      if (!session.isSigningOut()) {
        privacy.keepStricterModes();
        const { default_model: model } = copy.inForce();
        if (model?.vendor === "ollama") choices.selectOwn({ vendor: "ollama", modelId: model.model_id });
      }
      copy.write({ unsent: {} });
    },
  });

  return {
    send,
    /** Fails when the account's choices can't be read. */
    sync,
    refresh: () => waitAtMost(READ_PATIENCE_MS, sync()),
    /** Whether the account answered the last time, and has every change made here. */
    isInStep: (): boolean => wasReached && !hasUnsent(),
    hasUnsentPrivacy: (): boolean => Object.keys(PROTECTION).some((field) => field in copy.read().unsent),

    /** Whether the choices are an account's. The copy holds while the credential store is still locked, too. */
    async followsAccount(): Promise<boolean> {
      const { authenticated } = await session.status();
      return authenticated || (!session.isSignedOut() && copy.read().pulled !== undefined);
    },

    /** Holds here at once. What does not reach the account now is sent by a later pass. */
    async change(change: UnsentChoices): Promise<void> {
      const { pulled, unsent } = copy.read();
      copy.write({ pulled, unsent: { ...unsent, ...change } });
      await waitAtMost(WRITE_PATIENCE_MS, send(change));
    },

    /** Before a model is chosen in the account by other means: one that is still on its way would take its place. */
    waitForChanges: () =>
      waitAtMost(
        WRITE_PATIENCE_MS,
        queue.run(QUEUE, async () => {}),
      ),
    /** For a model that was chosen in the account by other means. */
    dropUnsentModel(): void {
      const { default_model: _, ...unsent } = copy.read().unsent;
      copy.write({ ...copy.read(), unsent });
    },
  };
}
