/** Private mode on and off against the real service, with everything that can come between. */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { startTestService } from "#tests/testService.tsx";
import { deriveSignInKeys } from "../../../lib/crypto/accountKeys.ts";
import { decryptLegacyBlob } from "../../../lib/crypto/cipher.ts";
import { getEncryptionKey } from "../../../lib/crypto/contentKey.ts";
import { type Bytes, fromBase64, randomBytes } from "../../../lib/crypto/encoding.ts";
import { openEarlierChats } from "../../../lib/history/earlierChats.ts";
import { loadConversation } from "../../../lib/history/stored.ts";
import { replaceStored, saveChatConversation } from "../../../lib/history/upload.ts";
import { changePrivateProfile, readPrivateProfile } from "../../../lib/privateProfile/api.ts";
import { authStore } from "../../../lib/stores/auth.ts";
import { subscribeToasts } from "../../../lib/toastBus.ts";
import { followEncryptionMode } from "../../../lib/vault/encryptionMode.ts";
import { isPrivateModeKey } from "../../../lib/vault/keyChecks.ts";
import { getVaultEmail, hasLocalVault, saveVaultEmail } from "../../../lib/vault/localVault.ts";
import { recoverContentKey } from "../../../lib/vault/recoveryCodes.ts";
import { storeVendorKey } from "../../../lib/vault/vendorKeySync.ts";
import { enablePrivateMode } from "./enablePrivateMode.ts";
import { switchToShared } from "./switchToShared.ts";

/**
 * The spaces at both ends belong to the passphrase. Trimming it in one place and not in another
 * would give two different keys.
 */
const PASSPHRASE = " twelve chars ";
/**
 * Stands for what the key dialog hands over: the key under which the secrets lie once the account
 * is Shared. It is random, so no test can open them by deriving it from a passphrase.
 */
const sharedKey = { secret: "password", encKey: randomBytes(32), salt: randomBytes(16) };

const save = (conversationId: string, content: string) =>
  saveChatConversation({ conversationId, messages: [{ role: "user", content }] });
const read = async (id: string) => (await loadConversation(id)).messages[0]?.content;

/**
 * The vendor key and the profile are stored before the switch, so that enablePrivateMode has to
 * carry both over to the new key. readVendorKey decrypts the service's own copy with a given key,
 * which shows under which key it lies now.
 */
async function startPrivate() {
  const service = await startTestService();
  await storeVendorKey(getEncryptionKey() as Bytes, "openai", "sk-the-vendor-key");
  await changePrivateProfile(() => ({ interests: ["developer"] }));
  const { codes } = await enablePrivateMode(PASSPHRASE);
  const readVendorKey = async (key: Bytes | null) =>
    decryptLegacyBlob(key as Bytes, (await service.account.get("/v1/byok/openai")).body.key_blob);
  return { ...service, codes, readVendorKey };
}

test("only the passphrase's key passes the check, and the vendor keys and the profile lie under it", async () => {
  const { codes, readVendorKey } = await startPrivate();
  // Eight codes joined by spaces, each of four groups of five characters with hyphens between: 4 ×
  // 5 + 3 = 23 characters a code.
  expect(codes.join(" ")).toMatch(/^(?:[a-z2-9]{5}(?:-[a-z2-9]{5}){3} ?){8}$/);
  const salt = Uint8Array.from(Buffer.from(authStore.getState().user?.encryption_salt ?? "", "base64"));
  const { encKey } = await deriveSignInKeys(PASSPHRASE, salt);
  // A random key of the right length must fail, otherwise the check would prove nothing about the
  // passphrase's key.
  expect([await isPrivateModeKey(randomBytes(32)), await isPrivateModeKey(encKey)]).toEqual([false, true]);
  expect(await readVendorKey(encKey)).toBe("sk-the-vendor-key");
  expect(await readPrivateProfile()).toEqual({ interests: ["developer"] });
});

// An email is saved first, so that null at the end shows that enabling removed it while the vault
// itself is there.
test("the sign-in page offers no password for a vault that the passphrase opens", async () => {
  await startTestService();
  saveVaultEmail("ada@example.org");
  await enablePrivateMode(PASSPHRASE);
  expect([hasLocalVault(), getVaultEmail()]).toEqual([true, null]);
});

// The service switches but its answer is lost. enablePrivateMode must find out that the switch
// took place and return the codes, since they exist nowhere else in readable form.
test("who is cut off after the service has switched still gets the recovery codes", async () => {
  await startTestService();
  const network = vi.mocked(globalThis.fetch);
  const toService = network.getMockImplementation() as typeof fetch;
  let isAway = false;
  network.mockImplementation(async (input, init) => {
    // Noted before the request is passed on. The enable request itself therefore sees false, and
    // the requests that begin after the connection broke see true.
    const wasAway = isAway;
    const reply = await toService(input, init);
    // The flag is set after the service has replied, so the switch is done there although the
    // caller gets an error.
    isAway ||= String(input).endsWith("/v1/user/encryption/enable");
    if (!isAway) return reply;
    // One later request has to fail too before the connection comes back. The timer restores it
    // after this failure has been thrown, so whoever asks again gets through.
    if (wasAway) setTimeout(() => network.mockImplementation(toService));
    throw new TypeError("Failed to fetch");
  });
  expect((await enablePrivateMode(PASSPHRASE)).codes).toHaveLength(8);
  expect(authStore.getState().user?.encryption_mode).toBe("private");
});

