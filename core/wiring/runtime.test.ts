/*
 * Checks that the listener which the runtime group hands to onOwnerChange pauses a capture that
 * was active.
 */
import { expect, test } from "vitest";
import { createBridgeEventBus } from "../bridge/eventBus.ts";
import { createRuntimeGroup } from "./runtime.ts";

test("capture from developer tools pauses when somebody else comes to the computer", () => {
  const followers: (() => void)[] = [];
  // Only collects the listeners, so the test itself decides when the owner changes.
  const memory = { onOwnerChange: (follow: () => void) => void followers.push(follow) };
  const { captureControlPlane } = createRuntimeGroup({ events: createBridgeEventBus() }, memory).providers();
  captureControlPlane.setDaemonState("running");
  captureControlPlane.setMode("active");
  for (const follow of followers) follow();
  expect(captureControlPlane.getStatus().mode).toBe("paused");
});
