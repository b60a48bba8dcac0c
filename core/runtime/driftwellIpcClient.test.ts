/*
 * Runs the IPC client against a real server on a local socket, in a fresh temporary folder for
 * each test. A script tells the peer what to write for each line it gets, and the received lines
 * are kept so that tests can compare them to the letter. The first line of a connection is the
 * login, the second the command, and later ones come from an open subscription. The last tests put
 * the update and status providers on top of the same client.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  createDriftwellIpcClient,
  createRuntimeStatusProvider,
  createUpdateStatusProvider,
  type IpcClientOptions,
} from "./driftwellIpcClient.ts";
import { withoutTypes, withTypes } from "./testing/testClient.ts";

/**
 * The client accepts a handshake only with a known version, ok and authenticated all in place; the
 * failures below change or leave out one or more of them.
 */
const WELCOME = { ok: true, authenticated: true, protocolVersion: 2 };

let folder: string;
let received: string[];
let stop: () => void;

// The token file ends with a newline that the client has to trim, since the login line is expected
// to hold "the-token" alone. The empty stop lets a test without a peer be cleaned up too.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "ipc-client-"));
  writeFileSync(join(folder, "token"), "the-token\n");
  received = [];
  stop = () => {};
});
afterEach(() => {
  stop();
  rmSync(folder, { recursive: true, force: true });
});

/** A peer that does what the script says with each line it gets. */
async function peer(script: (socket: Socket, line: string, count: number) => void): Promise<void> {
  // Closing a server only stops new connections, so the open ones are remembered to be destroyed
  // in stop.
  const sockets = new Set<Socket>();
  const server = createServer((socket) => {
    // Counts the lines of this connection alone, so 0 is the login again for every new request.
    let count = 0;
    let pending = "";
    sockets.add(socket);
    // Without a listener, an error on a socket would be thrown; a client that hangs up while the
    // peer writes can cause one.
    socket.on("error", () => {});
    socket.on("data", (piece) => {
      const lines = (pending + piece).split("\n");
      // The last part has no newline yet and waits for the next piece; it is "" when the piece
      // ended with a full line.
      pending = lines.pop() ?? "";
      for (const line of lines) {
        received.push(line);
        script(socket, line, count++);
      }
    });
  });
  // The client looks at the socket's owner before it connects, so the socket has to exist first.
  await new Promise<void>((resolve) => server.listen(join(folder, "socket"), resolve));
  stop = () => {
    server.close();
    for (const socket of sockets) socket.destroy();
  };
}
const client = (options: IpcClientOptions = {}) =>
  withoutTypes(
    createDriftwellIpcClient({
      endpoint: join(folder, "socket"),
      tokenPath: join(folder, "token"),
      // A busy machine is slow, not wrong.
      timeoutMs: 30_000,
      ...options,
    }),
  );
/**
 * JSON escapes newlines inside strings, so each value stays on one line.
 */
const line = (value: unknown) => `${JSON.stringify(value)}\n`;
/** Welcomes, then answers the command. */
const answering = (reply: string) => (socket: Socket, _: string, count: number) =>
  socket.write(count === 0 ? line(WELCOME) : reply);

test("what goes over the wire, to the letter", async () => {
  await peer(answering(line({ conversations: [] })));
  const ipc = client();
  expect(ipc.negotiatedProtocolVersion()).toBeUndefined();
  // The undefined tool disappears in the JSON, as the second line below shows.
  expect(await ipc.request("LIST_CONVERSATIONS", { limit: 1, tool: undefined })).toEqual({
    conversations: [],
  });
  expect(ipc.negotiatedProtocolVersion()).toBe(2);
  // The login goes out with version 1 and offers 1 and 2. The peer picks 2, and the command after
  // it carries 2.
  expect(received).toEqual([
    '{"type":"AUTH","token":"the-token","protocolVersion":1,"supportedProtocolVersions":[1,2],"contractVersions":{"capture":[1]}}',
    '{"type":"LIST_CONVERSATIONS","limit":1,"protocolVersion":2}',
  ]);
});

const MISMATCH = /older than this version/;
/**
 * Name, answer, expected code, message and, if any, the daemon's own code. The limit is 2,000
 * bytes: 600 birds of 4 bytes make 2,400 and fail, though they are only 1,200 UTF-16 units.
 */
