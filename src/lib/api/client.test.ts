/*
 * Drives the API client and the session refresh through injected send functions, so that each test
 * decides what the service answers, how late and how often. The refresh tests count requests to
 * the refresh endpoint and compare the outcome, a pair of ok and hardLogout that tells a session
 * that has ended from a failure that may pass. The later tests feed the client error bodies,
 * streams cut at awkward places and replies that never come. The sign-in state is shared by the
 * tests, and a user is signed in before each one.
 */
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { markDesktopWindow } from "../desktopWindow.ts";
import { authStore } from "../stores/auth.ts";
import { createApiClient } from "./client.ts";
import { clientDiagnostics } from "./diagnostics.ts";
import { createSessionRefresh } from "./sessionRefresh.ts";

const json = (status: number, body: unknown = {}) =>
  new Response(JSON.stringify(body), { status, headers: { "Content-Type": "application/json" } });

/** A service whose session has lapsed until the refresh endpoint has answered with a 2xx. */
function lapsedService(refreshStatuses: number[]) {
  const calls: string[] = [];
  let renewed = false;
  // Answers by path: the refresh endpoint takes its next status from the list, and any other path
  // gets 401 until a refresh has succeeded. Successful answers echo the path, so a test can tell
  // whose answer it got.
  const send = vi.fn(async (url: string | URL | Request) => {
    const path = String(url);
    calls.push(path);
    if (!path.endsWith("/auth/refresh"))
      return renewed ? json(200, { path }) : json(401, { error: "expired" });
    // The delay keeps a refresh under way long enough for other requests to fail with 401 and join
    // it.
    await new Promise((resolve) => setTimeout(resolve, 5));
    // shift() empties the caller's array, and once it is empty the answer is 200. One try more
    // than a test expects would therefore succeed and change the outcome.
    const status = refreshStatuses.shift() ?? 200;
    renewed ||= status === 200;
    return json(status);
  });
  return { send, refreshes: () => calls.filter((path) => path.endsWith("/auth/refresh")).length };
}

/**
 * Passed as the refresh's pause, it resolves at once, so tests with several tries don't wait
 * between them.
 */
const pause = async () => {};

/** Several tabs of one browser: they share its locks, and nothing else but what they tell each other. */
function createTabs(count: number, send: typeof fetch) {
  // The tail of a queue: each task starts when the one before it has resolved, which makes the
  // lock exclusive. The lock's name is ignored, as one queue serves all tabs. A task that rejected
  // would keep the later ones from running.
  let last: Promise<unknown> = Promise.resolve();
  const locks = {
    request(_name: string, task: () => unknown) {
      last = last.then(task);
      return last;
    },
  } as unknown as Pick<LockManager, "request">;
  return Array.from({ length: count }, () => createSessionRefresh({ base: "", send, locks }));
}

// A refresh does nothing for a user who is signed out, so every test needs this sign-in, also
// after one that has signed out.
beforeEach(() => authStore.getState().login({ id: "mara" }));
afterEach(() => vi.restoreAllMocks());

