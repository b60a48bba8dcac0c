/*
 * Checks what can be seen of a bridge call from outside: its envelope, the one event that counts
 * it, and the lines it logs. `play` builds a new dispatcher for each call, with a fixed clock and
 * collected events and lines. The first table gives it handlers that answer or fail in different
 * ways, the second one calls that stop before a handler. The last test builds its own dispatcher,
 * because it needs a clock that moves and a listener that throws.
 */
import { expect, test } from "vitest";
import { CodedError } from "#node/errors.ts";
import { type BridgeCallEvent, type BridgeHandler, createDispatcher } from "./dispatcher.ts";
import { notImplemented } from "./handlers.ts";

/**
 * Has a text as `code`, as failures of Node.js do, yet must not pass for a coded error: the table
 * expects its message, with the path in it, to stay out of both the envelope and the log.
 */
const fileFailure = Object.assign(new Error("open '/home/ann/x'"), { code: "ENOENT", syscall: "open" });
/**
 * Takes any value and not just errors, since a handler can also throw null.
 */
const fail = (failure: unknown) => () => {
  throw failure;
};

/** Dispatches one call, `handler` being that of `system.notify`, and gives all that can be seen of it. */
async function play(handler: BridgeHandler | undefined, channel: string, payload: unknown) {
  const events: BridgeCallEvent[] = [];
  const lines: string[] = [];
  // Without a handler the namespace is there but empty, which leads to "no handler registered" and
  // not to an unknown method.
  const { dispatch } = createDispatcher(
    { system: handler ? { notify: handler } : {} },
    { onEvent: (event) => void events.push(event), log: (line) => void lines.push(line), now: () => 7 },
  );
  const envelope = await dispatch(channel, payload);
  // Holds for every call made through `play`, and makes it enough to look at the first event
  // below.
  expect(events).toHaveLength(1);
  return { envelope, outcome: events[0]?.outcome, event: events[0], lines };
}

/**
 * The same for every hidden failure, so the caller cannot tell a missing file from a blocked
 * secret. Only the outcome and the log differ.
 */
const internal = { ok: false, error: { code: "INTERNAL_ERROR", message: "internal error" } };
/**
 * `details` becomes a key only when it is given, as in the dispatcher itself.
 */
const refused = (code: string, message: string, details?: unknown) => ({
  ok: false,
  error: { code, message, ...(details !== undefined && { details }) },
});

// The columns are the case, the handler, the envelope, the outcome and the logged lines. Failures
// whose text may be shown log nothing; hidden ones log the channel and the error's name, but not
// its message.
test.each<[string, BridgeHandler, object, string, string[]]>([
  ["a result", () => ({ shown: true }), { ok: true, data: { shown: true } }, "success", []],
  ["no result", () => undefined, { ok: true, data: undefined }, "success", []],
  [
    "a coded failure",
    fail(new CodedError("NO_IDENTITY", "There is none.")),
    refused("NO_IDENTITY", "There is none."),
    "error",
    [],
  ],
  [
    "a missing provider",
    notImplemented("system.notify"),
    refused("NOT_IMPLEMENTED", "system.notify is not implemented yet", {
      capability: "system.notify",
      available: false,
      retryable: false,
    }),
    "not_implemented",
    [],
  ],
  [
    "a failure of the system, with a path in its message",
    fail(fileFailure),
    internal,
    "error",
    ["[corvane-desktop] bridge handler error in system.notify (Error)"],
  ],
  [
    "a full disk, which the user can mend",
    fail(
      Object.assign(new Error("ENOSPC: no space left, write '/media/ann/stick'"), {
        code: "ENOSPC",
        errno: -28,
      }),
    ),
    refused("DISK_FULL", "The disk is full. Free some space, and try again."),
    "error",
    [],
  ],
  [
    "a failure of Node.js, with an address in its message",
    () => new URL("/home/ann"),
    internal,
    "error",
    ["[corvane-desktop] bridge handler error in system.notify (TypeError)"],
  ],
  [
    "a number as code",
    fail(Object.assign(new TypeError("x"), { code: 5 })),
    internal,
    "error",
    ["[corvane-desktop] bridge handler error in system.notify (TypeError)"],
  ],
  [
    "something thrown that is no error",
    fail(null),
    internal,
    "error",
    ["[corvane-desktop] bridge handler error in system.notify (Error)"],
  ],
  [
    "a secret in the result",
    () => ({ vault: { contentKey: "k" } }),
    internal,
    "blocked",
    ["[corvane-desktop] bridge handler system.notify produced a forbidden shape (Error)"],
  ],
])("%s", async (_what, handler, envelope, outcome, lines) => {
  // The payload has to satisfy the schema of `system.notify`, or the call would end as a
  // validation error before the handler runs. Lists are compared in full, so an empty `lines`
  // demands silence.
  expect(await play(handler, "system.notify", { title: "t", body: "b" })).toMatchObject({
    envelope,
    outcome,
    lines,
  });
});

// The rows also fix the order of the checks. No handler is registered for `system.getVersion` in
// either row, yet with `{}` the payload is blamed first, and only without a payload does the
// missing handler show. "system.toString" makes sure that a name inherited from `Object.prototype`
// is not taken for a method.
test.each<[string, unknown, object, Partial<BridgeCallEvent>]>([
  [
    "chat.nope",
    undefined,
    refused("UNKNOWN_METHOD", "no such bridge method: chat.nope"),
    { category: "chat", action: "chat.nope", outcome: "error" },
  ],
  [
    "",
    undefined,
    refused("UNKNOWN_METHOD", "no such bridge method: "),
    { category: "bridge", action: "unknown", outcome: "error" },
  ],
  [
    "system.getVersion",
    {},
    refused("VALIDATION_ERROR", "invalid payload for system.getVersion", [
      { path: "$", message: "expected no payload" },
    ]),
    { outcome: "validation_error" },
  ],
  [
    "system.getVersion",
    undefined,
    refused("UNKNOWN_METHOD", "no handler registered for system.getVersion"),
    { outcome: "error" },
  ],
  [
    "system.toString",
    undefined,
    refused("UNKNOWN_METHOD", "no such bridge method: system.toString"),
    { outcome: "error" },
  ],
])("%j with payload %j never reaches a handler", async (channel, payload, envelope, event) => {
  const seen = await play(undefined, channel, payload);
  expect(seen.envelope).toEqual(envelope);
  expect(seen.event).toMatchObject(event);
});

test("neither a failing count nor a clock set back changes the answer", async () => {
  // Start and end of the call: 400 - 1000 would be -600, which has to be counted as 0.
  const times = [1000, 400];
  let durationMs: number | undefined;
  const { dispatch } = createDispatcher(
    { system: { getVersion: () => ({ version: "1" }) } },
    {
      now: () => times.shift() ?? 0,
      onEvent: (event) => {
        // Stored before the throw, so the test can still see the duration that the failing
        // listener was given.
        durationMs = event.durationMs;
        throw new Error("full");
      },
    },
  );
  expect(await dispatch("system.getVersion")).toEqual({ ok: true, data: { version: "1" } });
  expect(durationMs).toBe(0);
});
