/** The daemon's state, and the capture that follows it. */
import {
  createCaptureControlPlane,
  createRuntimeCaptureStatusProvider,
  startRuntimeCaptureMonitor,
} from "../capture/controlPlane.ts";
import { createRuntimeStatusProvider } from "../runtime/driftwellIpcClient.ts";
import type { Core } from "./core.ts";

export function createRuntimeGroup({ events }: Core) {
  const captureControlPlane = createCaptureControlPlane();
  captureControlPlane.subscribe((status) => events.emit("capture.modeChanged", status));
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
