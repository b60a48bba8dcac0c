/*
 * Checks the capture plane together with the provider that feeds it the daemon's state, and the
 * permission guidance beside it. The tests change the runtime status or the mode, then look at
 * what the plane reports, what it lets through to storage and how often it tells its listeners.
 * Each test makes a plane of its own, so no state passes between them.
 */
import { expect, test, vi } from "vitest";
import { getMethod } from "../bridge/contract.ts";
import { validate } from "../bridge/schema.ts";
import type { RuntimeStatus } from "../runtime/driftwellIpcClient.ts";
import { createCaptureControlPlane, createRuntimeCaptureStatusProvider } from "./controlPlane.ts";
import { listPermissionGuidance } from "./permissionGuidance.ts";

test("capture is active only while the daemon is well, and never comes back by itself", async () => {
  const plane = createCaptureControlPlane();
  const heard = vi.fn();
  plane.subscribe(heard);
  let status = { state: "ready", daemonConnected: true } as RuntimeStatus;
  const read = createRuntimeCaptureStatusProvider(async () => status, plane);
  const refusal = expect.objectContaining({
    code: "CAPTURE_UNAVAILABLE",
    message: "capture daemon is not running",
  });
  expect(() => plane.setMode("active")).toThrow(refusal);
  // Incognito stores nothing and so needs no daemon, unlike the active mode.
  expect(plane.setMode("incognito")).toMatchObject({ mode: "incognito", daemonState: "unavailable" });

  expect(await read()).toBe(status);
  expect(plane.setMode("active")).toMatchObject({ mode: "active", daemonState: "running" });
  status = { ...status, state: "degraded" };
  await read();
  // The daemon's decline has put the mode back to paused.
  expect(plane.getStatus()).toMatchObject({ mode: "paused", daemonState: "degraded" });
  status = { ...status, state: "ready" };
  await read();
  // The daemon is well again, but the mode stays paused until someone sets it.
  expect(plane.getStatus()).toMatchObject({ mode: "paused", daemonState: "running" });
  await read();
  // Two accepted modes and four reads make six. The refused mode told nobody, while the last read
  // counts although it changed nothing.
  expect(heard).toHaveBeenCalledTimes(6);
});

test("an envelope is stored only while capture is active", async () => {
  const plane = createCaptureControlPlane({ daemonState: "running" });
  const persist = vi.fn();
  const store = () => plane.persistEnvelope({ text: "x" }, persist);
  // A running daemon is not enough: a new plane is paused until it is set to active.
  expect(await store()).toEqual({ persisted: false, reason: "paused" });
  plane.setMode("incognito");
  expect(await store()).toEqual({ persisted: false, reason: "incognito" });
  expect(persist).not.toHaveBeenCalled();
  plane.setMode("active");
  expect(await store()).toEqual({ persisted: true });
});

test("sources are bounded and counted by their health", () => {
  const plane = createCaptureControlPlane();
  // Two spaces pass as an id, since just the empty text is refused, but they are shown as
  // "unknown". The time is dropped because it is not a finite number.
  plane.upsertSource({ sourceId: "  ", lastEventAt: Number.NaN });
  plane.upsertSource({ sourceId: "b", state: "healthy", label: "l".repeat(200), lastEventAt: 5 });
  // The same id replaces the first entry and keeps its place, so it is still listed before "b".
  plane.upsertSource({ sourceId: "  ", state: "blocked" });
  expect(plane.listSources()).toEqual([
    { sourceId: "unknown", label: "Unnamed source", state: "blocked" },
    { sourceId: "b", label: "l".repeat(120), state: "healthy", lastEventAt: 5 },
  ]);
  expect(plane.getStatus()).toMatchObject({ sourceCount: 2, healthySourceCount: 1 });
  expect(() => plane.upsertSource({ sourceId: "" })).toThrow("sourceId is required");
});

test.each([
  ["win32", "win32"],
  ["freebsd", "linux"],
])("the guidance on %s is that for %s", (on, platform) => {
  const guidance = listPermissionGuidance(on);
  expect(guidance.platform).toBe(platform);
  // The guidance must also fit the schema that the bridge's contract sets for this method.
  expect(validate(getMethod("capture", "getPermissionGuidance")?.result ?? null, guidance).ok).toBe(true);
});
