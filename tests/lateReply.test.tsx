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
    const reply = await replyInTime(asked.then(settle), Promise.resolve(), 0);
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
  await expect(replyInTime(Promise.reject(failure), Promise.resolve())).rejects.toBe(failure);
});

test("a stream stays one where its question took minutes to arrive", async () => {
  const stream = new Response("data: {}\n\n", { headers: { "content-type": "text/event-stream" } });
  let answer = (_: Response) => {};
  const asked = new Promise<Response>((resolve) => {
    answer = resolve;
  });
  const never = new Promise<never>(() => {});
  const reply = replyInTime(asked, never, 0);
  // This one is due later.
  await replyInTime(never, Promise.resolve(), 0);
  answer(stream);
  expect(await reply).toBe(stream);
});
