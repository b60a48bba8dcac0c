/** What is captured into memory just now, and the three modes of it. */
import { Button } from "#ui/index.ts";
import { captureLabel } from "../../bars/statusTexts.ts";
import type { CaptureStatus, PrivacyState, Result } from "../../lib/bridge/index.ts";

/**
 * Draws the state of capture, a button for each mode and the known sources, all from its input. It
 * holds no state: a click goes out through `onMode`, and the heading changes once the caller
 * passes a new status. IntegrationsPane is that caller, and it keeps the sources in the type
 * declared here.
 */
export type CaptureSources = Result<"capture.listSources">["sources"];

/**
 * The first word goes to `onMode`, the second is the button's text, and the order is that of the
 * buttons.
 */
const MODES = [
  ["active", "Resume capture"],
  ["paused", "Pause capture"],
  ["incognito", "Incognito mode"],
] as const;

interface CaptureControlInput {
  status: CaptureStatus;
  sources: CaptureSources;
  cloudMode: PrivacyState["cloudMode"] | undefined;
  /**
   * Blocks all three buttons, as while another change is under way.
   */
  disabled: boolean;
  onMode(mode: CaptureStatus["mode"]): void;
}

/**
 * Resuming also needs a running daemon; pausing and incognito don't. With `disabled` false and a
 * daemon in some other state, "Resume capture" is off and the other two can be clicked, so a
 * stopped service does not keep anyone from choosing less capture.
 */
export function CaptureControl({ status, sources, cloudMode, disabled, onMode }: CaptureControlInput) {
  const { mode, daemonState, healthySourceCount, sourceCount } = status;
  return (
    <section className="settings-block" aria-label="Capture control plane">
      <h3 className="heading">
        {mode === "incognito" ? "Incognito mode (session only)" : captureLabel(mode, cloudMode)}
      </h3>
      <p className="lead">
        Local service: {daemonState} · {healthySourceCount} of {sourceCount} sources healthy. Developer tools
        add to your memory only while capture is active; the chat has its own modes. Each start of Corvane or
        of its local service begins with capture paused, as does each sign-in and sign-out. Active capture
        goes on while Corvane is closed.
      </p>
      <div className="row">
        {MODES.map(([target, text]) => (
          <Button
            key={target}
            disabled={disabled || (target === "active" && daemonState !== "running")}
            onClick={() => onMode(target)}
          >
            {text}
          </Button>
        ))}
      </div>
      {sources.length > 0 && (
        <ul className="capture-sources">
          {sources.map((source) => (
            <li key={source.sourceId}>
              <strong>{source.label}</strong> · {source.state}
            </li>
          ))}
        </ul>
      )}
    </section>
  );
}
