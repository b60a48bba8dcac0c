/*
 * Pins the wording and the precedence rules of the status bar's pure text functions. Most cases
 * are tables of a partial input and the expected label, filled up with defaults in the test body,
 * so a row names just what matters to it. No component or bridge is needed.
 */
import { expect, test } from "vitest";
import {
  captureLabel,
  nextCaptureMode,
  noUpdateLabel,
  privacyStatusLabel,
  runtimeHealth,
  summarizeSync,
} from "./statusTexts.ts";

// One device without an account has no details at all. In the third row the relay alone counts as
// a connection, although the device count is 1.
test.each([
  [{ state: "synced", deviceCount: 1, transport: "none" }, ""],
  [{ state: "synced", deviceCount: 2, transport: "none" }, "2 devices, No connection"],
  [{ state: "offline", deviceCount: 1, transport: "relay" }, "1 device, Through the encrypted relay"],
] as const)("%j: %s", (status, text) => {
  expect(summarizeSync(status).details.join(", ")).toBe(text);
});

test("a device that finds no other one stays offline while it looks", () => {
  // Two devices with no transport means that the pass is still seeking, so there is no progress
  // text and the fallback "Offline" shows.
  expect(summarizeSync({ state: "syncing", deviceCount: 2, transport: "none" }).state).toBe("Offline");
  expect(summarizeSync({ state: "syncing", deviceCount: 2, transport: "direct" }).state).toBe(
    "Synchronizing",
  );
});

// The first row turns the account off and gets the idle text; the empty row shows that an account
// alone is enough for "Synchronized".
test.each([
  [{ syncEnabled: false }, "Nothing to synchronize"],
  [{}, "Synchronized"],
  [{ pendingCount: 2 }, "Waiting to upload"],
  [{ accountReachable: false }, "Account out of reach"],
  [{ isFetching: true }, "Fetching your history"],
])("one device with an account %j: %s", (changes, text) => {
  // The spread comes last, so a row's value replaces the default.
  const account = { syncEnabled: true, pendingCount: 0, ...changes };
  expect(summarizeSync({ state: "synced", deviceCount: 1, transport: "none" }, account).state).toBe(text);
});

test("one device with an account says that its private chats are nowhere else", () => {
  const details = (deviceCount: number, transport: "none" | "direct") =>
    summarizeSync({ state: "synced", deviceCount, transport }, { syncEnabled: true, pendingCount: 0 })
      .details;
  expect(details(1, "none")).toContain("Private chats only here");
  expect(details(2, "direct")).not.toContain("Private chats only here");
});

// Only "running" allows the step to active: paused with a degraded service goes on to incognito,
// just as incognito with a stopped one falls back to paused.
test.each([
  ["active", "running", "paused"],
  ["paused", "running", "active"],
  ["paused", "degraded", "incognito"],
  ["incognito", "running", "active"],
  ["incognito", "stopped", "paused"],
] as const)("capture %s with a service that is %s goes to %s", (mode, daemonState, next) => {
  // The source counts are there for the type; the choice doesn't read them.
  expect(nextCaptureMode({ mode, daemonState, sourceCount: 0, healthySourceCount: 0 })).toBe(next);
});

test("with Private memory, which keeps nothing of other tools, no capture is called active", () => {
  expect(captureLabel("active", "smart")).toBe("Capture active");
  expect(captureLabel("active", "private")).toBe("Capture off (Private memory)");
});

// The reason separates a build that gets no updates from a check that failed, though both have the
// state "unavailable".
test.each([
  [{ state: "current" }, "Up to date"],
  [{ state: "unavailable", reason: "unsupported-build" }, "No updates for this build"],
  [{ state: "unavailable", reason: "manifest-unavailable" }, "Update failed · try again"],
])("a check for updates that ends with %j: %s", (status, label) => {
  expect(noUpdateLabel(status)).toBe(label);
});

test("a version that does not match outweighs a service that runs", () => {
  const status = { state: "ready", daemonConnected: true, pendingCount: 0, message: "Ready" } as const;
  expect(runtimeHealth(status).tone).toBe("ok");
  // The state is still "ready" here, so this fails if the compatibility check moves below the one
  // for the state.
  expect(runtimeHealth({ ...status, compatibility: "incompatible" })).toEqual({
    label: "Local service version does not match",
    tone: "danger",
  });
});

// The first row is paired and still reads as this device only, since local private mode is tested
// first. The last one shows that an account out of reach keeps the wording of a ready one.
test.each([
  [{ localPrivateMode: true }, true, "Private — this device only"],
  [{}, true, "Smart memory, synced"],
  [{}, false, "Smart memory, on this device"],
  [{ cloudMode: "private" }, false, "Private memory, on this device"],
  [{ cloudState: "signed-out" }, true, "Your own devices only"],
  [{ cloudState: "unavailable" }, true, "Smart memory, synced"],
] as const)("only what is synced is called so: %j, paired %s", (changes, isPaired, label) => {
  const state = { localPrivateMode: false, cloudState: "ready", cloudMode: "smart", ...changes } as const;
  expect(privacyStatusLabel(state, isPaired)).toBe(label);
  // Without a privacy state the pairing must not matter, so this runs for both values.
  expect(privacyStatusLabel(undefined, isPaired)).toBe("Checking privacy…");
});
