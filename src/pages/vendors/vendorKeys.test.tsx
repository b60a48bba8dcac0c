import { screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, it, onTestFinished, vi } from "vitest";
import { getHelpArticle } from "#common/help/articles.ts";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { createAccounts } from "#service/services/accounts.ts";
import { newProof, register } from "#service/testing/testCloud.ts";
import { PASSWORD, testKeys } from "#tests/accountKeys.ts";
import { press } from "#tests/press.ts";
import { renderPage, startTestService } from "#tests/testService.tsx";
import { deriveSignInKeys } from "../../lib/crypto/accountKeys.ts";
import { decryptLegacyBlob, encryptHexBlob } from "../../lib/crypto/cipher.ts";
import { clearEncryptionKey, getEncryptionKey, whenDeviceKeyWritten } from "../../lib/crypto/contentKey.ts";
import { storeDeviceWrappedKey, writeDeviceAccount } from "../../lib/crypto/deviceKeyStore.ts";
import { type Bytes, toBase64 } from "../../lib/crypto/encoding.ts";
import { keepOpenChat } from "../../lib/stores/openChat.ts";
import {
  currentEncryptionSalt,
  followEncryptionMode,
  switchEncryptionMode,
} from "../../lib/vault/encryptionMode.ts";
import {
  storeVendorKey,
  syncVendorKeysFromServer,
  VENDOR_KEYS_UNDECRYPTABLE,
} from "../../lib/vault/vendorKeySync.ts";
import { getVendorKeys } from "../../lib/vault/vendorKeys.ts";
import { saveVendorKey } from "./api.ts";
import { KEY_VENDORS, type KeyVendor } from "./keyVendors.ts";
import Vendors from "./Vendors.tsx";
import VendorsBulk from "./VendorsBulk.tsx";

it("the help names every vendor whose key can be added", () => {
  const help = getHelpArticle("byok-setup")?.body;
  expect(KEY_VENDORS.filter(({ label }) => !help?.includes(label))).toEqual([]);
});

async function fill(label: string, text: string) {
  const field = await screen.findByLabelText(label);
  await userEvent.clear(field);
  await userEvent.paste(text);
}

it("checks a key, makes the missing vault only with the account's own password, and saves", async () => {
  const { cloud, signInAs } = await startTestService();
  const { encKey, authKeyHex, salt } = await deriveSignInKeys("correct horse");
  const account = await register(cloud, "new@example.org", { authKeyHex, argon2Salt: toBase64(salt) });
  await signInAs(account);
  await clearEncryptionKey();
  renderPage(<VendorsBulk />);
  await userEvent.click(screen.getByText("Continue (5 selected)"));
  await fill("OpenAI API key", `  ${TEST_KEY} `);
  await fill("Mistral API key", "wrong");
  await screen.findByText("Not accepted");
  await userEvent.click(await screen.findByText("Save 1 key"));

  await fill("Password", "correct hose");
  await userEvent.keyboard("{Enter}");
  await screen.findByText("That is not your account's password.");
  await fill("Password", "correct horse");
  await userEvent.keyboard("{Enter}");
  await screen.findByText("Saved 1 key: OpenAI");

  const { key_blob, label } = (await account.get("/v1/byok/openai")).body;
  expect([label, await decryptLegacyBlob(encKey, key_blob)]).toEqual(["OpenAI", TEST_KEY]);
  expect(getVendorKeys()).toEqual({ openai: { api_key: TEST_KEY } });
});

it("names a key that could not be saved", async () => {
  const service = await startTestService();
  service.fail("POST /v1/byok/openai");
  renderPage(<VendorsBulk />);
  await press("Continue (5 selected)");
  await fill("OpenAI API key", TEST_KEY);
  await press("Save 1 key");
  await screen.findByRole("heading", { name: "Mostly done" });
  screen.getByText("1 failed: OpenAI");
});

it("forgets all keys that the present password does not open, and leaves the others", async () => {
  const { account } = await startTestService();
  await storeVendorKey(getEncryptionKey() as Bytes, "openai", TEST_KEY);
  for (const vendor of ["google", "mistral"])
    await account.post(`/v1/byok/${vendor}`, { key_blob: '{"iv":"00","ciphertext":"00"}' });
  renderPage(<Vendors />);
  await press("Forget these keys");
  await press("Forget");
  await waitFor(() => expect(screen.queryByText("Enter this key again")).toBeNull());
  expect((await account.get("/v1/byok")).body.vendors).toMatchObject([{ vendor: "openai" }]);
  expect(screen.queryByText(/earlier password/)).toBeNull();
});

it("leads on to the open chat, where a question may have waited for the key", async () => {
  await startTestService();
  await storeVendorKey(getEncryptionKey() as Bytes, "openai", TEST_KEY);
  keepOpenChat("t1");
  renderPage(<Vendors />);
  const link = await screen.findByRole("link", { name: "Ask a question →" });
  expect(link.getAttribute("href")).toBe("/app/chat?thread=t1");
});

