/*
 * Drives the identity store through creation, restoring, failures and e-mail linking, with secrets
 * in memory and the state file in a fresh temporary folder. A further call of open() on the same
 * keystore and path stands for a restart, because the new store knows just what was saved.
 * Failures come from swapping one part, such as the state writer or a keystore method, while the
 * others go on working. The tests then compare status, state file and secrets, which have to agree
 * after a change, whether it succeeded or not.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { canonicalDeviceClaim, type DeviceAttestationClaim } from "./attestation.ts";
import { createCorvaneApiClient } from "./corvaneApiClient.ts";
import { generateMnemonic, verifySignature } from "./crypto.ts";
import { createInMemoryKeystore } from "./keystore.ts";
import { createIdentityStore, type IdentityStoreOptions } from "./store.ts";
import type { Keystore } from "./types.ts";

let folder: string;
let statePath: string;
let keystore: Keystore;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "identity-"));
  // The folder "user" does not exist yet, so the default writer has to make it.
  statePath = join(folder, "user", "identity-state.json");
  keystore = createInMemoryKeystore();
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * The given options come last, so a test can replace the keystore or the path and keep the rest.
 */
const open = (options: IdentityStoreOptions = {}) => createIdentityStore({ keystore, statePath, ...options });
/**
 * The message is compared when one is given, and may itself be a matcher, as for the invalid
 * phrase below.
 */
const refused = (code: string, message?: string) =>
  expect.objectContaining({ name: "IdentityError", code, ...(message && { message }) });
/**
 * Being async, it rejects instead of throwing at the call, as a real writer or keystore would.
 */
const fail = async (): Promise<never> => {
  throw new Error("no space left");
};

describe("creating", () => {
  test("silently, once, also when two calls overlap", async () => {
    const identity = open();
    // The second call waits in the queue and then finds the identity of the first. Without that
    // wait both would see an empty state and create one each.
    const [first, second] = await Promise.all([identity.createSilent(), identity.createSilent()]);
    expect([first.created, second.created]).toEqual([true, false]);
    expect(second.fingerprint).toBe(first.fingerprint);
    // Asked of a new store, so the answer comes from the file and not from the memory of the one
    // that created it.
    expect(await open().getStatus()).toEqual({
      configured: true,
      accountType: "anonymous",
      attestationStatus: "none",
      recoveryPhrasePending: false,
      recoveryPhraseBackedUp: false,
      fingerprint: first.fingerprint,
    });
    const { phraseWords } = await open().showRecoveryPhrase();
    expect(phraseWords).toHaveLength(24);
    // The mask drops the file type and leaves the permissions: read and write for the owner,
    // nothing for others.
    expect(statSync(statePath).mode & 0o777).toBe(0o600);
    // Words like "phrase" and "account" are in the word list too, so only several in a row tell.
    expect(readFileSync(statePath, "utf8")).not.toMatch(new RegExp(phraseWords.slice(0, 3).join("\\W+")));
    expect(await identity.markRecoveryPhraseBackedUp()).toEqual({ backedUp: true });
    expect(await open().getStatus()).toMatchObject({ recoveryPhraseBackedUp: true });
  });

  test("with the ceremony: shown until confirmed, also after a restart", async () => {
    const identity = open();
    await expect(identity.createAnonymous({ acknowledgedNoRecovery: false })).rejects.toEqual(
      refused("NOT_ACKNOWLEDGED"),
    );
    const { fingerprint } = await identity.createAnonymous({ acknowledgedNoRecovery: true });
    // Until the words are confirmed the identity has a fingerprint and a key but doesn't count as
    // configured. So getPublicKey gives null, while signing, which asks for the key alone, already
    // works.
    expect(await identity.getStatus()).toMatchObject({ configured: false, recoveryPhrasePending: true });
    expect(await identity.getPublicKey()).toBeNull();
    const signed = await identity.signChallenge("hello");
    expect(verifySignature("hello", signed.signature, fingerprint)).toBe(true);
    // showRecoveryPhrase wants a finished identity; during the ceremony the words come from
    // revealRecoveryPhrase.
    await expect(identity.showRecoveryPhrase()).rejects.toEqual(refused("NO_IDENTITY"));
    await expect(identity.createAnonymous({ acknowledgedNoRecovery: true })).rejects.toEqual(
      refused("ALREADY_CONFIGURED"),
    );
    // A pending identity counts as existing, so the silent way returns it and doesn't start
    // another.
    expect(await identity.createSilent()).toEqual({ fingerprint, created: false });

    const restarted = open();
    const shown = await restarted.revealRecoveryPhrase();
    // Revealing uses nothing up: both stores can read the pending words until one of them
    // confirms.
    expect(await identity.revealRecoveryPhrase()).toEqual(shown);
    expect(await restarted.confirmRecoveryPhrase()).toEqual({ confirmed: true });
    expect(await restarted.getStatus()).toMatchObject({ configured: true, recoveryPhraseBackedUp: true });
    // The lasting copy under "phrase:" outlives the confirmation; what goes is the pending one,
    // checked next.
    expect(await restarted.showRecoveryPhrase()).toEqual(shown);
    expect(await keystore.getSecret(`pending-reveal:${fingerprint}`)).toBeNull();
    await expect(restarted.confirmRecoveryPhrase()).rejects.toEqual(
      refused("RECOVERY_PHRASE_NOT_AVAILABLE", "This identity has no recovery phrase awaiting confirmation."),
    );
    await expect(restarted.revealRecoveryPhrase()).rejects.toEqual(refused("RECOVERY_PHRASE_NOT_AVAILABLE"));
    await expect(restarted.discardPendingIdentity({ acknowledgedPermanentLoss: true })).rejects.toEqual(
      refused("NO_PENDING_IDENTITY"),
    );
  });

  test("discarding an open ceremony leaves nothing behind", async () => {
    const identity = open();
    const { fingerprint } = await identity.createAnonymous({ acknowledgedNoRecovery: true });
    await expect(identity.discardPendingIdentity({ acknowledgedPermanentLoss: false })).rejects.toEqual(
      refused("NOT_ACKNOWLEDGED"),
    );
    expect(await identity.discardPendingIdentity({ acknowledgedPermanentLoss: true })).toEqual({
      discarded: true,
    });
    expect(await open().getStatus()).toMatchObject({ accountType: "none", recoveryPhrasePending: false });
    // These four kinds are what a ceremony writes. The kind is passed to expect as well, so a
    // failure names the entry that was left.
    for (const kind of ["secretkey", "phrase", "pending-reveal", "pending-identity"]) {
      expect(await keystore.getSecret(`${kind}:${fingerprint}`), kind).toBeNull();
    }
  });
});

