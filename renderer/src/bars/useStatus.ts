/** What the status bar reads and follows. It shows no failures: each falls back to what is surely true. */
import { useCallback, useEffect, useRef, useState } from "react";
import {
  type CaptureStatus,
  captureBridge,
  type DeviceSyncStatus,
  desktopBridge,
  syncBridge,
} from "../lib/bridge/index.ts";
import { followDaemonStatus, keepIfEqual } from "../lib/daemonStatus.ts";
import type { RuntimeStatus } from "./statusTexts.ts";

/**
 * Feeds the status bar through four hooks: runtime, device sync, capture and updates. Each starts
 * from a modest default, reads the bridge after mounting and replaces its state with what comes
 * back. Sync and capture also subscribe to pushed changes, the runtime is read through the shared
 * daemon follower, and updates are asked for on a timer. Replies to sync, capture and update calls
 * are dropped once the component is gone.
 */
const UPDATE_CHECK_MS = 6 * 60 * 60 * 1000;

/**
 * Serves as the first state and as the answer to any failed read; its zero pending count keeps the
 * upload button away.
 */
const OFFLINE_RUNTIME: RuntimeStatus = {
  state: "unavailable",
  daemonConnected: false,
  pendingCount: 0,
  message: "Corvane is not connected.",
};

export function useRuntimeStatus(): RuntimeStatus {
  const [status, setStatus] = useState(OFFLINE_RUNTIME);
  const read = useCallback(async () => {
    const reply = await desktopBridge()
      ?.system?.getRuntimeStatus?.()
      .catch(() => undefined);
    // A missing bridge, a rejected call and a reply that is not ok all end here as offline.
    const next = reply?.ok ? reply.data : OFFLINE_RUNTIME;
    setStatus((held) => keepIfEqual(held, next));
    // Tells the follower whether the daemon is connected; read stays the same function between
    // renders, so the effect subscribes once.
    return next.daemonConnected;
  }, []);
  useEffect(() => followDaemonStatus(read), [read]);
  return status;
}

export function useSyncStatus(): DeviceSyncStatus {
  const [status, setStatus] = useState<DeviceSyncStatus>({
    state: "synced",
    deviceCount: 1,
    transport: "none",
  });
  useEffect(() => {
    let gone = false;
    const take = (next: DeviceSyncStatus) => {
      if (!gone) setStatus(next);
    };
    // A failed read changes the optimistic "synced" default to "offline"; later pushes can still
    // replace it.
    syncBridge.getStatus().then(take, () => take({ state: "offline", deviceCount: 1, transport: "none" }));
    const stop = syncBridge.onStatusChanged(take);
    return () => {
      gone = true;
      stop();
    };
  }, []);
  return status;
}

export function useCapture(): { status: CaptureStatus; setMode(mode: CaptureStatus["mode"]): void } {
  const [status, setStatus] = useState<CaptureStatus>({
    mode: "paused",
    daemonState: "unavailable",
    sourceCount: 0,
    healthySourceCount: 0,
  });
  const gone = useRef(false);
  const take = useCallback((next: CaptureStatus | undefined) => {
    // An empty reply leaves the last known status in place.
    if (next && !gone.current) setStatus(next);
  }, []);
  useEffect(() => {
    // React may run the effect again on the same instance, as Strict Mode does; without this
    // reset, the earlier cleanup would make take ignore everything.
    gone.current = false;
    captureBridge.getStatus().then(take, () => {});
    const stop = captureBridge.onModeChanged(take);
    return () => {
      gone.current = true;
      stop();
    };
  }, [take]);
  // Nothing changes in advance: the label follows the bridge's answer or its push, and a failed
  // call keeps the old mode.
  return { status, setMode: (mode) => void captureBridge.setMode(mode).then(take, () => {}) };
}

export interface UpdateStatus {
  state: "available" | "current" | "unavailable" | "downloaded" | "installing";
  version?: string;
  reason?: string;
  message?: string;
}

type UpdateCall = "checkForUpdate" | "downloadUpdate" | "installUpdate";

export function useUpdates() {
  const [status, setStatus] = useState<UpdateStatus>({ state: "unavailable" });
  /** The user has asked, and so is told also that there is nothing. */
  const [checked, setChecked] = useState(false);
  const gone = useRef(false);

  // Resolves even when the call fails, because the rejection is caught; the held status then
  // stays.
  const ask = useCallback(async (method: UpdateCall, periodic = false) => {
    const reply = await desktopBridge()
      ?.system?.[method]?.()
      .catch(() => undefined);
    if (!reply?.ok || gone.current) return;
    // If the timed check answers "current" while an update is already downloaded, the held state
    // wins, so the install button doesn't vanish. It is compared inside the updater to see the
    // latest state.
    setStatus((held) =>
      periodic && (held.state === "downloaded" || held.state === "installing") ? held : reply.data,
    );
  }, []);

  useEffect(() => {
    gone.current = false;
    void ask("checkForUpdate");
    const timer = window.setInterval(() => void ask("checkForUpdate", true), UPDATE_CHECK_MS);
    return () => {
      gone.current = true;
      window.clearInterval(timer);
    };
  }, [ask]);

  return {
    status,
    checked,
    // Set after the answer and also after a failure, so a user's check always ends in a result
    // text, while the automatic ones leave "Check for updates" standing.
    check: () => void ask("checkForUpdate").then(() => setChecked(true)),
    download: () => void ask("downloadUpdate"),
    install: () => void ask("installUpdate"),
  };
}
