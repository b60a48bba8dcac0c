/*
 * Drives the vendor key routes as a new user: storing a key, listing and reading keys, and
 * validating them against the scene's scripted vendors.
 */
import { expect, test } from "vitest";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { setUpChatScene } from "../chat/testing/chatScene.ts";

const scene = setUpChatScene();

test("vendor keys are only stored encrypted", async () => {
  const browser = await scene.newUser();
  const store = (key_blob: string) => browser.post("/v1/byok/openai", { key_blob, label: "OpenAI" });
  // Not the JSON envelope that the next step sends, hence 400. The later list of length 1 shows
  // that this attempt left no entry.
  expect((await store("sk-in-clear")).status).toBe(400);
  expect((await store('{"iv":"00ff","ciphertext":"0a0b"}')).status).toBe(200);
  expect((await browser.get("/v1/byok")).body.vendors).toHaveLength(1);
  expect((await browser.get("/v1/byok/google")).body).toEqual({});
  expect((await browser.post("/v1/byok/validate", { vendor: "openai", key: TEST_KEY })).body.valid).toBe(
    true,
  );
  expect((await browser.post("/v1/byok/validate", { vendor: "openai", key: "wrong" })).body.valid).toBe(
    false,
  );
  for (const key of [`“${TEST_KEY}”`, `"${TEST_KEY}"`, `OPENAI_API_KEY=${TEST_KEY}`])
    expect((await browser.post("/v1/byok/validate", { vendor: "openai", key })).body).toEqual({
      valid: false,
      reason: expect.stringContaining("Paste the key alone"),
    });
  const message = "Generative Language API has not been used in this project. Enable it.";
  // Queued before the request that uses it up. The vendor's own message has to reach the user,
  // since it names the remedy.
  scene.vendors.answerNext({ status: 403, body: { error: { message } } });
  expect((await browser.post("/v1/byok/validate", { vendor: "google", key: TEST_KEY })).body).toEqual({
    valid: false,
    reason: expect.stringContaining(message),
  });
});
