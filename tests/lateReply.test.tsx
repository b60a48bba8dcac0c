import { expect, test } from "vitest";
import { refuse } from "#service/errors.ts";
import { replyInTime } from "#service/lateReply.ts";
import { createApiClient } from "#src/lib/api/client.ts";

test("a reply that a model keeps waiting begins in time, and its failure is one to the web app", async () => {
  async function askLate(settle: () => Response) {
    let answer = () => {};
    const asked = new Promise<void>((resolve) => {
      answer = resolve;
    });
    const reply = await replyInTime(asked.then(settle), 0);
    expect(reply.headers.get("x-accel-buffering")).toBe("no");
    answer();
    return createApiClient({ base: "", send: async () => reply }).get("/v1/research");
  }
  expect(await askLate(() => Response.json({ answer: "Twelve" }))).toEqual({ answer: "Twelve" });
  const failure = refuse(402, "provider_quota", "The quota is used up.");
  const failing = askLate(() => {
    throw failure;
  });
  await expect(failing).rejects.toMatchObject({ status: 402, code: failure.code, message: failure.message });
  await expect(replyInTime(Promise.reject(failure))).rejects.toBe(failure);
});
