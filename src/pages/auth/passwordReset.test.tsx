/** A new password against the real service: what becomes of the keys that were saved under the old one. */
import { screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, onTestFinished, test, vi } from "vitest";
import { register } from "#service/testing/testCloud.ts";
import { fakeService } from "#tests/fakeService.ts";
import { renderPage, startTestService } from "#tests/testService.tsx";
import { deriveSignInKeys } from "../../lib/crypto/accountKeys.ts";
import { clearEncryptionKey, getEncryptionKey, setEncryptionKey } from "../../lib/crypto/contentKey.ts";
import { type Bytes, fromBase64 } from "../../lib/crypto/encoding.ts";
import { authStore } from "../../lib/stores/auth.ts";
import { claimDeviceFor } from "../../lib/vault/deviceAccount.ts";
import { storeVendorKey, syncVendorKeysFromServer } from "../../lib/vault/vendorKeySync.ts";
import { clearVendorKeys, getVendorKeys } from "../../lib/vault/vendorKeys.ts";
import { PasswordResetPage } from "./PasswordResetPage.tsx";

const PASSWORD = "quite another password";

// Both rows walk the same path and differ only in whether the browser still holds the content key
// when the page opens. The text is what the page foretells, and the last column is what the
// account can really open afterwards, so a promise that the reset does not keep fails the test.
test.each([
  [
    "keeps them where the browser can open them",
    true,
    /saved vendor keys stay/,
    { openai: { api_key: "sk-the-vendor-key" } },
  ],
  ["says that they are lost where it can't", false, /enter them again/, {}],
])("a new password %s", async (_, holdsKey, text, left) => {
  const { account, cloud } = await startTestService();
  // The key is read before the browser is claimed for the user and set again after it, so the
  // vendor key is stored under it whatever the claim does with a key already held.
  const contentKey = getEncryptionKey() as Bytes;
  await claimDeviceFor(authStore.getState().user ?? {});
  setEncryptionKey(contentKey);
  await storeVendorKey(contentKey, "openai", "sk-the-vendor-key");
  // The key goes only after the vendor key was stored, so the service has an entry that this
  // browser can no longer open.
  if (!holdsKey) await clearEncryptionKey();

  await account.post("/v1/auth/password-reset/request", { email: account.email });
  renderPage(<PasswordResetPage />, { at: cloud.lastLink(), path: "/password-reset" });
  await screen.findByText(text);
  await userEvent.type(screen.getByLabelText(/^New password/), PASSWORD);
  await userEvent.type(screen.getByLabelText(/^Confirm/), `${PASSWORD}{Enter}`);
  // The form's title disappears once the new password is set, and that is the signal to go on.
  await expect.poll(() => screen.queryByText("Set a new password")).toBeNull();

  // Signs in from scratch, as another device would: the salt comes from a browser without a
  // session, and the proof is derived from the new password alone.
  const { body } = await cloud.browser().get(`/v1/auth/salt?email=${account.email}`);
  const { authKeyHex, encKey } = await deriveSignInKeys(PASSWORD, fromBase64(body.argon2Salt));
  expect((await account.post("/v1/auth/login", { email: account.email, authKeyHex })).status).toBe(200);
  setEncryptionKey(encKey);
  // The local copies are dropped first, so whatever the sync brings back came from the service and
  // was opened with the new password's key.
  clearVendorKeys();
  await syncVendorKeysFromServer();
  expect(getVendorKeys()).toEqual(left);
});

// Such an account has vendor keys under its passphrase, so findHeldKeys reports them as untouched.
// The pattern wants both parts of describeLoss in order: that the keys stay, and that devices will
// ask for the passphrase.
test("with end-to-end encryption a new password is only set after a word on the passphrase", async () => {
  const { account, cloud } = await startTestService();
  await account.post("/v1/user/encryption/enable", {
    encryption_salt: account.argon2Salt,
    recovery_code_hashes: Array(8).fill("ab".repeat(32)),
  });
  await account.post("/v1/auth/password-reset/request", { email: account.email });
  renderPage(<PasswordResetPage />, { at: cloud.lastLink(), path: "/password-reset" });
  await screen.findByText(/saved vendor keys stay.*asks for the passphrase/);
});

// The user signed in here is not ben, to whom the link belongs. The losses shown are worked out
// for the signed-in user, so going on would change an account that the text does not describe.
// That ben's old proof still gets 200 shows that nothing was changed.
test("a link to somebody else's account changes nothing where the page has told of the signed-in user's keys", async () => {
  const { cloud } = await startTestService();
  // Without the content key the text begins "Your API keys stay". With it, it would begin "Your
  // API keys and saved vendor keys stay", and the pattern below would not match.
  await clearEncryptionKey();
  const ben = await register(cloud, "ben@example.org");
  await ben.post("/v1/auth/password-reset/request", { email: ben.email });
  renderPage(<PasswordResetPage />, { at: cloud.lastLink(), path: "/password-reset" });
  await screen.findByText(/^Your API keys stay/);
  await userEvent.type(screen.getByLabelText(/^New password/), PASSWORD);
  await userEvent.type(screen.getByLabelText(/^Confirm/), `${PASSWORD}{Enter}`);
  await screen.findByText(/^This link belongs to another account/);
  const { email, authKeyHex } = ben;
  expect((await cloud.browser().post("/v1/auth/login", { email, authKeyHex })).status).toBe(200);
});

// The request may have reached the service although no answer came back, so the page cannot tell
// whether the password is set. It has to say so, and not report a plain failure.
test("a new password whose answer got lost is tried first, as another link could cost more", async () => {
  fakeService({
    "GET /v1/auth/me": 401,
    "POST /v1/auth/password-reset/confirm": () => {
      throw new TypeError("Failed to fetch");
    },
  });
  onTestFinished(() => void vi.restoreAllMocks());
  renderPage(<PasswordResetPage />, { at: "/password-reset?token=t", path: "/password-reset" });
  await userEvent.type(screen.getByLabelText(/^New password/), PASSWORD);
  await userEvent.type(screen.getByLabelText(/^Confirm/), `${PASSWORD}{Enter}`);
  await screen.findByText(/^No answer came/);
});

test("a link that comes too late says so, and leads to a new one", async () => {
  const { account, cloud } = await startTestService();
  await account.post("/v1/auth/password-reset/request", { email: account.email });
  const link = cloud.lastLink();
  // Moves the service's clock and not the browser's: 31 * 60_000 is 1,860,000 ms, or 31 minutes.
  // The link is made before, so it is too old when the form is sent. The page still opens, and
  // only the confirmation is refused.
  cloud.clock.now += 31 * 60_000;
  renderPage(<PasswordResetPage />, { at: link, path: "/password-reset" });
  await userEvent.type(await screen.findByLabelText(/^New password/), PASSWORD);
  await userEvent.type(screen.getByLabelText(/^Confirm/), `${PASSWORD}{Enter}`);
  await screen.findByText("This link is not valid any more. Ask for a new one.");
  await userEvent.click(screen.getByRole("link", { name: "Ask for a new link" }));
  await screen.findByRole("button", { name: "Send reset link" });
});