const failures: [string, string, string, RegExp | string, string?][] = [
  [
    "a version unknown here",
    line({ ...WELCOME, protocolVersion: 3 }),
    "RUNTIME_PROTOCOL_ERROR",
    /unsupported/,
  ],
  ["a refusal without a version", line({ ok: false }), "RUNTIME_PROTOCOL_ERROR", /unsupported/],
  [
    "a refused token",
    line({ ok: false, protocolVersion: 1 }),
    "RUNTIME_AUTH_FAILED",
    /authentication failed/,
  ],
  ["no JSON", "hello\n", "RUNTIME_PROTOCOL_ERROR", /invalid data/],
  ["JSON that is no object", "[1]\n", "RUNTIME_PROTOCOL_ERROR", /invalid data/],
  ["a line without end", "x".repeat(3_000), "RUNTIME_PROTOCOL_ERROR", /too large/],
  ["few characters of many bytes", "\u{1F426}".repeat(600), "RUNTIME_PROTOCOL_ERROR", /too large/],
  [
    "a command it lacks",
    line(WELCOME) + line({ error: "Unknown message type: X" }),
    "RUNTIME_VERSION_MISMATCH",
    MISMATCH,
  ],
  [
    "the code for that",
    line(WELCOME) + line({ error: "?", code: "IPC_COMMAND_UNSUPPORTED" }),
    "RUNTIME_VERSION_MISMATCH",
    MISMATCH,
  ],
  [
    "a refusal",
    line(WELCOME) + line({ error: "No.", code: "NOPE" }),
    "RUNTIME_COMMAND_FAILED",
    "No.",
    "NOPE",
  ],
  [
    "a refusal with a number",
    line(WELCOME) + line({ error: "No.", code: 7 }),
    "RUNTIME_COMMAND_FAILED",
    "No.",
  ],
];
test.each(failures)("a peer that answers with %s", async (_, answer, code, message, daemonCode) => {
  // The whole answer goes out at the login, so a welcome and the reply after it can arrive in one
  // piece.
  await peer((socket, _line, count) => count === 0 && socket.write(answer));
  const failure = await client({ maxResponseBytes: 2_000 })
    .request("X")
    .catch((thrown) => thrown);
  expect(failure).toMatchObject({ code, message: expect.stringMatching(message) });
  // A code that is no string, like 7, is not kept, so undefined is expected there.
  expect(failure.daemonCode).toBe(daemonCode);
});

test("no daemon, no token, an empty token, a silent daemon and one that hangs up", async () => {
  const notRunning = { code: "RUNTIME_UNAVAILABLE", message: "Corvane's local service is not running." };
  // No socket exists yet, so looking up its owner fails. The message expected here also relies on
  // a disk with room, as the client words a full one differently.
  await expect(client().request("X")).rejects.toMatchObject(notRunning);
  await peer((socket, _, count) => (count === 0 ? socket.write(line(WELCOME)) : socket.destroy()));
  await expect(client({ tokenPath: join(folder, "none") }).request("X")).rejects.toMatchObject(notRunning);
  await expect(client({ readToken: () => " \n" }).request("X")).rejects.toMatchObject(notRunning);
  // A missing or blank token fails before any connection is made.
  expect(received).toEqual([]);
  await expect(client().request("X")).rejects.toMatchObject({
    code: "RUNTIME_UNAVAILABLE",
    message: "Corvane's local service closed the connection.",
  });
  // The next peer listens on the same path, so the first has to be gone.
  stop();
  await peer(() => {});
  // The third argument replaces the client's 30 seconds for this call, and the time for the
  // handshake counts towards it.
  await expect(client().request("X", {}, 30)).rejects.toMatchObject({ code: "RUNTIME_TIMEOUT" });
});

test("a socket that another user has made gets nothing", async () => {
  await peer(answering(line({})));
  const own = process.getuid?.() ?? 0;
  // Moves the user instead of the socket: with the mocked id, the socket appears to belong to
  // somebody else.
  const getuid = vi.spyOn(process as { getuid(): number }, "getuid").mockReturnValue(own + 1);
  await expect(client().request("X")).rejects.toMatchObject({ code: "RUNTIME_UNAVAILABLE" });
  getuid.mockRestore();
  expect(received).toEqual([]);
});

test("a reply may come byte by byte, between blank lines", async () => {
  // The letter takes 2 bytes and the bird 4, so pieces of one byte cut through characters. The
  // blank lines in front must be skipped, not taken for the reply.
  const reply = Buffer.from(`\n  \n${line({ text: "ä\u{1F426}\n" })}`);
  const dribble = async (socket: Socket) => {
    for (const byte of reply) {
      socket.write(Buffer.of(byte));
      await new Promise(setImmediate);
    }
  };
  await peer((socket, _, count) => (count === 0 ? socket.write(line(WELCOME)) : void dribble(socket)));
  expect(await client().request("X")).toEqual({ text: "ä\u{1F426}\n" });
});

test("a subscription delivers in order, sends on its connection and tells once that it ended", async () => {
  await peer((socket, _, count) => {
    // The opening line and the first event come in one piece.
    if (count === 1)
      socket.write(line({ hint: "wait" }) + line({ ok: true, runId: "r1" }) + line({ event: 1 }));
    else socket.write(count === 0 ? line(WELCOME) : line({ event: 2 }) + line({ event: 3 }));
    // The peer's fourth line, BYE, gets events 2 and 3 once more before the end, so the list of
    // events is not compared again after it.
    if (count === 3) socket.end();
  });
  const events: unknown[] = [];
  const onClose = vi.fn();
  const subscription = await client().subscribe(
    "WATCH",
    {},
    ({ event }) => {
      events.push(event);
      // Event 3 must still arrive after this throw.
      if (event === 2) throw new Error("a subscriber's own fault");
    },
    { onClose },
  );
  expect(subscription.runId).toBe("r1");
  expect(subscription.send("RESULT", { callId: "c" })).toBe(true);
  await vi.waitFor(() => expect(events).toEqual([1, 2, 3]));
  expect(received.at(-1)).toBe('{"type":"RESULT","callId":"c","protocolVersion":2}');
  subscription.send("BYE");
  await vi.waitFor(() => expect(onClose).toHaveBeenCalledTimes(1));
  expect(subscription.send("LATE")).toBe(false);
});

