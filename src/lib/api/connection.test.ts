/*
 * Checks how the API client and the connection watch act together when requests get lost, meet a
 * foreign web page or break off midway. Tests queue fates in `network`; the stubbed fetch takes
 * one for each request, and the watch's own health probes draw from the same queue. Fake timers
 * step through the pauses between tries.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { createApiClient } from "./client.ts";
import { isOnline } from "./connection.ts";

/** What the network does with the next requests; afterwards the service answers. */
let network: ("lost" | "portal" | "cut")[] = [];
/**
 * Health probes are listed here too, as GET, so a count has to filter by method.
 */
const calls: string[] = [];

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  calls.length = 0;
  vi.stubGlobal("fetch", async (url: string, { method = "GET" } = {}) => {
    calls.push(`${method} ${url}`);
    const fate = network.shift();
    if (fate === "lost") throw new TypeError("Failed to fetch");
    if (fate === "cut") {
      const body = new ReadableStream({ start: (reply) => reply.error(new TypeError("network error")) });
      return new Response(body, { headers: { "Content-Type": "application/json" } });
    }
    return fate === "portal"
      ? new Response("<h1>Welcome aboard</h1>", { headers: { "Content-Type": "text/html" } })
      : Response.json({ ok: true });
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * One client serves all tests: its default `send` looks up the global fetch at each call and so
 * finds the stub that is put in place later.
 */
const client = createApiClient({ base: "/api" });

it("a single lost request is made up for when it changes nothing", async () => {
  // The second one is the look for the service.
  network = ["lost"];
  const reading = client.get("/v1/projects");
  await vi.advanceTimersByTimeAsync(250);
  expect(await reading).toEqual({ ok: true });
  network = ["lost"];
  await expect(client.post("/v1/projects", {})).rejects.toThrow(/^Corvane can't be reached/);
  expect(calls.filter((call) => call.startsWith("POST"))).toHaveLength(1);
  expect(isOnline()).toBe(true);
});

it("without any answer the connection counts as lost, until the service itself answers", async () => {
  const back = vi.fn();
  window.addEventListener("online", back, { once: true });
  // The POST and the first probe are lost, which is not yet enough. After 700 ms the second probe
  // meets the portal, and the connection counts as lost; 2,000 ms later the third does too. The
  // fourth, after another 4,000 ms, finds the queue empty, gets JSON and brings the `online`
  // event.
  network = ["lost", "lost", "portal", "portal"];
  await client.post("/v1/projects", {}).catch(() => {});
  expect(isOnline()).toBe(true);
  await vi.advanceTimersByTimeAsync(700);
  expect(isOnline()).toBe(false);
  await vi.advanceTimersByTimeAsync(2_000);
  expect([isOnline(), back.mock.calls.length]).toEqual([false, 0]);
  await vi.advanceTimersByTimeAsync(4_000);
  expect([isOnline(), back.mock.calls.length]).toEqual([true, 1]);
});

it("a service on this computer is there without a network, and one elsewhere is not", () => {
  vi.spyOn(navigator, "onLine", "get").mockReturnValue(false);
  const named = document.createElement("meta");
  named.name = "corvane-api";
  onTestFinished(() => {
    named.remove();
    vi.restoreAllMocks();
  });
  expect(isOnline()).toBe(true);
  document.head.append(named);
  for (const [address, isThere] of [
    ["http://127.0.0.1:4000/api", true],
    ["https://corvane.example.org/api", false],
  ] as const) {
    // The base is worked out anew at each `isOnline` call, so changing the tag is enough.
    named.content = address;
    expect(isOnline(), address).toBe(isThere);
  }
});

it("a reply that the line cuts off counts as none", async () => {
  // Headers do arrive, so `untilAnswered` is done and doesn't repeat the GET; the failure shows
  // only when the body is read.
  network = ["cut"];
  await expect(client.get("/v1/sync/conversation/a")).rejects.toMatchObject({ code: "unreachable" });
  expect(isOnline()).toBe(true);
});
