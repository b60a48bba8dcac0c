import { afterAll, expect, test } from "vitest";
import { register, startTestCloud, WEB } from "../../../testing/testCloud.ts";

const cloud = startTestCloud();
afterAll(() => cloud.close());

test("a shared answer loses personal details, a private one is only shared on purpose, and each is listed until its link is revoked", async () => {
  const browser = await register(cloud, "a@example.org");
  const receipt = {
    mode: "council",
    privacy_mode: "private",
    prompt: "Write to jane@example.org: DB_PASSWORD=Xk29fLq0vBn7, postgres://app:Xk29fLq0vBn7@localhost/app",
    // Nothing beside it tells that this is a password.
    synthesized_answer: "Dear jane@example.org, Xk29fLq0vBn7 is strong enough.",
    council_responses: [{ vendor: "openai", content: "jane@example.org" }],
  };
  expect((await browser.post("/v1/shares/receipt", receipt)).status).toBe(409);
  const { share_id } = (await browser.post("/v1/shares/receipt", { ...receipt, confirm_public_share: true }))
    .body;
  const { body, text } = await cloud.browser().get(`/v1/shares/receipt/${share_id}`);
  expect(body).toMatchObject({ mode: "council", attribution_url: WEB });
  expect(text).not.toMatch(/jane@|Xk29/);

  const { shares } = (await browser.get("/v1/shares?mode=link&target_type=public")).body;
  expect(shares).toMatchObject([{ id: share_id, note: expect.stringContaining("Write to") }]);
  await browser.delete(`/v1/shares/${share_id}`);
  expect((await cloud.browser().get(`/v1/shares/receipt/${share_id}`)).status).toBe(404);
});

test("whoever shares more answers than a list can hold ends a link first", async () => {
  const browser = await register(cloud, "b@example.org");
  const share = () =>
    browser.post("/v1/shares/receipt", { privacy_mode: "smart", prompt: "Geese fly south. ".repeat(300) });
  const { share_id } = (await share()).body;
  cloud.db
    .prepare("UPDATE share_receipts SET receipt = json_object('prompt', hex(zeroblob(?))) WHERE id = ?")
    .run(8 * 1_024 * 1_024, share_id);
  expect((await share()).status).toBe(409);
  await browser.delete(`/v1/shares/${share_id}`);
  expect((await share()).status).toBe(200);
});
