/** Writing a conversation and reading it back, against the real service. */
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { expect, it, vi } from "vitest";
import { register } from "#service/testing/testCloud.ts";
import { startTestService } from "#tests/testService.tsx";
import { apiClient } from "../api/client.ts";
import { clearEncryptionKey, getEncryptionKey } from "../crypto/contentKey.ts";
import { authStore } from "../stores/auth.ts";
import { toHistoryMessage } from "./record.ts";
import { loadConversation, openConversationBody } from "./stored.ts";
import { saveChatConversation } from "./upload.ts";

/**
 * Each call saves under the same id, so turns of one test compete for one conversation.
 */
const turn = (prompt: string, more = {}) =>
  saveChatConversation({
    conversationId: "c",
    messages: [{ role: "user", content: prompt }],
    ...more,
  });

it("keeps false and 0 of three fields, and nothing else that is empty or the page's own", () => {
  const message = {
    role: "assistant",
    content: "",
    cache_hit: false,
    latency_ms: 0,
    model: "",
    council_responses: [],
    _streaming: true,
  };
  expect(toHistoryMessage(message)).toEqual({
    role: "assistant",
    content: "",
    cache_hit: false,
    latency_ms: 0,
  });
});

it("uploads one turn at a time, and of those that wait only the newest", async () => {
  const { requests } = await startTestService();
  const post = vi.spyOn(apiClient, "post");
  const first = turn("one");
  // The first upload must be under way before the others are asked for, or it too would be one
  // that waits and could be replaced. The spy serves only to notice that moment.
  await vi.waitUntil(() => post.mock.calls.length > 0, { interval: 0 });
  post.mockRestore();
  // "two" waits behind "one" until "three" takes its place, so its promise answers false and two
  // uploads are sent for three turns.
  expect(await Promise.all([first, turn("two"), turn("three")])).toEqual([true, false, true]);
  expect(requests.filter((request) => request === "POST /v1/sync/upload")).toHaveLength(2);
  expect((await loadConversation("c")).title).toBe("three");
  // This account has not been switched to private, so a turn that may only be saved encrypted is
  // turned down with false, not an error.
  expect(await turn("private", { onlyEncrypted: true })).toBe(false);
});

it("saves nothing in the account of whoever has signed in in another tab", async () => {
  const service = await startTestService();
  const { user } = authStore.getState();
  const ben = await register(service.cloud, "ben@example.org");
  await service.signInAs(ben);
  // The session is Ben's by now, while this tab gets its earlier user back. That is the state of a
  // tab that has not noticed the sign-in elsewhere.
  authStore.setState({ user });
  await expect(turn("Ada's question")).rejects.toMatchObject({ code: "another_account" });
  expect((await ben.get("/v1/sync/conversation/c")).status).toBe(404);
});

it("gives the service only ciphertext of a Private account, which Node's own cipher opens", async () => {
  const { account } = await startTestService();
  authStore.setState(({ user }) => ({ user: { ...user, encryption_mode: "private" } }));
  await turn("A secret");

  // Read through the account's own client, so the body is what the service holds, before the page
  // decrypts anything. The title beside the blob is a general one; the real title lies inside the
  // ciphertext.
  const { body } = await account.get("/v1/sync/conversation/c");
  expect(body).toMatchObject({ title: "Private conversation", storageMode: "e2e" });
  const { iv, ciphertext } = JSON.parse(atob(body.blob));
  const sealed = Buffer.from(ciphertext, "base64");
  const decipher = createDecipheriv(
    "aes-256-gcm",
    getEncryptionKey() as Uint8Array,
    Buffer.from(iv, "base64"),
  );
  // Web Crypto appends the 16-byte GCM tag to the ciphertext, while Node takes it separately. It
  // has to be set before final(), which adds no text here but throws if the tag does not match.
  decipher.setAuthTag(sealed.subarray(-16));
  expect(JSON.parse(`${decipher.update(sealed.subarray(0, -16))}${decipher.final()}`).title).toBe("A secret");
  expect((await loadConversation("c")).title).toBe("A secret");

  // Without the key the conversation must fail with a problem the page can name, and not open as
  // an empty or garbled one.
  await clearEncryptionKey();
  await expect(loadConversation("c")).rejects.toMatchObject({ problem: "vault-init" });
});

it("opens the older form whose fields stand beside the blob, and a plain record that was flagged encrypted", async () => {
  await startTestService();
  const iv = randomBytes(12);
  const cipher = createCipheriv("aes-256-gcm", getEncryptionKey() as Uint8Array, iv);
  const ciphertext = cipher.update('{"tool":"old"}', "utf8", "hex") + cipher.final("hex");
  // Here the fields are hex, unlike the base64 inside today's blob. The tag can be asked for only
  // after final(), which has run for the ciphertext above.
  const older = {
    blob: "{}",
    iv: iv.toString("hex"),
    ciphertext,
    authTag: cipher.getAuthTag().toString("hex"),
  };

  expect(await openConversationBody(older)).toEqual({ tool: "old" });
  // The flag alone does not decide: a blob that is readable JSON with messages opens as it is,
  // while one that is neither JSON nor ciphertext is refused.
  expect(await openConversationBody({ blob: '{"messages":[]}', encrypted: true })).toEqual({ messages: [] });
  await expect(openConversationBody({ blob: "noise" })).rejects.toThrow("Conversation data is unavailable.");
});
