/*
 * Plays through an account that turned passphrase encryption on, stored a vendor key and a
 * conversation under it, and then turned it off. The dialog is then given the old passphrase and
 * the account password, and the test checks that both items can be read again. It runs against a
 * test service, so the steps depend on each other and on their order.
 */
import { screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { register } from "#service/testing/testCloud.ts";
import { PASSWORD, testKeys } from "#tests/accountKeys.ts";
import { renderPage, startTestService } from "#tests/testService.tsx";
import { deriveSignInKeys } from "../lib/crypto/accountKeys.ts";
import { clearEncryptionKey, setEncryptionKey } from "../lib/crypto/contentKey.ts";
import { toBase64 } from "../lib/crypto/encoding.ts";
import { saveChatConversation } from "../lib/history/upload.ts";
import { authStore } from "../lib/stores/auth.ts";
import { followEncryptionMode, switchEncryptionMode } from "../lib/vault/encryptionMode.ts";
import { storeVendorKey, syncVendorKeysFromServer } from "../lib/vault/vendorKeySync.ts";
import { getVendorKeys } from "../lib/vault/vendorKeys.ts";
import { EarlierPassphraseDialog } from "./EarlierPassphraseDialog.tsx";

test("the vendor keys under an earlier passphrase are kept with its conversations, for one password", async () => {
  const { cloud, signInAs } = await startTestService();
  const account = await register(cloud, "eve@example.org", (await testKeys()).proof);
  await signInAs(account);
  // The key depends on this salt, so the same one goes to the server and later to the dialog. With
  // another, the typed passphrase would give a different key.
  const { encKey, salt } = await deriveSignInKeys("a passphrase of mine");
  const encryption_salt = toBase64(salt);
  await account.post("/v1/user/encryption/enable", {
    encryption_salt,
    recovery_code_hashes: Array(8).fill("ab".repeat(32)),
  });
  await followEncryptionMode();
  // Set before anything is stored, so that the conversation below is saved while the passphrase's
  // key is in use.
  setEncryptionKey(encKey);
  await storeVendorKey(encKey, "openai", "sk-the-vendor-key");
  await saveChatConversation({ conversationId: "a", messages: [{ role: "user", content: "Hidden" }] });
  await switchEncryptionMode(null, null, () => account.send("POST", "/v1/user/encryption/disable"));
  // Drops the key from this session, so the dialog must derive it again from the typed passphrase.
  await clearEncryptionKey();
  expect(authStore.getState().user?.encryption_mode).toBe("shared");

  let opened = false;
  renderPage(
    <EarlierPassphraseDialog
      salt={encryption_salt}
      onOpened={() => {
        opened = true;
      }}
      onCancel={() => {}}
    />,
  );
  screen.getByText(/Corvane can then read them/);
  await userEvent.type(screen.getByLabelText("Earlier passphrase"), "a passphrase of mine{Enter}");
  await userEvent.type(await screen.findByLabelText("Password"), `${PASSWORD}{Enter}`);
  await expect.poll(() => opened).toBe(true);
  // Fetches the keys from the server first, so that the next check covers what was stored there.
  await syncVendorKeysFromServer();
  expect(getVendorKeys()).toEqual({ openai: { api_key: "sk-the-vendor-key" } });
  // Finding the message's plain text in the stored blob shows that the conversation is no longer
  // under the passphrase.
  expect((await account.get("/v1/sync/conversation/a")).body.blob).toContain("Hidden");
});
