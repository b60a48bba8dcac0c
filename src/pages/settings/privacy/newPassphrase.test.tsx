/** The way to a new passphrase on which the service reads no conversation. */
import { screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { renderPage, startTestService } from "#tests/testService.tsx";
import { deriveSignInKeys } from "../../../lib/crypto/accountKeys.ts";
import { getEncryptionKey } from "../../../lib/crypto/contentKey.ts";
import { fromBase64 } from "../../../lib/crypto/encoding.ts";
import { unsavedStore } from "../../../lib/drafts/unsaved.ts";
import { CONVERSATIONS_CHANGED } from "../../../lib/history/changes.ts";
import { loadConversation } from "../../../lib/history/stored.ts";
import { saveChatConversation } from "../../../lib/history/upload.ts";
import { authStore } from "../../../lib/stores/auth.ts";
import { followEncryptionMode } from "../../../lib/vault/encryptionMode.ts";
import { EncryptionModeSelector } from "./EncryptionModeSelector.tsx";
import { enablePrivateMode } from "./enablePrivateMode.ts";

/** As keyboards write it that give each accent a sign of its own. */
const PARTED = "mật khẩu của tôi".normalize("NFD");

/**
 * Waits for the button to appear, since many steps here end in a dialog that opens later.
 */
const press = async (name: string | RegExp) => userEvent.click(await screen.findByRole("button", { name }));

// Follows the whole detour: leave Private mode without decrypting, enable it again, then open the
// earlier conversation with the earlier passphrase.
test("a new passphrase takes the conversations over without ever making them readable, whatever keyboard writes it", async () => {
  const { cloud } = await startTestService();
  // The first passphrase is set in the composed form, while every field below gets the decomposed
  // one. The steps succeed only if both forms lead to the same key.
  await enablePrivateMode(PARTED.normalize("NFC"));
  await saveChatConversation({ conversationId: "a", messages: [{ role: "user", content: "Geese" }] });
  renderPage(<EncryptionModeSelector />);
  // Counts the rows that the service could read. It must be 0 after the switch to Shared as well
  // as at the end.
  const countReadable = () =>
    cloud.db.prepare("SELECT count(*) FROM conversations WHERE NOT encrypted").pluck().get();

  await userEvent.click(screen.getByRole("radio", { name: /^Shared/ }));
  await press("leave them encrypted");
  await press("Switch and leave old chats unreadable");
  await screen.findByText(/1 conversation is still encrypted/);
  expect(countReadable()).toBe(0);

  await userEvent.click(screen.getByRole("radio", { name: /^Private/ }));
  await userEvent.type(await screen.findByLabelText(/^Passphrase/), PARTED);
  await userEvent.type(screen.getByLabelText(/^Confirm/), PARTED);
  await press("Enable Private mode");
  const kept = await screen.findByLabelText("I've saved my recovery codes");
  // The recovery codes count as unsaved work until the box is ticked. The size goes from above 0
  // to 0 with that tick, before Done is pressed.
  expect(unsavedStore.getState().size).toBeGreaterThan(0);
  await userEvent.click(kept);
  await waitFor(() => expect(unsavedStore.getState().size).toBe(0));
  await press("Done");
  await press("Open with that passphrase");
  // The same words are typed for the earlier and the new passphrase. They still stand for two
  // different keys, as enabling derives the key with a salt of its own.
  await userEvent.type(await screen.findByLabelText("Earlier passphrase"), PARTED);
  await press("Open them");
  await waitFor(() => expect(screen.queryByText(/still encrypted/)).toBeNull());
  expect((await loadConversation("a")).messages[0]?.content).toBe("Geese");
  expect(countReadable()).toBe(0);
  const salt = fromBase64(authStore.getState().user?.encryption_salt ?? "");
  // Deriving from the composed form and the account's present salt must give the key in use,
  // although the decomposed form was typed.
  expect((await deriveSignInKeys(PARTED.normalize("NFC"), salt)).encKey).toEqual(getEncryptionKey());
  // Looks through the bodies of all requests since the service started, so a readable copy sent at
  // any step would show up, even one that was encrypted again later.
  const sent = vi.mocked(globalThis.fetch).mock.calls.map(([, init]) => String(init?.body));
  expect(sent.filter((body) => body.includes("Geese"))).toEqual([]);
  // Its title opens without the conversation.
  expect(cloud.db.prepare("SELECT sealed_head NOT NULL FROM conversations").pluck().get()).toBe(1);
});

// The disable request goes straight to the service, as it would from another device, and this
// browser learns of it from followEncryptionMode. The content key is then gone from use, yet "Open
// without it" still succeeds with what the browser has kept.
test("a browser that had the key opens them without the passphrase, which another device has given up", async () => {
  const { account } = await startTestService();
  await enablePrivateMode("forgotten since then");
  await saveChatConversation({ conversationId: "a", messages: [{ role: "user", content: "Geese" }] });
  await account.send("POST", "/v1/user/encryption/disable");
  await followEncryptionMode();
  expect(getEncryptionKey()).toBeNull();

  renderPage(<EncryptionModeSelector />);
  await press("Open with that passphrase");
  await press("Open without it");
  await waitFor(() => expect(screen.queryByText(/still encrypted/)).toBeNull());
  expect((await loadConversation("a")).messages[0]?.content).toBe("Geese");
});

test("whoever cancels while earlier conversations are opened keeps the others from the service", async () => {
  const { account, cloud, hold, requests } = await startTestService();
  await enablePrivateMode("forgotten since then");
  // Twenty conversations are enough for cancelling to fall between the first ones stored and the
  // rest.
  for (let at = 0; at < 20; at++)
    await saveChatConversation({ conversationId: `c${at}`, messages: [{ role: "user", content: "Geese" }] });
  await account.send("POST", "/v1/user/encryption/disable");
  await followEncryptionMode();
  const storing = "PATCH /v1/sync/conversations";
  // Holds back the storing request, so that Cancel is pressed while it is under way. goOn lets it
  // finish.
  const goOn = hold(storing);

  renderPage(<EncryptionModeSelector />);
  await press("Open with that passphrase");
  await press("Open without it");
  await waitFor(() => expect(requests).toContain(storing));
  // The listener is added before Cancel is pressed, or the event could pass unnoticed and the test
  // would wait forever.
  const ended = new Promise((resolve) =>
    window.addEventListener(CONVERSATIONS_CHANGED, resolve, { once: true }),
  );
  await press("Cancel");
  goOn();
  await ended;
  // What was already on its way is still stored, and nothing after it: of 20 conversations 10 stay
  // encrypted. SQLite's total adds up the flags, so it counts the encrypted rows.
  expect(cloud.db.prepare("SELECT total(encrypted) FROM conversations").pluck().get()).toBe(10);
});