describe("a lapsed session", () => {
  it("is renewed once for all requests of a tab, and each is sent again", async () => {
    const { send, refreshes } = lapsedService([200]);
    const refresh = createSessionRefresh({ base: "", send, pause, locks: undefined });
    const client = createApiClient({ base: "", send, refresh });
    // All three are sent before any answer is in, so their 401s meet a single renewal.
    const answers = await Promise.all(["/a", "/b", "/c"].map((path) => client.get(path)));
    expect(answers).toEqual([{ path: "/a" }, { path: "/b" }, { path: "/c" }]);
    expect(refreshes()).toBe(1);
  });

  it("is renewed by one tab at a time, and a waiting tab takes over what the first has renewed", async () => {
    const statuses = [503, 200];
    let running = 0;
    let most = 0;
    // Counts the requests under way at the same time. The 5 ms give a second tab the time to
    // overlap, so without the lock `most` could reach 2.
    const send = vi.fn(async () => {
      running += 1;
      most = Math.max(most, running);
      await new Promise((resolve) => setTimeout(resolve, 5));
      running -= 1;
      return json(statuses.shift() ?? 200);
    });
    const tabs = createTabs(2, send);
    const renewed = { ok: true, hardLogout: false };
    expect(await Promise.all(tabs.map((refresh) => refresh()))).toEqual([renewed, renewed]);
    // The first attempt fails, so the second tab tries itself; the first then finds its work done.
    expect({ most, sent: send.mock.calls.length }).toEqual({ most: 1, sent: 2 });
  });

  it("is not renewed again for a request that was sent before the renewal", async () => {
    const { send, refreshes } = lapsedService([200]);
    const refresh = createSessionRefresh({ base: "", send, pause, locks: undefined });
    // Lies before both calls. The first call renews the session, which is then newer than the
    // request, so the second call reports success without asking the service again.
    const sentAt = performance.now() - 1;
    expect([await refresh(sentAt), await refresh(sentAt)]).toEqual([
      { ok: true, hardLogout: false },
      { ok: true, hardLogout: false },
    ]);
    expect(refreshes()).toBe(1);
  });

  // A 401 ends the session at once and a 429 gives up without ending it. A 400 is tried once more,
  // and a second refusal, 400 or 401, signs out. A 503 is tried up to three times in all; a 400
  // that follows one stops the tries but leaves the user signed in.
  it.each([
    { replies: [401], tries: 1, ok: false, hardLogout: true },
    { replies: [429], tries: 1, ok: false, hardLogout: false },
    { replies: [400, 400], tries: 2, ok: false, hardLogout: true },
    { replies: [400, 401], tries: 2, ok: false, hardLogout: true },
    { replies: [400, 503], tries: 2, ok: false, hardLogout: false },
    { replies: [400, 200], tries: 2, ok: true, hardLogout: false },
    { replies: [503, 503, 401], tries: 3, ok: false, hardLogout: true },
    { replies: [503, 503, 503], tries: 3, ok: false, hardLogout: false },
    { replies: [503, 400], tries: 2, ok: false, hardLogout: false },
  ])(
    "after refresh replies $replies ends with ok $ok, sign-out $hardLogout",
    async ({ replies, tries, ...outcome }) => {
      // The service gets a copy, since it takes the replies out of the array it is handed.
      const { send, refreshes } = lapsedService([...replies]);
      expect(await createSessionRefresh({ base: "", send, pause, locks: undefined })()).toEqual(outcome);
      expect(refreshes()).toBe(tries);
    },
  );

  it("is renewed all the same where the browser refuses locks", async () => {
    const { send } = lapsedService([200]);
    // The lock request itself rejects, before its task has run, so the refresh has to go on
    // without a lock.
    const locks = { request: () => Promise.reject(new DOMException("denied", "SecurityError")) };
    expect(await createSessionRefresh({ base: "", send, pause, locks })()).toMatchObject({ ok: true });
  });

  it("stays ended when the user signs out while it is renewed", async () => {
    // Signing out uses the global fetch and not `send`, so it is mocked separately.
    const signOuts = vi.spyOn(globalThis, "fetch").mockImplementation(async () => json(200));
    const { send } = lapsedService([200]);
    // Not awaited: the sign-out begins while the answer to the refresh is still 5 ms away. That
    // answer is a 200, and yet the outcome is not ok.
    const pending = createSessionRefresh({ base: "", send, pause, locks: undefined })();
    await authStore.getState().logout();
    expect(await pending).toEqual({ ok: false, hardLogout: false });
    expect(authStore.getState().isLoggedIn).toBe(false);
    expect(signOuts).toHaveBeenCalledTimes(4);
  });

  it("is left alone after a sign-out: cookies that come now are those of the next sign-in", async () => {
    vi.spyOn(globalThis, "fetch").mockImplementation(async () => json(200));
    const { send, refreshes } = lapsedService([200]);
    await authStore.getState().logout();
    const refresh = createSessionRefresh({ base: "", send, pause, locks: undefined });
    expect(await refresh()).toEqual({ ok: false, hardLogout: false });
    expect(refreshes()).toBe(0);
  });

  it("that can't be renewed ends in this tab, and the call resolves with nothing", async () => {
    const endSession = vi.fn();
    const { send } = lapsedService([401]);
    const refresh = createSessionRefresh({ base: "", send, pause, locks: undefined });
    // Callers have to expect undefined here: the call doesn't reject when the session has ended.
    expect(await createApiClient({ base: "", send, refresh, endSession }).get("/a")).toBeUndefined();
    expect(endSession).toHaveBeenCalledOnce();
  });

  it("is the desktop window's where that frames the page, and is not ended from here", async () => {
    markDesktopWindow();
    // The mark sits on the document, which later tests share, so it is removed even if this test
    // fails.
    onTestFinished(() => {
      delete document.documentElement.dataset.framedBy;
    });
    const endSession = vi.fn();
    // Two 400s would sign out an ordinary page, as the table above shows. Here the endpoint isn't
    // even asked, and the call fails with a code that speaks of a passing failure.
    const { send, refreshes } = lapsedService([400, 400]);
    const refresh = createSessionRefresh({ base: "", send, pause, locks: undefined });
    const client = createApiClient({ base: "", send, refresh, endSession });
    await expect(client.get("/a")).rejects.toMatchObject({ code: "refresh_transient_failure" });
    expect([refreshes(), endSession.mock.calls.length]).toEqual([0, 0]);
  });
});

it("a list is answered as a list", async () => {
  const client = createApiClient({ base: "", send: async () => json(200, [{ id: "a" }]) });
  expect(await client.get("/a")).toEqual([{ id: "a" }]);
});

