/** The daemon's state, and the capture that follows it. */
import {
  createCaptureControlPlane,
  createRuntimeCaptureStatusProvider,
  startRuntimeCaptureMonitor,
} from "../capture/controlPlane.ts";
import { createDriftwellIpcClient, createRuntimeStatusProvider } from "../runtime/driftwellIpcClient.ts";
import type { Core } from "./core.ts";

export function createRuntimeGroup({ events }: Core) {
  const captureControlPlane = createCaptureControlPlane();
  captureControlPlane.subscribe((status) => events.emit("capture.modeChanged", status));
  const client = createDriftwellIpcClient();
  let told: string | undefined;
  // The hooks of developer tools obey the mode that the daemon has stored. The monitor's next look tries again.
  captureControlPlane.subscribe(({ mode, daemonState }) => {
    if (mode === told || daemonState === "unavailable") return;
    told = mode;
    client.request("SET_CAPTURE_MODE", { mode }).catch(() => {
      told = undefined;
    });
  });
  const status = createRuntimeCaptureStatusProvider(createRuntimeStatusProvider(), captureControlPlane);
  let stop = () => {};
  return {
    status,
    beforeWindow() {
      stop = startRuntimeCaptureMonitor(status);
    },
    providers: () => ({ runtimeStatusProvider: status, captureControlPlane }),
    stop: () => stop(),
  };
}
