/** The heavy work of the settings, in the real page: leaving Private mode with 1,000 conversations, and a large export. */
import { statSync } from "node:fs";
import type { Page } from "@playwright/test";
import { button } from "#e2e/locators.ts";
import { deriveSignInKeys } from "#src/lib/crypto/accountKeys.ts";
import { encryptBlob } from "#src/lib/crypto/cipher.ts";
import { compare, compareReported, type Row } from "./row.ts";
import { withSignedInBrowser } from "./web/signedInBrowser.ts";

/**
 * Times two jobs of the settings page against the least work that gives the same result. Leaving
 * Private mode is driven through the page's own controls, while timeBareDecryption makes the
 * requests and decrypts by hand in the same browser. Both start by filling the account afresh,
 * because each run ends with encryption turned off. The export is then compared with fetching the
 * same data and stringifying it once.
 */
const PASSPHRASE = "a passphrase of my own";
const CONVERSATIONS = 1_000;
const EXPORT_MB = 300;
const RECORD = {
  messages: [{ role: "user", content: "The survey gives joists of 75 × 250 mm. ".repeat(250) }],
};

const upload = (page: Page, conversationId: string, blob: string) =>
  page.request.post("/api/v1/sync/upload", {
    data: { conversationId, tool: "dw-web", encrypted: true, blob },
  });

/** Puts the account into Private mode with its conversations encrypted, and answers the content key. */
async function fillPrivateAccount(page: Page): Promise<number[]> {
  const { encKey, salt } = await deriveSignInKeys(PASSPHRASE);
  const encryption_salt = Buffer.from(salt).toString("base64");
  const recovery_code_hashes = Array(8).fill("0".repeat(64));
  await page.request.post("/api/v1/user/encryption/enable", {
    data: { encryption_salt, recovery_code_hashes },
  });
  // Encrypted once and uploaded under 1,000 names, which keeps the preparation short. Each copy
  // must still be decrypted by itself later.
  const blob = await encryptBlob(encKey, RECORD);
  for (let at = 0; at < CONVERSATIONS; at++) await upload(page, `c${at}`, blob);
  // A plain array of numbers passes into the page as an argument, and the page turns it back into
  // bytes.
  return [...encKey];
}

async function timeSwitch(page: Page): Promise<number> {
  await fillPrivateAccount(page);
  await page.goto("/app/settings/privacy");
  await page.getByRole("radio", { name: /^Shared/ }).click();
  await page.getByLabel("Passphrase", { exact: true }).fill(PASSPHRASE);
  await page.keyboard.press("Enter");
  await button(page, "Switch to Shared").waitFor();
  // The clock starts once the last button is there, so filling the account and entering the
  // passphrase stay out of the time.
  const started = performance.now();
  // Listening begins before the click, so a quick answer cannot be missed. A timeout of 0 lifts
  // the usual limit, as the switch may take long.
  const disabled = page.waitForResponse("**/encryption/disable", { timeout: 0 });
  await button(page, "Switch to Shared").click();
  await disabled;
  return performance.now() - started;
}

const timeBareDecryption = async (page: Page) =>
  page.evaluate(
    async (keyBytes) => {
      // Runs in the page after the account is filled, since evaluate's argument is awaited first.
      const started = performance.now();
      const key = await crypto.subtle.importKey("raw", Uint8Array.from(keyBytes), "AES-GCM", false, [
        "decrypt",
      ]);
      const { fromBase64 } = Uint8Array as unknown as { fromBase64(text: string): Uint8Array<ArrayBuffer> };
      const { conversations } = await (await fetch("/api/v1/sync/conversations?encrypted=true")).json();
      const blobs: { id: string; blob: string }[] = [];
      // Asks for up to 50 at a time and puts those the service hands back at the front. If 20 of
      // the first 50 come back in rest, 970 remain, and the next request starts with those 20.
      for (let ids = conversations.map(({ id }: { id: string }) => id); ids.length > 0; ) {
        const body = JSON.stringify({ ids: ids.splice(0, 50) });
        const read = await (await fetch("/api/v1/sync/conversations/read", { method: "POST", body })).json();
        blobs.push(...read.conversations);
        ids = [...read.rest, ...ids];
      }
      for (const { id, blob } of blobs) {
        // The blob is base64 around JSON, whose iv and ciphertext are base64 again.
        const { iv, ciphertext } = JSON.parse(atob(blob));
        const plain = await crypto.subtle.decrypt(
          { name: "AES-GCM", iv: fromBase64(iv) },
          key,
          fromBase64(ciphertext),
        );
        const body = JSON.stringify({ blob: new TextDecoder().decode(plain), encrypted: false });
        await (await fetch(`/api/v1/sync/conversation/${id}`, { method: "PATCH", body })).json();
      }
      // Comes last, when each conversation has been stored in plain form.
      await fetch("/api/v1/user/encryption/disable", { method: "POST" });
      return performance.now() - started;
    },
    await fillPrivateAccount(page),
  );

async function compareExport(page: Page): Promise<Row> {
  const megabyte = "x".repeat(1_000_000);
  for (let at = 0; at < EXPORT_MB; at++) await upload(page, `large${at}`, megabyte);
  await page.goto("/app/settings/privacy?section=data");
  const download = async () => {
    // The wait is set up together with the click, so the download cannot start unseen.
    const [file] = await Promise.all([
      page.waitForEvent("download", { timeout: 0 }),
      button(page, "Download my data").click(),
    ]);
    // path waits until the download has finished. Without the check on size, a download cut short
    // would count as a fast one.
    if (statSync(await file.path()).size < EXPORT_MB * 1_000_000) throw new Error("The export is not whole.");
    // Removes the copy, so that runs do not pile up 300 MB each on the disk.
    await file.delete();
  };
  // Only the length leaves the page, so the time does not include carrying 300 MB to this process.
  const stringifyOnce = () =>
    page.evaluate(
      async () => JSON.stringify(await (await fetch("/api/v1/auth/export")).json(), null, 2).length,
    );
  return compare(
    `Settings: an export of ${EXPORT_MB} MB saved / fetched and stringified once`,
    1.5,
    download,
    stringifyOnce,
    1,
  );
}

export const run = (): Promise<Row[]> =>
  withSignedInBrowser(async (context) => {
    const page = await context.newPage();
    // With a vendor key, the time would include typing the password.
    await page.request.delete("/api/v1/byok/openai");
    // Must come before compareExport, whose 300 large blobs are uploaded with the encrypted flag
    // and would join the conversations to be decrypted.
    const leaving = await compareReported(
      "Settings: leaving Private mode with 1,000 conversations / bare decryption and requests",
      1.5,
      () => timeSwitch(page),
      () => timeBareDecryption(page),
      1,
    );
    return [leaving, await compareExport(page)];
  });