describe("a failed call", () => {
  // Takes a function, because the body of a Response can be read once and some tests call the
  // client several times. The refresh rejects, so no test here can get by on a renewed session.
  const failing = (response: () => Response) =>
    createApiClient({
      base: "",
      send: async () => response(),
      refresh: () => Promise.reject(new Error("no")),
    });

  // The error may be a plain string, which becomes the code and, without a message, the text as
  // well; or an object with its own code and message. A body with late_status fails in spite of
  // its 200 and takes 502 as its status. HTML counts as a failure whatever its status.
  it.each([
    [json(400, { error: "bad", message: "Bad input" }), { message: "Bad input", code: "bad" }],
    [
      json(500, { error: { code: "x", message: "Try later", retryable: true } }),
      { message: "Try later", code: "x", retryable: true, action: null },
    ],
    [json(401, { error: "invalid" }), { message: "invalid", status: 401 }],
    [json(422, {}), { message: "Request failed" }],
    // It had begun before it failed.
    [json(200, { error: "x", message: "Too late", late_status: 502 }), { message: "Too late", status: 502 }],
    [new Response("<html>", { status: 502 }), { code: "NON_JSON_RESPONSE", status: 502 }],
    // The sign-in page of a network or a proxy, which has passed nothing on.
    [
      new Response("<html>", { headers: { "Content-Type": "text/html; charset=utf-8" } }),
      { code: "NON_JSON_RESPONSE" },
    ],
  ])("says what the service said (%#)", async (response, expected) => {
    await expect(failing(() => response).post("/v1/auth/login", {})).rejects.toMatchObject(expected);
  });

  it("is remembered for a bug report, without the token or the search words that its path carries", async () => {
    const client = failing(() => json(500));
    await expect(client.get("/v1/auth/verify-email?token=secret")).rejects.toThrow();
    const { last_failed_api_call: call } = clientDiagnostics.snapshot();
    expect(call).toMatchObject({ method: "GET", path: "/v1/auth/verify-email?token=…", status: 500 });
    // The value of each search parameter is masked, while harmless ones such as limit stay
    // readable.
    for (const name of ["q", "text"]) {
      await expect(client.get(`/v1/sync/search?${name}=divorce&limit=50`)).rejects.toThrow();
      const { last_failed_api_call: search } = clientDiagnostics.snapshot();
      expect(search?.path).toBe(`/v1/sync/search?${name}=…&limit=50`);
    }
  });

  it("tells a cancellation from a time-out", async () => {
    // Settles on an abort alone. Both cases below reach the client as the same AbortError, so it
    // has to know by itself whether the caller or its own timer was the cause.
    const send = (_url: unknown, init?: RequestInit) =>
      new Promise<Response>((_resolve, reject) => {
        const fail = () => reject(new DOMException("aborted", "AbortError"));
        // A signal that is already aborted fires no further event, so a listener alone would wait
        // for ever.
        if (init?.signal?.aborted) fail();
        else init?.signal?.addEventListener("abort", fail);
      });
    const client = createApiClient({ base: "", send });
    await expect(client.get("/a", { signal: AbortSignal.abort() })).rejects.toMatchObject({
      code: "canceled",
    });
    await expect(client.get("/a", { timeoutMs: 1 })).rejects.toMatchObject({ code: "request_timeout" });
  });

  it("has the time to send large files over a slow line", async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const send = (_url: unknown, init?: RequestInit) =>
      new Promise<Response>((resolve, reject) => {
        setTimeout(() => resolve(json(200)), 130_000);
        init?.signal?.addEventListener("abort", () => reject(new Error("aborted")));
      });
    const client = createApiClient({ base: "", send });
    // The expectation is attached before the clock moves; otherwise the rejection would come while
    // nobody handles it.
    const slow = expect(client.post("/a", { file: "" })).rejects.toMatchObject({ code: "request_timeout" });
    // The time allowed grows with the body: the same 130 seconds are too long for an empty file
    // and within the limit for five million characters.
    const large = client.post("/a", { file: "x".repeat(5_000_000) });
    await vi.advanceTimersByTimeAsync(130_000);
    await slow;
    expect(await large).toEqual({});
  });
});

