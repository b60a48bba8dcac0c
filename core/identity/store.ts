/**
 * The device identity from its creation to its discarding. The state file says which phase the identity is in
 * and holds no secret; keys and words lie in the credential store under the identity's fingerprint.
 */
import { readFileSync } from "node:fs";
import { asRecord, parseJson } from "#common/normalise.ts";
import { isMissing, setAside, writeOwnerFile } from "#node/ownerFiles.ts";
import { createKeyedQueue } from "#node/queue.ts";
import { recoveryKeysFromIdentity } from "../vault/crypto.ts";
import { createDeviceAttestationClaim } from "./attestation.ts";
import { type AttestationClient, createUnavailableApiClient } from "./corvaneApiClient.ts";
import {
  describePhraseFault,
  generateMnemonic,
  identityFromMnemonic,
  isValidMnemonic,
  normalisePhrase,
  signMessage,
} from "./crypto.ts";
import { IdentityError } from "./errors.ts";
import { createInMemoryKeystore } from "./keystore.ts";
import type { IdentityStatus, IdentityStore, Keystore } from "./types.ts";

/**
 * The object that is written to the state file as JSON. What is read back is not checked field by
 * field, so readers have to cope with missing values.
 */
interface IdentityState {
  accountType: IdentityStatus["accountType"];
  attestationStatus: IdentityStatus["attestationStatus"];
  /**
   * The public key as hex. It is also the ending of the identity's keystore accounts, as in
   * "secretkey:<fingerprint>".
   */
  fingerprint?: string;
  /** False while the user has yet to write the words down; files of early builds lack it. */
  recoveryPhraseConfirmed?: boolean;
  /**
   * Read it through isBackedUp, which settles what a missing value means.
   */
  recoveryPhraseBackedUp?: boolean;
  /**
   * Set by attestEmail; unlinkEmail drops it by writing a state without it.
   */
  attestedEmail?: string;
}

/**
 * Shared by all stores, so it must not be modified. States are replaced by new objects, which is
 * also what lets allOrNothing detect a change by comparing references.
 */
const EMPTY_STATE: IdentityState = { accountType: "none", attestationStatus: "none" };

/**
 * A stored boolean decides. Without one the account type does: "anonymous" gives true,
 * "email-linked" gives false.
 */
const isBackedUp = ({ recoveryPhraseBackedUp, accountType }: IdentityState) =>
  typeof recoveryPhraseBackedUp === "boolean" ? recoveryPhraseBackedUp : accountType === "anonymous";

/** The 24 words, or undefined when the text is no valid phrase. */
const wordsOf = (phrase: string | null) =>
  isValidMnemonic(phrase) ? normalisePhrase(phrase).split(" ") : undefined;

/**
 * The text names words by position, so the error can be shown or logged without giving away the
 * phrase.
 */
const invalidPhrase = (phrase: unknown) =>
  new IdentityError(
    "INVALID_RECOVERY_PHRASE",
    `That recovery phrase is not valid. ${describePhraseFault(phrase)}`,
  );

export interface IdentityStoreOptions {
  keystore?: Keystore;
  apiClient?: AttestationClient;
  /** Without a path the state is forgotten at the end of the process. */
  statePath?: string;
  /**
   * Has to resolve after the text is stored and reject when it isn't, since save adopts the new
   * state on its success.
   */
  stateWriter?: (path: string, text: string) => Promise<void>;
  /** Whether other devices share this one's vaults under the identity. Without an answer it is taken to be so. */
  isPaired?: () => Promise<boolean>;
}

/**
 * Builds a store around one state in memory, one keystore and one queue. Operations that write go
 * through change; most reads answer at once from the current state and the keystore. Called
 * without options, it keeps nothing beyond the process.
 */
