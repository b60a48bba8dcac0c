/*
 * Renders the vault dialog for a signed-in account and checks which question it puts: to choose a
 * new passphrase, or to enter the one already chosen. The vendor records that the fake service
 * lists are what differs between the tests. Two of them also submit a passphrase and wait for the
 * dialog to report that it is done.
 */
import { render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, onTestFinished, test, vi } from "vitest";
import { fakeService } from "#tests/fakeService.ts";
import { toBase64 } from "../crypto/encoding.ts";
import { authStore } from "../stores/auth.ts";
import { getVaultEmail, hasLocalVault } from "./localVault.ts";
import { VaultInitModal } from "./VaultInitModal.tsx";

/**
 * `as const` keeps "shared" a literal type instead of widening it to string.
 */
const MARA = {
  id: "m",
  email: "mara@example.org",
  encryption_mode: "shared",
  has_password: false,
} as const;

/** For an account that signs in with Google. */
function openDialog(vendors: readonly object[]) {
  fakeService({
    "GET /v1/auth/me": { user: MARA },
    "GET /v1/auth/salt": { argon2Salt: toBase64(new Uint8Array(16).fill(3)) },
    "GET /v1/byok": { vendors },
  });
  // Registered before rendering, so the mocks are restored even when a later step fails.
  onTestFinished(() => void vi.restoreAllMocks());
  authStore.getState().login(MARA);
  const onInitialized = vi.fn();
  render(<VaultInitModal open email={MARA.email} onInitialized={onInitialized} onCancel={vi.fn()} />);
  return onInitialized;
}

test("the sign-in page asks nobody for a password who has only chosen a passphrase", async () => {
  const onInitialized = openDialog([]);
  expect(await screen.findByText(/^Choose a vault passphrase/)).toBeTruthy();
  await userEvent.type(screen.getByLabelText("Vault passphrase"), "correct horse{Enter}");
  await waitFor(() => expect(onInitialized).toHaveBeenCalled());
  // The vault exists, but no e-mail address is stored beside it.
  expect([hasLocalVault(), getVaultEmail()]).toEqual([true, null]);
});

test("who has saved a vendor key is asked for its passphrase, and not to choose another one", async () => {
  // Both parts of the blob are non-empty, so it counts as a stored key. The test submits nothing,
  // so it need not open.
  openDialog([{ vendor: "openai", key_blob: '{"iv":"00","ciphertext":"00"}' }]);
  const field = await screen.findByLabelText("Vault passphrase");
  expect(field.getAttribute("autocomplete")).toBe("current-password");
  expect(screen.getByText(/^Enter the vault passphrase that you chose/)).toBeTruthy();
  expect(screen.getByRole("button", { name: "Unlock" })).toBeTruthy();
});

test("a new vault passphrase need not open keys that are under one that was given up", async () => {
  const key_blob = '{"iv":"00","ciphertext":"00"}';
  // The blob is the same as in the test above; only `earlier_salt` differs. opensStoredVendorKeys
  // leaves such records out, and with none remaining it answers true for any content key.
  const onInitialized = openDialog([{ vendor: "openai", key_blob, earlier_salt: "c2FsdA==" }]);
  expect(await screen.findByText(/^Choose a vault passphrase/)).toBeTruthy();
  await userEvent.type(screen.getByLabelText("Vault passphrase"), "correct horse{Enter}");
  await waitFor(() => expect(onInitialized).toHaveBeenCalled());
});