describe("restoring", () => {
  test("gives the same identity, and a phrase that can be shown again", async () => {
    const phrase = generateMnemonic();
    // Without options the store keeps everything in memory, which makes it a stand-alone second
    // device.
    const elsewhere = await createIdentityStore().restoreFromRecoveryPhrase({
      candidateRecoveryPhrase: phrase,
    });
    const identity = open();
    // The leading blank gives 25 parts when split at spaces, the first of them empty, so the count
    // of 24 fails.
    await expect(
      identity.restoreFromRecoveryPhrase({ candidateRecoveryPhrase: ` ${phrase}` }),
    ).rejects.toEqual(
      refused("INVALID_RECOVERY_PHRASE", expect.stringMatching(/^That recovery phrase is not valid\. /)),
    );
    // Copied from a web page, with no-break spaces.
    const pasted = { candidateRecoveryPhrase: phrase.replaceAll(" ", "\u00a0") };
    // NFKD turns each no-break space into a plain one, so the pasted text leads to the same key
    // pair as the phrase typed elsewhere.
    expect(await identity.restoreFromRecoveryPhrase(pasted)).toEqual(elsewhere);
    expect(await identity.getStatus()).toMatchObject({ configured: true, recoveryPhraseBackedUp: true });
    expect((await identity.showRecoveryPhrase()).phraseWords.join(" ")).toBe(phrase);
    // No isPaired was given, and its default answers true, so an existing identity blocks even its
    // own phrase.
    await expect(identity.restoreFromRecoveryPhrase(pasted)).rejects.toEqual(refused("ALREADY_CONFIGURED"));
  });

  test("over an identity in use leaves the words of that one, which open its exports", async () => {
    // Answering that no other device is paired is what lets the restore below replace an identity
    // in use.
    const identity = open({ isPaired: async () => false });
    const { fingerprint } = await identity.createSilent();
    const words = (await identity.showRecoveryPhrase()).phraseWords.join(" ");
    await identity.restoreFromRecoveryPhrase({ candidateRecoveryPhrase: generateMnemonic() });
    expect((await identity.getStatus()).fingerprint).not.toBe(fingerprint);
    expect(await keystore.getSecret(`phrase:${fingerprint}`)).toBe(words);
  });
});

