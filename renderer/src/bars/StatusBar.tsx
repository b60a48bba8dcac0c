/** The status bar: where memory lives, whether the devices are in step, capture, updates and the local service. */
import { useEffect, useState } from "react";
import { StatusDot, useAction } from "#ui/index.ts";
import { historyBridge, type PrivacyState } from "../lib/bridge/index.ts";
import {
  captureLabel,
  nextCaptureMode,
  noUpdateLabel,
  privacyStatusLabel,
  runtimeHealth,
  summarizeSync,
} from "./statusTexts.ts";
import { useCapture, useRuntimeStatus, useSyncStatus, useUpdates } from "./useStatus.ts";

/**
 * Gathers the status hooks into one footer and offers the actions that fit: upload, change the
 * capture mode, or fetch and install an update. The runtime report is first smoothed, so that
 * short uploads don't flicker through the bar, and the smoothed copy then feeds the sync summary,
 * the health label and the upload button alike. The wording comes from the pure functions in
 * statusTexts, while the component decides which controls appear.
 */
const UPLOAD_TAKES_MS = 10_000;

/** Whether it has been so for that long. */
function useHasLasted(isSo: boolean, ms: number): boolean {
  // Says only that the timer has fired; whether the condition still holds is checked on return.
  const [hasLasted, setHasLasted] = useState(false);
  useEffect(() => {
    // Each new period starts from zero, so two waits of 6 seconds with a gap between them never
    // add up to 10.
    setHasLasted(false);
    // The third argument is handed to the setter, which thus receives true when the time is up.
    const timer = isSo ? window.setTimeout(setHasLasted, ms, true) : undefined;
    // Cancels a wait that ended early. With no timer the id is undefined, which clearTimeout
    // ignores.
    return () => window.clearTimeout(timer);
  }, [isSo, ms]);
  // After the condition ends, one render still sees the old true before the effect resets it; the
  // first operand hides that.
  return isSo && hasLasted;
}

export function StatusBar({ privacyState }: { privacyState: PrivacyState | undefined }) {
  const reported = useRuntimeStatus();
  // The dependency is the boolean, not the count: going from 2 to 5 pending keeps the clock
  // running, and only a drop to 0 restarts it. With 2 pending for 4 seconds the bar shows none;
  // after 10 seconds the count and the upload button appear.
  const isLate = useHasLasted(reported.pendingCount > 0, UPLOAD_TAKES_MS);
  // A turn that is just being uploaded waits for nothing.
  const runtime = isLate || reported.accountReachable === false ? reported : { ...reported, pendingCount: 0 };
  const devices = useSyncStatus();
  const capture = useCapture();
  const updates = useUpdates();
  // Takes the smoothed copy. With the raw report it could say "Waiting to upload" while no upload
  // button is shown.
  const sync = summarizeSync(devices, runtime);
  // The count includes this device, so 1 means that no other is paired; an unset syncEnabled
  // counts as no.
  const isSynced = devices.deviceCount > 1 || runtime.syncEnabled === true;
  const upload = useAction();
  const health = runtimeHealth(runtime);
  const { state, version, message } = updates.status;

  return (
    <footer className="status-bar">
      {/* The lamp is lit where memory is kept outside this computer. */}
      <span className={isSynced && !privacyState?.localPrivateMode ? "status-bar__privacy--lit" : undefined}>
        <StatusDot />
        {privacyStatusLabel(privacyState, isSynced)}
      </span>
      <span>
        <StatusDot tone={sync.isDone ? "ok" : "warning"} />
        {sync.state}
      </span>
      {runtime.pendingCount > 0 && (
        <button
          type="button"
          className="status-bar__update"
          title={upload.error || "Send the conversations that wait to your account"}
          disabled={upload.busy}
          onClick={() => void upload.run(historyBridge.upload)}
        >
          {upload.busy ? "Uploading…" : upload.error ? "Not uploaded · try again" : "Upload now"}
        </button>
      )}
      {runtime.pendingCount === 0 &&
        sync.details.map((detail) => (
          <span key={detail} className="status-bar__detail">
            {detail}
          </span>
        ))}
      <button
        type="button"
        className="status-bar__update"
        title="Toggle capture between Active, Paused, and Incognito"
        onClick={() => capture.setMode(nextCaptureMode(capture.status))}
      >
        {captureLabel(capture.status.mode, privacyState?.cloudMode)}
      </button>
      {state === "available" ? (
        <button
          type="button"
          className="status-bar__update"
          title="Download the verified signed update"
          onClick={updates.download}
        >
          Download update · {version}
        </button>
      ) : state === "downloaded" ? (
        <button
          type="button"
          className="status-bar__update"
          title="Install the verified update and restart Corvane Desktop"
          onClick={updates.install}
        >
          Install update · {version}
        </button>
      ) : state === "installing" ? (
        <span className="status-bar__update">Installing update · {version}</span>
      ) : (
        <button type="button" className="status-bar__update" title={message} onClick={updates.check}>
          {updates.checked ? noUpdateLabel(updates.status) : "Check for updates"}
        </button>
      )}
      <span className="status-bar__end status-bar__runtime" title={runtime.message}>
        <StatusDot tone={health.tone} />
        {health.label}
        {runtime.pendingCount > 0 && ` · ${runtime.pendingCount} pending`}
      </span>
    </footer>
  );
}