describe("a streamed answer", () => {
  /** Sends the pieces one by one; without an end the stream falls silent. */
  function stream(pieces: (string | Uint8Array)[], ends = true) {
    const encoder = new TextEncoder();
    return createApiClient({
      base: "",
      send: async (_url, init) => {
        const body = new ReadableStream({
          start(controller) {
            for (const piece of pieces) {
              controller.enqueue(typeof piece === "string" ? encoder.encode(piece) : piece);
            }
            // A silent stream stays open until the client aborts, and then fails for its reader as
            // the body of an aborted fetch does.
            if (ends) controller.close();
            else init?.signal?.addEventListener("abort", () => controller.error(new Error("aborted")));
          },
        });
        return new Response(body, { headers: { "Content-Type": "text/event-stream" } });
      },
    });
  }

  it("is put together from its events, however the network cuts them", async () => {
    const umlaut = new TextEncoder().encode('data: {"text":"ü"}\n');
    // In UTF-8 the letter ü takes two bytes, the first of them 0xC3. Cutting behind it splits the
    // letter between two chunks, so decoding each chunk by itself would garble it.
    const cut = umlaut.indexOf(0xc3) + 1;
    const seen: [string, unknown][] = [];
    // Left out of the text are the line that isn't JSON, the one without a blank after its colon,
    // and the last one, which no line break ends. The content in the done event gives way to the
    // joined pieces, while its model is taken over. An event name holds for the next data line
    // alone, so the second one is a plain message.
    const { data } = await stream([
      ': comment\nevent: stage\ndata: {"stage":"route"}\ndata: {"te',
      'xt":"Hello "}\r\n\n',
      umlaut.slice(0, cut),
      umlaut.slice(cut),
      'data: not json\ndata:{"text":"no blank"}\ndata: {"done":true,"content":"other","model":"m"}\n',
      'data: {"text":"without an end"}',
    ]).postOrchestrate("/v1/orchestrate", {}, { onEvent: (name, event) => seen.push([name, event]) });
    expect(data).toEqual({ content: "Hello ü", _streamed: true, done: true, model: "m" });
    expect(seen.slice(0, 2)).toEqual([
      ["stage", { stage: "route" }],
      ["message", { text: "Hello " }],
    ]);
  });

  it("keeps what had arrived when an error ends it, and fails when nothing had", async () => {
    const text = 'data: {"text":"Half"}\n';
    const error = 'data: {"error":"provider_timeout"}\n';
    const message = "The model took too long to answer. Try again, or pick another model.";
    // With text at hand the error becomes `interrupted` on a normal result; with none, the same
    // error is thrown.
    const { data } = await stream([text, error]).postOrchestrate("/x", {});
    expect(data).toMatchObject({ content: "Half", interrupted: message });
    await expect(stream([error]).postOrchestrate("/x", {})).rejects.toMatchObject({
      code: "stream_error",
      message,
    });
  });

  it("ends after 90 silent seconds", async () => {
    // The clock has to be replaced before the streams open, because the idle timer starts with the
    // reading.
    vi.useFakeTimers();
    try {
      const kept = stream(['data: {"text":"Half"}\n'], false).postOrchestrate("/x", {});
      // A comment line brings no text, so when the idle timer aborts this stream there is nothing
      // to keep, and the call rejects with the time-out's own code.
      const empty = stream([": still here\n"], false).postOrchestrate("/x", {});
      const refused = expect(empty).rejects.toMatchObject({ code: "stream_idle_timeout" });
      await vi.advanceTimersByTimeAsync(90_000);
      expect((await kept).data).toMatchObject({
        content: "Half",
        interrupted: expect.stringContaining("stopped"),
      });
      await refused;
    } finally {
      vi.useRealTimers();
    }
  });
});

// The two ways to lose an answer: the network fails, or a proxy puts its own page in place of the
// service's reply.
it.each([
  () => Promise.reject(new TypeError("Failed to fetch")),
  () => new Response("<html>A proxy's</html>", { status: 502 }),
])(
  "what is sent again because no answer came keeps its key, and anything else gets one of its own",
  async (lose) => {
    const keys: (string | null)[] = [];
    const send = vi.fn(async (_: unknown, init?: RequestInit) => {
      keys.push(new Headers(init?.headers).get("Idempotency-Key"));
      if (keys.length === 1) return lose();
      return json(200);
    });
    const client = createApiClient({ base: "", send });
    // The first post fails, and its error is swallowed so that the loop goes on.
    const post = (content: string) => client.post("/v1/notes", { content }).catch(() => {});
    for (const content of ["ok", "other", "ok", "ok"]) await post(content);
    // The first "ok" got no answer, so the third post repeats its key, and the service can
    // recognise the repetition. That one is answered, so the fourth, though equal, is a new
    // request. With the key of "other" that makes three different keys for four posts.
    expect(keys[2]).toBe(keys[0]);
    expect(new Set(keys).size).toBe(3);
  },
);

it("tells how much of a file is here, and hands it over whole", async () => {
  const received = vi.fn();
  // The body is JSON by its header, but a blob is handed over unparsed: the quotation marks stay,
  // which makes 7 bytes of the five letters.
  const client = createApiClient({ base: "", send: async () => json(200, "geese") });
  const file = await client.getBlob("/export", { onReceived: received });
  expect(await file?.text()).toBe('"geese"');
  expect(received).toHaveBeenLastCalledWith(7);
});