// The last case has neither an error nor ok: true, so it neither refuses nor opens, and only the
// timer ends it. Its 100 ms keep the test short.
test.each<[string, (socket: Socket) => unknown, object, number?]>([
  ["refuses", (socket) => socket.write(line({ error: "No.", code: "NOPE" })), { daemonCode: "NOPE" }],
  ["ends", (socket) => socket.destroy(), { message: "Corvane's local service closed the connection." }],
  [
    "says nothing that opens it",
    (socket) => socket.write(line({ ok: false })),
    { code: "RUNTIME_TIMEOUT", message: "Corvane's local service did not open the subscription in time." },
    100,
  ],
])("a daemon that %s while a subscription opens", async (_, answer, failure, timeoutMs = 30_000) => {
  const onClose = vi.fn();
  await peer((socket, _line, count) => (count === 0 ? socket.write(line(WELCOME)) : answer(socket)));
  const opening = client({ timeoutMs }).subscribe("WATCH", {}, undefined, { onClose });
  await expect(opening).rejects.toMatchObject(failure);
  // A subscription that never opened is reported by the rejection alone.
  expect(onClose).not.toHaveBeenCalled();
});

test.each(["no JSON\n", "x".repeat(3_000)])(
  "an open subscription ends with a line that cannot be read",
  async (event) => {
    await peer((socket, _, count) => {
      // Written only after GO, when the subscription is already open; earlier it would make the
      // opening fail instead.
      if (count === 2) socket.write(event);
      else socket.write(count === 0 ? line(WELCOME) : line({ ok: true }));
    });
    const [onEvent, onClose] = [vi.fn(), vi.fn()];
    const subscription = await client({ maxResponseBytes: 2_000 }).subscribe("WATCH", {}, onEvent, {
      onClose,
    });
    subscription.send("GO");
    await vi.waitFor(() => expect(onClose).toHaveBeenCalledTimes(1));
    expect(onEvent).not.toHaveBeenCalled();
  },
);

test("a subscription that its owner closes is silent from then on", async () => {
  await peer(answering(line({ ok: true })));
  const onClose = vi.fn();
  const subscription = await client().subscribe("WATCH", {}, undefined, { onClose });
  subscription.close();
  expect(subscription.send("LATE")).toBe(false);
  // Destroying the socket makes it emit its own close a little later; the wait gives that event
  // time to reach onClose, which it must not.
  await new Promise((resolve) => setTimeout(resolve, 30));
  expect(onClose).not.toHaveBeenCalled();
});

// A reason that is no string is dropped, and an unknown state becomes "unavailable". A refusal
// counts as "check-failed", since the daemon did answer.
test.each([
  ['{"state":"available","version":"1.2.3","reason":5}', { state: "available", version: "1.2.3" }],
  ['{"state":"soon"}', { state: "unavailable" }],
  ['{"error":"No."}', { state: "unavailable", reason: "check-failed" }],
])("the daemon's word on updates after %s", async (reply, status) => {
  await peer(answering(`${reply}\n`));
  expect(await createUpdateStatusProvider(withTypes(client()))()).toEqual(status);
});

// Only a literal false degrades the state, so the string "false" is ignored. A count must be a
// number: "7" becomes 0, while -2 passes as it is.
test.each([
  [
    "{}",
    { state: "ready", pendingCount: 0, syncEnabled: false, message: "Corvane's local service is connected." },
  ],
  [
    '{"engineReachable":false,"pendingCount":-2}',
    { state: "degraded", engineReachable: false, pendingCount: -2 },
  ],
  ['{"engineReachable":"false","pendingCount":"7"}', { state: "ready", pendingCount: 0 }],
  ['{"error":"Unknown message type: X"}', { state: "unavailable", compatibility: "incompatible" }],
  [
    "",
    {
      state: "unavailable",
      compatibility: "unknown",
      message: "Corvane's local service did not respond in time.",
    },
  ],
])("the status after %s", async (reply, status) => {
  await peer(answering(reply && `${reply}\n`));
  // The empty reply stands for a daemon that welcomes and then stays silent, so that case waits
  // for the timeout and gets a short one.
  const timeoutMs = reply ? 30_000 : 100;
  expect(await createRuntimeStatusProvider(withTypes(client({ timeoutMs })))()).toMatchObject(status);
});
