/*
 * Runs the account service against a session whose `cloud` gives prepared replies, so each test
 * sees what the service makes of a lost line, a late failure or a reply in pieces.
 */
import { expect, test, vi } from "vitest";
import { createAccountService } from "./accountService.ts";

// Both losses end as CLOUD_UNREACHABLE: the rejection has no code, and the 502 has a body that
// isn't JSON. Only that code lets a key be used again.
test.each([
  () => Promise.reject(new Error("The line was cut.")),
  () => new Response("<html>A proxy's</html>", { status: 502 }),
])(
  "a note that is posted again because no answer came keeps its key, and a list never has one",
  async (lose) => {
    const keys: (string | null)[] = [];
    const service = createAccountService(
      {
        onChange: () => () => {},
        async cloud(_: string, init?: RequestInit) {
          keys.push(new Headers(init?.headers).get("idempotency-key"));
          // The key is noted first, so a length of 1 means the first request.
          if (keys.length === 1) return lose();
          return Response.json({});
        },
      } as never,
      { isLocalOnly: () => false, onChange: () => () => {} },
    );
    // The lost first request rejects; uncaught, it would end the loop before the repeat.
    const ask = (command: string) =>
      service.askPeople(command, { content: "ok" }, new AbortController().signal).catch(() => {});
    for (const command of ["POST_ROOM_ENTRY", "POST_ROOM_ENTRY", "POST_ROOM_ENTRY", "LIST_SPACES"])
      await ask(command);
    expect(keys[1]).toBe(keys[0]);
    // The second request was answered, which uses up the key, so the same note posted again counts
    // as new.
    expect(keys[2]).not.toBe(keys[0]);
    expect([typeof keys[0], keys[3]]).toEqual(["string", null]);
  },
);

test("what fails after its reply has begun is refused, and no empty result", async () => {
  // The HTTP status is 200 here; `late_status` alone turns the reply into a refusal.
  const reply = { error: "routine_failed", message: "OpenAI did not answer in time.", late_status: 422 };
  const service = createAccountService(
    { onChange: () => () => {}, cloud: async () => Response.json(reply) } as never,
    { isLocalOnly: () => false, onChange: () => () => {} },
  );
  await expect(
    service.ask("POST /v1/routines/:id/run-now", { params: { id: "costs" } }),
  ).rejects.toMatchObject({
    message: reply.message,
    details: { status: 422 },
  });
});

test("each piece of a long reply tells that the line is alive", async () => {
  // Neither piece parses alone, so they must be joined first.
  const pieces = ['{"cursor":', "4}"].map((text) => Buffer.from(text));
  const service = createAccountService(
    { onChange: () => () => {}, cloud: async () => new Response(ReadableStream.from(pieces)) } as never,
    { isLocalOnly: () => false, onChange: () => () => {} },
  );
  const onPiece = vi.fn();
  const request = { query: { since: 0, limit: 50 }, onPiece };
  expect(await service.ask("GET /v1/sync/delta", request)).toEqual({ cursor: 4 });
  expect(onPiece).toHaveBeenCalledTimes(2);
});