export function createIdentityStore({
  keystore = createInMemoryKeystore(),
  apiClient = createUnavailableApiClient(),
  statePath,
  stateWriter = writeOwnerFile,
  isPaired = async () => true,
}: IdentityStoreOptions = {}): IdentityStore {
  let state = EMPTY_STATE;
  /** A file that is there but can't be read now must not be taken for "no identity" and be replaced. */
  let unread = statePath !== undefined;

  // Reads the file until that has worked once, and does nothing afterwards. A failure leaves
  // unread set, so the next change tries again instead of working on an empty state.
  function load(): void {
    if (!unread || statePath === undefined) return;
    let text = "{}";
    try {
      text = readFileSync(statePath, "utf8");
    } catch (failure) {
      // A file that doesn't exist leaves the text at "{}", which becomes the empty state. Other
      // failures, such as a refused permission, go to the caller.
      if (!isMissing(failure)) throw failure;
    }
    const stored = parseJson(text);
    // Text that is no JSON is moved away before anything is saved, or the next save would
    // overwrite it.
    if (stored === undefined) setAside(statePath);
    state = { ...EMPTY_STATE, ...asRecord(stored) };
    unread = false;
  }

  // The file comes first: when the writer fails, the state in memory is still the old one and
  // matches the disk.
  async function save(next: IdentityState): Promise<void> {
    if (statePath !== undefined) await stateWriter(statePath, JSON.stringify(next));
    state = next;
  }

  const queue = createKeyedQueue();
  /** Changes run one after another, each on the state that the earlier one left. */
  const change = <T>(task: () => Promise<T>): Promise<T> =>
    queue.run("identity", () => {
      // Inside the queue, so a file that still can't be read rejects this change before its task
      // has touched a secret.
      load();
      return task();
    });

  // Null means that there is no identity or no key for it; a rejection means that the credential
  // store couldn't say. Callers depend on that difference.
  const secretKey = async (): Promise<string | null> =>
    state.fingerprint === undefined ? null : keystore.getSecret(`secretkey:${state.fingerprint}`);
  const hasSecretKey = async (): Promise<boolean> => typeof (await secretKey()) === "string";
  // For showing and for use, a keystore that can't answer counts as not configured; compare
  // exists, which passes the rejection on. Comparing with false lets files through that lack the
  // confirmation.
  const isConfigured = async (): Promise<boolean> =>
    state.accountType !== "none" &&
    state.recoveryPhraseConfirmed !== false &&
    (await hasSecretKey().catch(() => false));
  /** A credential store that can't answer ends the operation: a second identity would replace the first. */
  const exists = async () => state.accountType !== "none" && (await hasSecretKey());

  /**
   * The vaults open with the device's keys and not with the identity's, so a device that is paired with no other one
   * loses nothing with its identity. Until the words of a new one are written down, its own ceremony goes on.
   */
  const canRestore = async () =>
    !(await exists()) || (state.recoveryPhraseConfirmed !== false && !(await isPaired()));

  // Admits a finished identity with a readable key, so a pending one is refused here as well.
  async function usableFingerprint(): Promise<string> {
    if (state.fingerprint !== undefined && (await isConfigured())) return state.fingerprint;
    throw new IdentityError("NO_IDENTITY", "There is no identity on this device.");
  }

  // The secrets go in before the state that points to them. If a step fails, some entries remain
  // under a fingerprint that the state doesn't name, and the identity in use is untouched. Must
  // run inside change.
  async function persistNewIdentity(
    phrase: string,
    { silent, backedUp }: { silent: boolean; backedUp: boolean },
  ): Promise<string> {
    const keys = identityFromMnemonic(phrase);
    const fingerprint = keys.publicKey;
    await keystore.setSecret(`secretkey:${fingerprint}`, keys.secretKey);
    await keystore.setSecret(`phrase:${fingerprint}`, phrase);
    // A ceremony also needs the words for revealing and an entry that repeats the fingerprint;
    // confirming and discarding both demand the latter.
    if (!silent) {
      await keystore.setSecret(`pending-reveal:${fingerprint}`, phrase);
      await keystore.setSecret(`pending-identity:${fingerprint}`, fingerprint);
    }
    // A complete new state and no spread of the old one, so a linked e-mail doesn't pass to the
    // new identity. With silent false, the confirmation is false, which marks it as pending.
    await save({
      accountType: "anonymous",
      attestationStatus: "none",
      fingerprint,
      recoveryPhraseConfirmed: silent,
      recoveryPhraseBackedUp: backedUp,
    });
    return fingerprint;
  }

  /** Runs the steps; when one fails, the state and the secrets go back to what they were. */
  async function allOrNothing(
    secrets: [account: string, value: string | null][],
    steps: () => Promise<void>,
  ) {
    // The reference is enough as a backup, because save puts a new object in place and doesn't
    // alter this one.
    const earlier = state;
    try {
      await steps();
    } catch (failure) {
      // A null value was absent beforehand and the steps just delete, so there is nothing to write
      // back for it.
      const back = secrets.map(([account, value]) =>
        value === null ? undefined : keystore.setSecret(account, value),
      );
      // allSettled lets each repair run even if another fails, and keeps their errors from hiding
      // the first one. The file is rewritten only if the steps got as far as saving.
      await Promise.allSettled([state === earlier ? undefined : save(earlier), ...back]);
      // Also needed when saving the earlier state failed: memory returns to it in any case.
      state = earlier;
      throw failure;
    }
  }

  // An undefined confirmation is not pending; otherwise files of early builds would reopen a
  // ceremony that has no entries.
  const pendingFingerprint = () => (state.recoveryPhraseConfirmed === false ? state.fingerprint : undefined);

  // Reads such as getStatus don't load the file themselves, so it has to happen before the store
  // is handed out.
  try {
    load();
  } catch {
    // Read again by the next change, which then reports it.
  }

  return {
    async getStatus() {
      const { accountType, attestationStatus, recoveryPhraseConfirmed, fingerprint, attestedEmail } = state;
      return {
        configured: await isConfigured(),
        accountType,
        attestationStatus: attestationStatus ?? "none",
        recoveryPhrasePending: recoveryPhraseConfirmed === false,
        recoveryPhraseBackedUp: isBackedUp(state),
        ...(fingerprint !== undefined && { fingerprint }),
        ...(attestedEmail !== undefined && { attestedEmail }),
      };
    },

    getPublicKey: async () => ((await isConfigured()) ? (state.fingerprint ?? null) : null),

    // Doesn't ask for a confirmed identity, so signing works while the words are still to be
    // written down.
    async signChallenge(message) {
      // The fingerprint and the account of the key are both taken from the state before the first
      // wait, so a change running meanwhile can't pair one identity's name with another's key.
      const { fingerprint } = state;
      const key = await secretKey();
      if (fingerprint === undefined || typeof key !== "string") {
        throw new IdentityError("NO_IDENTITY", "There is no identity on this device to sign with.");
      }
      return { publicKey: fingerprint, signature: signMessage(message, key) };
    },

    createSilent: () =>
      change(async () => {
        // A pending identity is returned too. A state whose key is gone falls through and gets a
        // new identity, while a keystore that rejects ends the call.
        if (state.fingerprint !== undefined && (await exists())) {
          return { fingerprint: state.fingerprint, created: false };
        }
        const fingerprint = await persistNewIdentity(generateMnemonic(), { silent: true, backedUp: false });
        return { fingerprint, created: true };
      }),

    async showRecoveryPhrase() {
      // Uses the lasting copy, which silent, restored and confirmed identities have alike.
      const phraseWords = wordsOf(await keystore.getSecret(`phrase:${await usableFingerprint()}`));
      if (phraseWords !== undefined) return { phraseWords };
      throw new IdentityError(
        "RECOVERY_PHRASE_NOT_AVAILABLE",
        "The recovery phrase for this identity is not stored on this device.",
      );
    },

    markRecoveryPhraseBackedUp: () =>
      change(async () => {
        await usableFingerprint();
        await save({ ...state, recoveryPhraseBackedUp: true });
        return { backedUp: true };
      }),

    createAnonymous: ({ acknowledgedNoRecovery }) =>
      change(async () => {
        // Compared with true itself, so a truthy value from an untyped caller is no consent.
        if (acknowledgedNoRecovery !== true) {
          throw new IdentityError(
            "NOT_ACKNOWLEDGED",
            "You must confirm you understand there is no password reset before a new identity can be created.",
          );
        }
        if (await exists()) {
          throw new IdentityError(
            "ALREADY_CONFIGURED",
            "This device already has an identity. Restoring or replacing it is not done through this action.",
          );
        }
        const fingerprint = await persistNewIdentity(generateMnemonic(), { silent: false, backedUp: false });
        return { fingerprint, recoveryPhraseIssued: true };
      }),

    async revealRecoveryPhrase() {
      // Deletes nothing, so the words can be shown again, even after a restart, until they are
      // confirmed or discarded.
      const fingerprint = pendingFingerprint();
      if (fingerprint === undefined) {
        throw new IdentityError(
          "RECOVERY_PHRASE_NOT_AVAILABLE",
          "This identity’s recovery phrase has already been shown, or no new identity was created on this device.",
        );
      }
      const phrase = await keystore.getSecret(`pending-reveal:${fingerprint}`);
      if (typeof phrase !== "string") {
        throw new IdentityError(
          "RECOVERY_PHRASE_NOT_AVAILABLE",
          "The pending recovery phrase is no longer available.",
        );
      }
      const phraseWords = wordsOf(phrase);
      if (phraseWords !== undefined) return { phraseWords };
      throw new IdentityError(
        "INVALID_PENDING_RECOVERY_PHRASE",
        "The pending recovery phrase is incomplete or invalid.",
      );
    },

    confirmRecoveryPhrase: () =>
      change(async () => {
        const fingerprint = pendingFingerprint();
        if (fingerprint === undefined) {
          throw new IdentityError(
            "RECOVERY_PHRASE_NOT_AVAILABLE",
            "This identity has no recovery phrase awaiting confirmation.",
          );
        }
        const reveal = `pending-reveal:${fingerprint}`;
        const evidence = `pending-identity:${fingerprint}`;
        const phrase = await keystore.getSecret(reveal);
        // Both entries must still be intact. Otherwise the ceremony would be closed, and the
        // phrase marked as backed up, with no words left to show.
        if (!isValidMnemonic(phrase) || (await keystore.getSecret(evidence)) !== fingerprint) {
          throw new IdentityError(
            "RECOVERY_PHRASE_NOT_AVAILABLE",
            "The pending recovery phrase is no longer available.",
          );
        }
        // Kept with their values, so that allOrNothing can write back what was deleted before a
        // failure.
        const secrets: [string, string][] = [
          [reveal, phrase],
          [evidence, fingerprint],
        ];
        await allOrNothing(secrets, async () => {
          // Saved first: a crash in between leaves spare entries, never a ceremony that nothing can end.
          await save({ ...state, recoveryPhraseConfirmed: true, recoveryPhraseBackedUp: true });
          for (const [account] of secrets) await keystore.deleteSecret(account);
        });
        return { confirmed: true };
      }),

    discardPendingIdentity: ({ acknowledgedPermanentLoss }) =>
      change(async () => {
        if (acknowledgedPermanentLoss !== true) {
          throw new IdentityError(
            "NOT_ACKNOWLEDGED",
            "You must confirm that this pending identity will be permanently discarded.",
          );
        }
        const fingerprint = pendingFingerprint();
        if (fingerprint === undefined) {
          throw new IdentityError("NO_PENDING_IDENTITY", "There is no unconfirmed identity to discard.");
        }
        const evidence = `pending-identity:${fingerprint}`;
        // Checked before the first deletion: without matching evidence the secrets stay as they
        // are.
        if ((await keystore.getSecret(evidence)) !== fingerprint) {
          throw new IdentityError(
            "NO_PENDING_IDENTITY",
            "Secure pending-identity evidence is not available.",
          );
        }
        // The evidence is left out of this list on purpose, as it is deleted separately after the
        // state is saved.
        const accounts = ["pending-reveal", "phrase", "secretkey"].map((kind) => `${kind}:${fingerprint}`);
        // The values have to be read before anything is deleted, for they are what a failed
        // discard restores. One that is already gone reads as null and stays gone.
        const secrets = await Promise.all(
          accounts.map(
            async (account): Promise<[string, string | null]> => [account, await keystore.getSecret(account)],
          ),
        );
        await allOrNothing([...secrets, [evidence, fingerprint]], async () => {
          for (const account of accounts) await keystore.deleteSecret(account);
          await save(EMPTY_STATE);
          // The evidence goes last: until then a crash leaves an identity that can still be discarded.
          await keystore.deleteSecret(evidence);
        });
        return { discarded: true };
      }),

    // Queued like a change, so it waits for one that is running and rejects if the state file
    // can't be read.
    canRestore: () => change(async () => ({ possible: await canRestore() })),

    restoreFromRecoveryPhrase: ({ candidateRecoveryPhrase }) =>
      change(async () => {
        // Comes before the check for an identity, so a mistyped phrase is reported as such even on
        // a device that can't restore.
        if (!isValidMnemonic(candidateRecoveryPhrase)) throw invalidPhrase(candidateRecoveryPhrase);
        if (!(await canRestore())) {
          throw new IdentityError(
            "ALREADY_CONFIGURED",
            "This device already has an identity. Restoring a different one here is not supported yet.",
          );
        }
        // Stored with plain spaces, so a phrase pasted with no-break spaces is later shown as the
        // same 24 words.
        const phrase = normalisePhrase(candidateRecoveryPhrase);
        // The secrets of an earlier identity stay: its words alone open the exports that were made with it.
        return { fingerprint: await persistNewIdentity(phrase, { silent: true, backedUp: true }) };
      }),

    // With a phrase the keys are derived from it alone, without the state or the keystore, so it
    // may belong to another identity. Without one, this device's identity has to be configured.
    async getRecoveryKeys(phrase) {
      if (phrase !== undefined) {
        if (!isValidMnemonic(phrase)) throw invalidPhrase(phrase);
        const { publicKey, secretKey } = identityFromMnemonic(normalisePhrase(phrase));
        return recoveryKeysFromIdentity(publicKey, secretKey);
      }
      const fingerprint = await usableFingerprint();
      return recoveryKeysFromIdentity(fingerprint, String(await secretKey()));
    },

    attestEmail: ({ email }) =>
      change(async () => {
        // Calls persistNewIdentity and not createSilent: that one would queue behind this very
        // task, and neither could finish.
        const fingerprint =
          state.fingerprint ??
          (await persistNewIdentity(generateMnemonic(), { silent: true, backedUp: false }));
        const key = await secretKey();
        // A fingerprint whose key is lost is refused here and not replaced by a new identity, as
        // createSilent would do.
        if (typeof key !== "string") {
          throw new IdentityError("NO_IDENTITY", "There is no identity on this device to sign with.");
        }
        const claim = createDeviceAttestationClaim({
          accountId: email,
          publicKey: fingerprint,
          secretKeyHex: key,
        });
        // A failed submission doesn't undo the link; it is recorded as "local-only" and the
        // operation goes on.
        const attestationStatus = await apiClient.submitAttestation(claim).then(
          () => "server-confirmed" as const,
          () => "local-only" as const,
        );
        // The spread keeps the fingerprint and both phrase flags, so a ceremony that was pending
        // before the link still is.
        await save({ ...state, accountType: "email-linked", attestedEmail: email, attestationStatus });
        return { attested: true };
      }),

    unlinkEmail: () =>
      change(async () => {
        // A missing confirmation becomes true, in keeping with the rule that only an explicit
        // false is pending.
        const { fingerprint, accountType, recoveryPhraseConfirmed = true } = state;
        if (fingerprint === undefined || accountType === "none") return { unlinked: false };
        // isBackedUp gets the old state, so its answer is fixed before the account type changes.
        // An early "email-linked" file without the flag gives false; left out here, the flag would
        // read as true once the type is "anonymous".
        await save({
          accountType: "anonymous",
          attestationStatus: "none",
          fingerprint,
          recoveryPhraseConfirmed,
          recoveryPhraseBackedUp: isBackedUp(state),
        });
        return { unlinked: true };
      }),
  };
}
