import { render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, onTestFinished, test, vi } from "vitest";
import { fakeService } from "#tests/fakeService.ts";
import { toBase64 } from "../crypto/encoding.ts";
import { authStore } from "../stores/auth.ts";
import { getVaultEmail, hasLocalVault } from "./localVault.ts";
import { VaultInitModal } from "./VaultInitModal.tsx";

test("the sign-in page asks nobody for a password who has only chosen a passphrase", async () => {
  const user = {
    id: "m",
    email: "mara@example.org",
    encryption_mode: "shared",
    has_password: false,
  } as const;
  fakeService({
    "GET /v1/auth/me": { user },
    "GET /v1/auth/salt": { argon2Salt: toBase64(new Uint8Array(16).fill(3)) },
    "GET /v1/byok": { vendors: [] },
  });
  onTestFinished(() => void vi.restoreAllMocks());
  authStore.getState().login(user);
  const onInitialized = vi.fn();
  render(<VaultInitModal open email={user.email} onInitialized={onInitialized} onCancel={vi.fn()} />);
  await userEvent.type(await screen.findByLabelText("Vault passphrase"), "correct horse{Enter}");
  await waitFor(() => expect(onInitialized).toHaveBeenCalled());
  expect([hasLocalVault(), getVaultEmail()]).toEqual([true, null]);
});