// Searches the raw files of the service's folder, not the rows, because a database file can still
// hold the bytes of text that was overwritten.
test("of a conversation that goes on encrypted no readable word stays in the service's files", async () => {
  const { cloud } = await startTestService();
  const countFiles = () =>
    readdirSync(cloud.folder).filter((name) => readFileSync(join(cloud.folder, name)).includes("geese"))
      .length;
  await save("continued", "Wild geese");
  await save("completed", "Tame geese");
  // Proves that the search does find readable text, without which the 0 at the end would mean
  // nothing.
  expect(countFiles()).toBeGreaterThan(0);

  await enablePrivateMode(PASSPHRASE);
  // The two conversations take different ways into encryption: one is saved again with more text,
  // the other has its stored copy replaced at the revision just loaded.
  await save("continued", "Wild geese, and more");
  const { revision = "" } = await loadConversation("completed");
  await replaceStored({ id: "completed", revision }, { title: "Tame geese", messages: [] });
  // Polls, because the files need not be clean at the moment the replacement returns.
  await vi.waitFor(() => expect(countFiles()).toBe(0));
});

test("the way back loses nothing that another tab saves meanwhile", async () => {
  const { account, readVendorKey, cloud } = await startPrivate();
  for (let at = 0; at < 20; at++) await save(`c${at}`, `Old ${at}`);
  const meanwhile: Promise<unknown>[] = [];
  // The saves begin inside the progress reports and are not awaited there, so they run alongside
  // the switch: two of them halfway through and one when all 20 are done. The check of total
  // ignores reports about any other number of conversations.
  await switchToShared(sharedKey, ({ done, total }) => {
    if (total === 20 && done === 10) meanwhile.push(save("c0", "Newer"), save("late", "Late"));
    if (total === 20 && done === 20) meanwhile.push(save("last", "Last"));
  });
  await Promise.all(meanwhile);

  expect((await account.get("/v1/auth/me")).body.user.encryption_mode).toBe("shared");
  // 20 old conversations plus "late" and "last" make 22, as "c0" was merely saved again. None of
  // them is left encrypted.
  expect(cloud.db.prepare("SELECT count(*), total(encrypted) FROM conversations").raw().get()).toEqual([
    22, 0,
  ]);
  // "c0" must keep the newer text: the decrypted old copy may not overwrite what was saved in
  // between.
  expect(await Promise.all(["c0", "c7", "late", "last"].map(read))).toEqual([
    "Newer",
    "Old 7",
    "Late",
    "Last",
  ]);
  expect(await readVendorKey(sharedKey.encKey)).toBe("sk-the-vendor-key");
  expect(await readPrivateProfile()).toEqual({ interests: ["developer"] });
});

test("whoever changes their mind on the way back leaves nothing readable behind", async () => {
  const { cloud } = await startPrivate();
  for (let at = 0; at < 20; at++) await save(`c${at}`, `Old ${at}`);
  const stop = new AbortController();
  // Stops after 10 of 20, when some conversations are already readable and have to be encrypted
  // again.
  const report = ({ done }: { done: number }) => void (done === 10 && stop.abort());
  // The run may reject once it is stopped; what counts is the state that it leaves.
  await switchToShared(sharedKey, report, stop.signal).catch(() => {});

  expect(authStore.getState().user?.encryption_mode).toBe("private");
  // All 20 are encrypted again, including those that had been decrypted before the stop.
  expect(cloud.db.prepare("SELECT total(encrypted) FROM conversations").pluck().get()).toBe(20);
  expect(await Promise.all(["c0", "c19"].map(read))).toEqual(["Old 0", "Old 19"]);
});

test("whoever stays in Private mode learns that some conversations could not be encrypted again", async () => {
  const { fail } = await startPrivate();
  await save("a", "One");
  const toasts: string[] = [];
  onTestFinished(subscribeToasts(({ message }) => toasts.push(message)));
  const stop = new AbortController();
  const breakDown = ({ done }: { done: number }) => {
    // The report with nothing done is passed over, so that a conversation is readable by the time
    // storing breaks down. Stopping then forces an attempt to encrypt it again, which fails and
    // has to be told.
    if (done === 0) return;
    fail("PATCH /v1/sync/conversations");
    stop.abort();
  };
  await switchToShared(sharedKey, breakDown, stop.signal).catch(() => {});
  expect(toasts).toEqual([expect.stringContaining("Corvane can read them")]);
});

