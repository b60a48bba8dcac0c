/** The list of an encrypted history, as it outlasts a reload. */
import { expect, it, vi } from "vitest";
import { startTestService } from "#tests/testService.tsx";
import { apiClient } from "../api/client.ts";
import { connectionStore } from "../api/connection.ts";
import { ENCRYPTION_KEY_CHANGED } from "../crypto/contentKey.ts";
import { listKept, readKeptGroup, type SealedOnDevice } from "../crypto/deviceKeyStore.ts";
import { authStore } from "../stores/auth.ts";
import { loadPrivateList } from "./privateList.ts";
import { uploadConversation } from "./upload.ts";

/**
 * Sorted, so that the tests do not depend on the order in which the list arrives.
 */
const titles = async () => (await loadPrivateList()).map(({ title }) => title).toSorted();
/** What the tab knows is gone then; the device still has its copy. */
const reload = () => window.dispatchEvent(new Event(ENCRYPTION_KEY_CHANGED));
/**
 * The title is also the id, which lets the tests delete a conversation by its title, through the
 * service or in its database.
 */
const save = (title: string) =>
  uploadConversation(
    { tool: "chatgpt", title, messages: [], created_at: "2024-05-01T10:00:00Z" },
    { conversationId: title },
  );

async function startPrivate() {
  const service = await startTestService();
  authStore.setState(({ user }) => ({ user: { ...user, encryption_mode: "private" } }));
  for (const title of ["Boiler", "Dentist", "Joists"]) await save(title);
  expect(await titles()).toEqual(["Boiler", "Dentist", "Joists"]);
  // The list is returned before it has been kept on the device. All 32 parts are written even for
  // three conversations, and recalling needs every one, so a reload before that would find no
  // whole list. The colon leaves out the entry that holds the cursor.
  await vi.waitFor(async () =>
    expect((await listKept()).filter((name) => name.startsWith("list:"))).toHaveLength(32),
  );
  return service;
}

it("is kept where only the account's key reads it, fetches what has changed, and goes with the sign-out", async () => {
  const { account } = await startPrivate();
  const kept = await readKeptGroup<SealedOnDevice>("list:");
  for (const { encrypted, sealed } of kept) {
    expect(encrypted).toBe(true);
    expect(Buffer.from(sealed.ciphertext).includes("Dentist")).toBe(false);
  }

  reload();
  // Deleted past the page, so the tab can learn of it only from the service's changes.
  await account.delete("/v1/threads/Boiler");
  await save("Roof");
  const get = vi.spyOn(apiClient, "get");
  expect(await titles()).toEqual(["Dentist", "Joists", "Roof"]);
  // A single request with "since" shows that the list came from the device and only the changes
  // were fetched.
  expect(get.mock.calls).toHaveLength(1);
  expect(JSON.stringify(get.mock.calls)).toContain("since");

  connectionStore.setState({ isLost: true });
  // The changed parts may still be on their way to the device, so each attempt drops what the tab
  // knows and reads the kept copy again.
  await vi.waitFor(async () => {
    reload();
    expect(await titles()).toEqual(["Dentist", "Joists", "Roof"]);
  });
  connectionStore.setState({ isLost: false });

  await authStore.getState().logout();
  await vi.waitFor(async () => expect(await listKept()).toEqual([]));
});

it("begins anew after the service had to go back to a backup", async () => {
  const { cloud } = await startPrivate();
  // Joists was saved last. With its change gone too, the service's newest change lies before the
  // one the device has followed up to, and no deletion is reported. Asking only for later changes
  // would leave Joists in the list.
  cloud.db.exec(
    "DELETE FROM conversations WHERE id = 'Joists'; DELETE FROM conversation_changes WHERE id = 'Joists'",
  );
  reload();
  expect(await titles()).toEqual(["Boiler", "Dentist"]);
});