it("opens a key under a passphrase that was given up, without any conversation under it", async () => {
  const { cloud, signInAs } = await startTestService();
  const account = await register(cloud, "eve@example.org", (await testKeys()).proof);
  await signInAs(account);
  const { encKey, salt } = await deriveSignInKeys("a passphrase of mine");
  await account.post("/v1/user/encryption/enable", {
    encryption_salt: toBase64(salt),
    recovery_code_hashes: Array.from({ length: 8 }, (_, at) => String(at).repeat(64)),
    recovery_keys: Array(8).fill("a key"),
  });
  await followEncryptionMode();
  await storeVendorKey(encKey, "openai", TEST_KEY);
  await switchEncryptionMode(null, null, () => account.send("POST", "/v1/user/encryption/disable"));
  expect(cloud.db.prepare("SELECT count(*) FROM passphrase_recovery").pluck().get()).not.toBe(0);

  renderPage(<Vendors />);
  await press("Open with that passphrase");
  await fill("Earlier passphrase", "a passphrase of min");
  await userEvent.keyboard("{Enter}");
  await screen.findByText("That is not the earlier passphrase.");
  await fill("Earlier passphrase", "a passphrase of mine");
  await userEvent.keyboard("{Enter}");
  await fill("Password", PASSWORD);
  await userEvent.keyboard("{Enter}");
  await screen.findByText("Key stored");
  expect(getVendorKeys()).toEqual({ openai: { api_key: TEST_KEY } });
  expect((await account.get("/v1/byok")).body.vendors[0].earlier_salt).toBeUndefined();
});

it("calls no key lost whose passphrase was changed on another device", async () => {
  const { cloud, signInAs } = await startTestService();
  const account = await register(cloud, "eve@example.org", (await testKeys()).proof);
  await signInAs(account);
  const { encKey, salt } = await deriveSignInKeys("a passphrase of mine");
  const key_blob = JSON.stringify(await encryptHexBlob(encKey, TEST_KEY));
  await account.post("/v1/byok/openai", { key_blob });
  const announced = vi.fn();
  window.addEventListener(VENDOR_KEYS_UNDECRYPTABLE, announced);
  onTestFinished(() => window.removeEventListener(VENDOR_KEYS_UNDECRYPTABLE, announced));
  await syncVendorKeysFromServer();
  await waitFor(() => expect(announced).toHaveBeenCalledOnce());

  await account.post("/v1/user/encryption/enable", {
    encryption_salt: toBase64(salt),
    recovery_code_hashes: Array.from({ length: 8 }, (_, at) => String(at).repeat(64)),
    recovery_keys: Array(8).fill("a key"),
  });
  await syncVendorKeysFromServer();
  await waitFor(() => expect(currentEncryptionSalt()).toBe(toBase64(salt)));
  expect(announced).toHaveBeenCalledOnce();
});

/** As another tab leaves it that has set a new password and signed in with it. This one still holds the earlier key. */
async function setPasswordInOtherTab() {
  const { cloud, account } = await startTestService();
  const [proof, newKey] = [newProof(), crypto.getRandomValues(new Uint8Array(32))];
  cloud.use(createAccounts).setPassword(account.id, proof);
  await account.post("/v1/byok/openai", { key_blob: JSON.stringify(await encryptHexBlob(newKey, TEST_KEY)) });
  await whenDeviceKeyWritten();
  await writeDeviceAccount(`${account.id} ${proof.argon2Salt}`);
  await storeDeviceWrappedKey(newKey);
  return { account, newKey };
}

it("calls no key lost in a tab that was open while another one took a new password", async () => {
  await setPasswordInOtherTab();
  renderPage(<Vendors />);
  within(await screen.findByRole("listitem", { name: "OpenAI" })).getByText("Key stored");
  expect(screen.queryByText(/earlier password/)).toBeNull();
});

it("saves a key there so that the other tabs and devices can open it", async () => {
  const { account, newKey } = await setPasswordInOtherTab();
  await saveVendorKey(KEY_VENDORS.find(({ id }) => id === "mistral") as KeyVendor, TEST_KEY);
  const { key_blob } = (await account.get("/v1/byok/mistral")).body;
  expect(await decryptLegacyBlob(newKey, key_blob)).toBe(TEST_KEY);
});

it("adds and removes one provider's key, and names a key that can no longer be opened", async () => {
  const { account } = await startTestService();
  await account.post("/v1/byok/google", { key_blob: '{"iv":"00","ciphertext":"00"}' });
  renderPage(<Vendors />);
  const row = async (name: string) => within(await screen.findByRole("listitem", { name }));
  (await row("Google")).getByText("Enter this key again");

  await account.post("/v1/byok/lend", { endpoints: { openai: { api_key: "sk-revoked" } } });
  const openAi = await row("OpenAI");
  await userEvent.click(openAi.getByText("Add key"));
  // Into a password field, a browser puts the account's password, and the page would send that to the vendor.
  expect(await openAi.findByLabelText("OpenAI API key")).toHaveProperty("type", "text");
  await fill("OpenAI API key", TEST_KEY);
  // The vendor has not said yet whether the key is good.
  await userEvent.keyboard("{Enter}");
  await openAi.findByText("Key stored");
  expect(getVendorKeys()).toEqual({ openai: { api_key: TEST_KEY } });

  const asked = { prompt: "How many?", mode: "single", session_id: "s1" };
  expect((await account.post("/v1/orchestrate", asked)).status).toBe(200);

  const isKept = async () => (await account.get("/v1/byok/kept")).body.kept.includes("openai");
  await userEvent.click(openAi.getByRole("switch"));
  await openAi.findByRole("switch", { checked: true });
  expect(await isKept()).toBe(true);

  await userEvent.click(openAi.getByText("Remove"));
  await userEvent.click(within(screen.getByRole("alertdialog")).getByText("Remove"));
  await openAi.findByText("No key stored");
  expect([getVendorKeys(), (await account.get("/v1/byok/openai")).body, await isKept()]).toEqual([
    {},
    {},
    false,
  ]);
});