describe("failures", () => {
  test("a refused credential store never leads to a second identity", async () => {
    const { fingerprint } = await open().createSilent();
    const locked = Object.assign(new Error("locked"), { code: "KEYCHAIN_UNAVAILABLE" });
    // Writing still works here, so a store that took the failed read for a missing key could
    // really create a second identity.
    const identity = open({
      keystore: {
        ...keystore,
        getSecret: async () => {
          throw locked;
        },
      },
    });
    // The status doesn't reject: the fingerprint comes from the state file, and the unreadable key
    // just makes it unconfigured.
    expect(await identity.getStatus()).toMatchObject({ configured: false, fingerprint });
    // toBe asks for the very same error object, so the keystore's failure has to arrive unwrapped.
    await expect(identity.createSilent()).rejects.toBe(locked);
    await expect(identity.createAnonymous({ acknowledgedNoRecovery: true })).rejects.toBe(locked);
    await expect(
      identity.restoreFromRecoveryPhrase({ candidateRecoveryPhrase: generateMnemonic() }),
    ).rejects.toBe(locked);
    expect(await open().createSilent()).toEqual({ fingerprint, created: false });
  });

  test("a lost secret key makes room for a new identity", async () => {
    const { fingerprint } = await open().createSilent();
    // A missing key is a definite answer of null, unlike the rejection in the test above, so
    // creation may go ahead.
    await keystore.deleteSecret(`secretkey:${fingerprint}`);
    expect(await open().getStatus()).toMatchObject({ configured: false, fingerprint });
    const next = await open().createSilent();
    expect(next.created).toBe(true);
    expect(next.fingerprint).not.toBe(fingerprint);
  });

  test("a failed save changes nothing, in memory neither", async () => {
    const identity = open({ stateWriter: fail });
    await expect(identity.createSilent()).rejects.toThrow("no space left");
    // Tried twice on purpose: had the first attempt changed the state in memory, the second would
    // find an identity and resolve with created false.
    await expect(identity.createSilent()).rejects.toThrow("no space left");
    expect(await identity.getStatus()).toMatchObject({ accountType: "none" });
  });

  test.each(["confirmRecoveryPhrase", "discardPendingIdentity"] as const)(
    "%s that fails half-way can be tried again",
    async (operation) => {
      const { fingerprint } = await open().createAnonymous({ acknowledgedNoRecovery: true });
      // A copy, so that breaking its deleteSecret leaves the shared keystore whole for the repair
      // further down.
      const broken = { ...keystore };
      const identity = open({ keystore: broken });
      // Both operations get the same argument; confirmRecoveryPhrase takes none and ignores it.
      const run = () => identity[operation]({ acknowledgedPermanentLoss: true });
      const before = readFileSync(statePath, "utf8");
      // The evidence is the last entry that either operation deletes, so by then the new state is
      // saved and the other deletions are done. That leaves the most to be put back.
      broken.deleteSecret = async (account) => {
        if (account.startsWith("pending-identity:")) await fail();
        await keystore.deleteSecret(account);
      };
      await expect(run()).rejects.toThrow("no space left");
      expect(readFileSync(statePath, "utf8")).toBe(before);
      expect(await identity.getStatus()).toMatchObject({ recoveryPhrasePending: true, fingerprint });
      // Getting 24 words shows that the deleted pending-reveal entry was written back, not just
      // the state.
      expect((await identity.revealRecoveryPhrase()).phraseWords).toHaveLength(24);
      broken.deleteSecret = keystore.deleteSecret;
      // The same store succeeds without a restart, so its memory was rolled back too.
      await run();
    },
  );

  test("a state file that can't be read now is not replaced", async () => {
    const { fingerprint } = await open().createSilent();
    rmSync(statePath);
    // A folder in its place fails for every user, root included.
    const identity = open({ statePath: folder });
    expect(await identity.getStatus()).toMatchObject({ configured: false });
    // The change reads the file again before its task, and that failure ends it before any secret
    // or state is written.
    await expect(identity.createSilent()).rejects.toThrow();
    expect(await keystore.getSecret(`secretkey:${fingerprint}`)).not.toBeNull();
    expect(existsSync(folder)).toBe(true);
  });

  test.each([
    [{ accountType: "anonymous" }, true],
    [{ accountType: "email-linked" }, false],
  ])("a state file of an early build: %j", async (early, backedUp) => {
    const { fingerprint } = await open().createSilent();
    // Written over the current file to drop the newer fields. The missing attestation status is
    // filled in as "none", and a missing confirmation doesn't count as pending.
    writeFileSync(statePath, JSON.stringify({ ...early, fingerprint }));
    expect(await open().getStatus()).toMatchObject({
      configured: true,
      attestationStatus: "none",
      recoveryPhrasePending: false,
      recoveryPhraseBackedUp: backedUp,
    });
  });

  test("a damaged state file counts as none and is kept beside the next one", async () => {
    await open().createSilent();
    writeFileSync(statePath, "{half");
    expect(await open().createSilent()).toMatchObject({ created: true });
    // The next identity is saved under the usual name, and the damaged text must survive unchanged
    // in exactly one file beside it.
    const kept = readdirSync(dirname(statePath)).filter((name) => name.endsWith(".damaged"));
    expect(kept.map((name) => readFileSync(join(dirname(statePath), name), "utf8"))).toEqual(["{half"]);
  });
});

