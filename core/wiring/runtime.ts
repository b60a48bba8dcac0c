/** The daemon's state, and the capture that follows it. */
import { isDeepStrictEqual } from "node:util";
import {
  createCaptureControlPlane,
  createRuntimeCaptureStatusProvider,
  startRuntimeCaptureMonitor,
} from "../capture/controlPlane.ts";
import { createDriftwellIpcClient, createRuntimeStatusProvider } from "../runtime/driftwellIpcClient.ts";
import { followDaemon } from "../runtime/liveSubscriptions.ts";
import type { Core } from "./core.ts";
import type { MemoryGroup } from "./memory.ts";

/** The daemon tells of its changes, and its end closes the connection: the monitor is left with one that hangs. */
const MONITOR_MS = 60_000;
const RETRY_MS = 5_000;

export function createRuntimeGroup(
  { events }: Pick<Core, "events">,
  { onOwnerChange }: Pick<MemoryGroup, "onOwnerChange">,
) {
  const captureControlPlane = createCaptureControlPlane();
  // What one person wants to have kept of their tools is not for the next one at this computer.
  onOwnerChange(() => captureControlPlane.setMode("paused"));
  let published = captureControlPlane.getStatus();
  captureControlPlane.subscribe((status) => {
    if (!isDeepStrictEqual(status, published)) events.emit("capture.modeChanged", status);
    if (status.daemonState !== published.daemonState) events.emit("system.statusChanged", {});
    published = status;
  });
  const client = createDriftwellIpcClient();
  let told: string | undefined;
  // The hooks of developer tools obey the mode that the daemon has stored. Every look at the daemon tries again.
  captureControlPlane.subscribe(({ mode, daemonState }) => {
    if (mode === told || daemonState === "unavailable") return;
    told = mode;
    client.request("SET_CAPTURE_MODE", { mode }).catch(() => {
      told = undefined;
      lookAgainSoon();
    });
  });
  const status = createRuntimeCaptureStatusProvider(createRuntimeStatusProvider(), captureControlPlane);
  let retry: NodeJS.Timeout | undefined;
  function lookAgainSoon(): void {
    clearTimeout(retry);
    retry = setTimeout(status, RETRY_MS).unref();
  }
  // A daemon that was only slow to answer has no change to tell of.
  captureControlPlane.subscribe(({ daemonState }) => daemonState === "unavailable" && lookAgainSoon());

  function announce(): void {
    void status();
    events.emit("system.statusChanged", {});
  }
  const ends: (() => void)[] = [() => clearTimeout(retry)];
  return {
    status,
    beforeWindow() {
      ends.push(
        startRuntimeCaptureMonitor(status, { intervalMs: MONITOR_MS }),
        followDaemon(client, "STATUS_CHANGES", announce, { onInterrupted: announce }),
      );
    },
    providers: () => ({ runtimeStatusProvider: status, captureControlPlane }),
    stop() {
      for (const end of ends) end();
    },
  };
}