// Goes through two passphrases: "a" and "b" lie under the first, "c" under the second, and at the
// end one key must open all three.
test("chats that another browser has left unreadable open again with the passphrase, also under a new one", async () => {
  const { account, cloud, readVendorKey } = await startPrivate();
  await save("a", "One");
  await save("b", "Two");
  // Read before the mode is given up, since this salt is needed later to derive the first key and
  // to name the chats that lie under it.
  const salt = authStore.getState().user?.encryption_salt as string;
  await account.send("POST", "/v1/user/encryption/disable");
  await followEncryptionMode();
  expect(authStore.getState().user?.encryption_mode).toBe("shared");
  await expect(read("a")).rejects.toMatchObject({ problem: "earlier-passphrase", earlierSalt: salt });
  // A page that had read it before would now store it readable.
  await expect(save("a", "One, and more")).rejects.toMatchObject({ code: "conversation_changed" });

  await enablePrivateMode("another passphrase");
  await save("c", "Three");
  // A wrong key opens nothing and gives 0 instead of failing, so the chats remain for the next
  // try.
  expect(await openEarlierChats(salt, randomBytes(32))).toBe(0);
  const { encKey } = await deriveSignInKeys(PASSPHRASE, fromBase64(salt));
  // Counts "a" and "b" alone: "c" was saved under the present key and is no earlier chat.
  expect(await openEarlierChats(salt, encKey)).toBe(2);
  expect(await Promise.all(["a", "b", "c"].map(read))).toEqual(["One", "Two", "Three"]);
  expect(await readVendorKey(getEncryptionKey())).toBe("sk-the-vendor-key");
  expect(await readPrivateProfile()).toEqual({ interests: ["developer"] });
  // The opened chats have been encrypted again under the new key, so all 3 rows still count as
  // encrypted.
  expect(cloud.db.prepare("SELECT total(encrypted) FROM conversations").pluck().get()).toBe(3);
});

// "a" can't be decrypted with the present key. The switch passes over it and still succeeds for
// "b", and "a" goes on asking for its earlier passphrase.
test("chats under an earlier passphrase do not keep the account in Private mode", async () => {
  const { account } = await startPrivate();
  await save("a", "One");
  await account.send("POST", "/v1/user/encryption/disable");
  await followEncryptionMode();
  await enablePrivateMode("another passphrase");
  await save("b", "Two");
  await switchToShared(sharedKey, () => {});
  expect(await read("b")).toBe("Two");
  await expect(read("a")).rejects.toMatchObject({ problem: "earlier-passphrase" });
});

test("each recovery code brings the key back once, before and after the passphrase was given up", async () => {
  const { account, codes, cloud } = await startPrivate();
  await save("a", "One");
  const key = getEncryptionKey();
  const salt = authStore.getState().user?.encryption_salt as string;
  const [first = "", second = "", third = ""] = codes;
  // A code may be typed in capitals and with spaces for the hyphens, and still gives back the very
  // same key.
  expect(await recoverContentKey(first.toUpperCase().replaceAll("-", " "), salt)).toEqual(key);
  // The first code is spent now, so the steps below go on with the second and the third.
  await expect(recoverContentKey(first, salt)).rejects.toThrow("used before");

  await account.send("POST", "/v1/user/encryption/disable");
  // The second code still works after Private mode was switched off, and its key opens the one
  // chat left under the old salt.
  expect(await openEarlierChats(salt, await recoverContentKey(second, salt))).toBe(1);
  // Without this key, nothing is under the passphrase any more.
  await account.delete("/v1/byok/openai");
  await followEncryptionMode();
  await enablePrivateMode("another passphrase");
  // The third code was not used, but it belongs to a passphrase under which nothing lies any more.
  // It is refused as wrong, and the 8 rows counted below are those of the new passphrase.
  await expect(recoverContentKey(third, salt)).rejects.toThrow("wrong");
  expect(cloud.db.prepare("SELECT count(*) FROM passphrase_recovery").pluck().get()).toBe(8);
});

// Each case breaks another request on the way back and names the message that the user gets to
// see.
test.each([
  ["GET /v1/sync/conversations", "That did not work."],
  ["PATCH /v1/sync/conversation/a", "Failed to migrate conversation 2 of 2. Staying in Private mode."],
  ["GET /v1/byok", "That did not work."],
  ["POST /v1/user/encryption/disable", "That did not work."],
])("when %s fails everything stays readable, and a second try ends well", async (request, message) => {
  const { fail, readVendorKey } = await startPrivate();
  await save("a", "One");
  await save("b", "Two");
  // What can't be stored with others is tried once more by itself.
  fail("PATCH /v1/sync/conversations");
  // Calling the result mends this one request. The failure of the common storing request set above
  // is not taken back, so the second try has to store each conversation by itself.
  const mend = fail(request);
  await expect(switchToShared(sharedKey, () => {})).rejects.toThrow(message);
  mend();
  // After the failure the vendor key must still open with the key in use, so the secrets have not
  // moved ahead of the mode.
  expect([await read("a"), await readVendorKey(getEncryptionKey())]).toEqual(["One", "sk-the-vendor-key"]);
  await switchToShared(sharedKey, () => {});
  // Once the second try is through, the vendor key opens with the shared key instead, and both
  // conversations can be read.
  expect([await read("a"), await read("b"), await readVendorKey(sharedKey.encKey)]).toEqual([
    "One",
    "Two",
    "sk-the-vendor-key",
  ]);
});