describe("linking an e-mail", () => {
  // Makes a client that never reaches the network: fetchImpl checks the request and answers with
  // the given status and body.
  const reply = (status: number, body: string) =>
    createCorvaneApiClient({
      baseUrl: "http://127.0.0.1:9",
      fetchImpl: async (url, init) => {
        expect(url).toBe("http://127.0.0.1:9/v1/attestations/bind");
        expect(init?.headers).toEqual({ "content-type": "application/json" });
        const claim = JSON.parse(String(init?.body)) as DeviceAttestationClaim;
        // The order of the fields is compared too. The signature covers the first three, as the
        // canonical text below shows, and can't cover itself.
        expect(Object.keys(claim)).toEqual(["accountId", "publicKey", "issuedAt", "keySignature"]);
        const text = canonicalDeviceClaim(claim);
        // The ë stands in the signed text as it is and not as an escape, so both sides have to
        // sign and verify the same UTF-8 bytes.
        expect(text).toMatch(/^\{"accountId":"Zoë@example.org","publicKey":"[0-9a-f]{64}","issuedAt":\d+\}$/);
        expect(verifySignature(text, claim.keySignature, claim.publicKey)).toBe(true);
        return new Response(body, { status });
      },
    });

  // A status of 200 is not enough: with a body that isn't JSON the claim stays local, as it does
  // for a refusal.
  test.each([
    ["accepted", reply(201, "{}"), "server-confirmed"],
    ["refused", reply(401, "{}"), "local-only"],
    ["no JSON", reply(200, "<html>"), "local-only"],
    ["no client", undefined, "local-only"],
  ])("%s", async (_, apiClient, attestationStatus) => {
    // Without a client open gets undefined, falls back to its empty options, and the store uses
    // its unavailable client.
    const identity = open(apiClient && { apiClient });
    expect(await identity.unlinkEmail()).toEqual({ unlinked: false });
    // No identity exists yet, so linking creates one silently. It resolves the same way whatever
    // the server said; the difference shows in attestationStatus.
    expect(await identity.attestEmail({ email: "Zoë@example.org" })).toEqual({ attested: true });
    const linked = await open().getStatus();
    expect(linked).toMatchObject({
      configured: true,
      accountType: "email-linked",
      attestedEmail: "Zoë@example.org",
      attestationStatus,
      recoveryPhraseBackedUp: false,
    });
    expect(await identity.unlinkEmail()).toEqual({ unlinked: true });
    // Takes the address out of the expected status: after unlinking it must be gone, while the
    // fingerprint and the backup answer stay.
    const { attestedEmail, ...rest } = linked;
    expect(await open().getStatus()).toEqual({
      ...rest,
      accountType: "anonymous",
      attestationStatus: "none",
    });
  });
});
