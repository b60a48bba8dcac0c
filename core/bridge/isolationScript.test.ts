/*
 * Runs the generated script over a fake transport and checks the object the page would get. `open`
 * gives each test a fresh surface with both ends in hand: `invoke` records outgoing calls, and
 * `emit` plays the shell's side of an event.
 */
import { expect, test, vi } from "vitest";
import type { IsolationApi } from "../shell/types.ts";
import { listMethods, NAMESPACES } from "./contract.ts";
import { buildBridgeSurface } from "./isolationScript.ts";

function open() {
  const listeners = new Set<{ channel: string; listener: (payload: unknown) => void }>();
  const invoke = vi.fn<IsolationApi["invoke"]>(async () => ({ ok: true, data: {} }));
  const surface = buildBridgeSurface(invoke, (channel, listener) => {
    const entry = { channel, listener };
    listeners.add(entry);
    return () => void listeners.delete(entry);
  });
  const emit = (channel: string, payload: unknown) => {
    // The set is copied first, so a listener that unsubscribes during delivery does not disturb
    // the loop.
    for (const each of [...listeners]) if (each.channel === channel) each.listener(payload);
  };
  return { surface, invoke, emit };
}

test("the page finds every method and subscriber, and nothing else", () => {
  const { bridgeVersion, ...namespaces } = open().surface;
  expect(bridgeVersion).toBe(1);
  expect(Object.keys(namespaces)).toEqual(Object.keys(NAMESPACES));
  const names = Object.entries(namespaces).flatMap(([namespace, members]) =>
    Object.keys(members).map((name) => `${namespace}.${name}`),
  );
  const methods = new Set<string>(listMethods().map(({ channel }) => channel));
  expect(names.filter((name) => methods.has(name))).toHaveLength(methods.size);
  // What remains are the subscribers, so this number has to change along with the contract's
  // events.
  expect(names.filter((name) => !methods.has(name))).toHaveLength(19);
});

test("a call carries one payload, or none", async () => {
  const { surface, invoke } = open();
  await surface.identity.getStatus();
  // The cast lets a second argument past the types; the script's functions take one parameter and
  // drop it.
  await (surface.chat.send as (...args: unknown[]) => unknown)({ prompt: "p" }, "second");
  expect(invoke.mock.calls).toEqual([
    ["identity.getStatus", undefined],
    ["chat.send", { prompt: "p" }],
  ]);
});

test("each subscription is heard and ends by itself", () => {
  const { surface, emit } = open();
  const listener = vi.fn();
  const [first, second] = [surface.browser.onChanged(listener), surface.browser.onChanged(listener)];
  const counts = [];
  // Both subscriptions hear the first event, giving 2. After `first` ends, one call follows per
  // event, giving 3 and 4, as ending it twice leaves `second` alone.
  for (const off of [first, first, second]) {
    emit("bridge-event:browser.changed", { url: "a" });
    counts.push(listener.mock.calls.length);
    off();
  }
  emit("bridge-event:browser.changed", {});
  expect(counts).toEqual([2, 3, 4]);
  expect(listener.mock.calls).toHaveLength(4);
  expect(listener.mock.calls[0]).toEqual([{ url: "a" }]);
});
