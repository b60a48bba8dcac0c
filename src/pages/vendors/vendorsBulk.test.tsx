import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { MemoryRouter } from "react-router";
import { beforeEach, expect, it, vi } from "vitest";
import { fakeService } from "../../../tests/fakeService.ts";
import { deriveSignInKeys } from "../../lib/crypto/accountKeys.ts";
import { decryptLegacyBlob, encryptHexBlob } from "../../lib/crypto/cipher.ts";
import { clearEncryptionKey } from "../../lib/crypto/contentKey.ts";
import { toBase64 } from "../../lib/crypto/encoding.ts";
import { authStore } from "../../lib/stores/auth.ts";
import { clearVendorKeys, getVendorKeys } from "../../lib/vault/vendorKeys.ts";
import VendorsBulk from "./VendorsBulk.tsx";

beforeEach(async () => {
  vi.restoreAllMocks();
  clearVendorKeys();
  await clearEncryptionKey();
});

it("checks a key, makes the missing vault with the password that opens the other keys, and saves", async () => {
  const salt = new Uint8Array(16).fill(5);
  const { encKey } = await deriveSignInKeys("correct horse", salt);
  const user = { id: "m", email: "m@x", encryption_mode: "shared", has_password: true } as const;
  const stored = { vendor: "google", key_blob: JSON.stringify(await encryptHexBlob(encKey, "AIza-earlier")) };
  const service = fakeService({
    "GET /v1/auth/me": { user },
    "GET /v1/auth/salt": { argon2Salt: toBase64(salt) },
    "GET /v1/byok": { vendors: [stored] },
    "POST /v1/byok/openai": {},
    "POST /v1/byok/validate": ({ key }: { key: string }) => ({ valid: key === "sk-good" }),
  });
  authStore.getState().login(user);
  render(<VendorsBulk />, { wrapper: MemoryRouter });
  await userEvent.click(screen.getByText("Continue (5 selected)"));
  await userEvent.type(screen.getByLabelText("OpenAI API key"), "  sk-good ");
  await userEvent.type(screen.getByLabelText("Mistral API key"), "wrong");
  await screen.findByText("Not accepted");
  await userEvent.click(await screen.findByText("Save 1 key"));

  const secret = async (text: string) => {
    const field = await screen.findByLabelText("Password");
    await userEvent.clear(field);
    await userEvent.type(field, `${text}{Enter}`);
  };
  await secret("correct hose");
  await screen.findByText(/does not open the vendor keys/);
  await secret("correct horse");
  await screen.findByText("Saved 1 key: openai");

  const { key_blob, label } = service.bodies[service.calls.indexOf("POST /v1/byok/openai")] as {
    key_blob: string;
    label: string;
  };
  expect([label, await decryptLegacyBlob(encKey, key_blob)]).toEqual(["OpenAI", "sk-good"]);
  expect(getVendorKeys()).toEqual({ openai: { api_key: "sk-good" } });
});
