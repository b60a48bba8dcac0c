/** Everything that Corvane works with on this computer: tools, local tasks, the agent browser, capture, start-up. */
import { useCallback, useEffect, useState } from "react";
import { AlertLine, Button, Checkbox, errorText, Mark, Skeleton, useKeptFocus } from "#ui/index.ts";
import { AgentBrowserSettings } from "../../browserPane/AgentBrowserSettings.tsx";
import {
  type CaptureStatus,
  captureBridge,
  type DeveloperTool,
  integrationsBridge,
  type PrivacyState,
  type Result,
  systemBridge,
} from "../../lib/bridge/index.ts";
import { CaptureControl, type CaptureSources } from "./CaptureControl.tsx";
import {
  INTEGRATION_NAMES,
  type IntegrationData,
  integrationStatus,
  loadIntegrationData,
  type PermissionGuidance,
} from "./integrationData.ts";
import { LocalRunnerSettings } from "./LocalRunnerSettings.tsx";
import { TelegramCompanion } from "./TelegramCompanion.tsx";

/**
 * Reads the developer tools, the state of capture and the start-up setting over the bridge, and
 * draws a section for each. `load` fetches tools and capture and can be repeated; the start-up
 * setting is read once, when the pane appears. Changes made here go through `act`, whose single
 * marker disables the pane's own controls until the change has ended, and whose failure lands in
 * the same error that the alert shows. A capture mode changed elsewhere comes in through a
 * subscription.
 */
const PLATFORMS: Record<string, string> = { win32: "Windows", darwin: "macOS" };

interface IntegrationsInput {
  localOnly: boolean;
  /** Undefined until it is known. */
  cloudMode: PrivacyState["cloudMode"] | undefined;
}

export function IntegrationsPane({ localOnly, cloudMode }: IntegrationsInput) {
  // An empty error means none, and missing rows mean not read yet. Together they choose what the
  // tools section draws: the grid if there are rows, a note if there is an error instead, else the
  // skeleton.
  const [data, setData] = useState<IntegrationData>({ error: "" });
  // The capture section is left out until there is a status, so a failed first read leaves it out
  // rather than showing a guess.
  const [capture, setCapture] = useState<CaptureStatus>();
  const [sources, setSources] = useState<CaptureSources>([]);
  const [launch, setLaunch] = useState<Result<"system.getLaunchAtLogin">>();
  // Names the change under way: a tool's id, "capture-mode" or "launch-at-login", or empty for
  // none. Each tool's button compares it with its own id, so one says "Configuring…" while the
  // rest are merely disabled.
  const [pending, setPending] = useState("");
  useKeptFocus(pending !== "");

  // Uses nothing but setters and imports, so the function stays the same between renders and the
  // effect below does not run again.
  const load = useCallback(async () => {
    // Clears the error and keeps the rows, so a refresh does not fall back to the skeleton.
    setData((before) => ({ ...before, error: "" }));
    const loaded = await loadIntegrationData();
    // Merged over what was there: a field that the answer lacks keeps its earlier value.
    setData((before) => ({ ...before, ...loaded }));
    // Not awaited, so a slow capture service does not hold up the tools. If it fails, the last
    // known status stays and no error is shown.
    captureBridge.getStatus().then(setCapture, () => {});
    captureBridge.listSources().then(
      (list) => setSources(list.sources ?? []),
      () => {},
    );
  }, []);

  useEffect(() => {
    void load();
    systemBridge.getLaunchAtLogin().then(setLaunch, () => {});
    // The returned function is the effect's cleanup, which ends the subscription when the pane
    // goes. An event without a status is passed over, or it would take the capture section away.
    return captureBridge.onModeChanged((status) => status && setCapture(status));
  }, [load]);

  // Catches what `work` throws and shows it, so callers can drop the promise without leaving a
  // rejection unhandled.
  const act = async (marker: string, work: () => Promise<unknown>) => {
    setPending(marker);
    setData((before) => ({ ...before, error: "" }));
    try {
      await work();
    } catch (error) {
      setData((before) => ({ ...before, error: errorText(error) }));
    } finally {
      // Runs after a failure too; otherwise the pane's controls would stay disabled.
      setPending("");
    }
  };

  const configure = (target: DeveloperTool) =>
    act(target, async () => {
      await integrationsBridge.install(target);
      // Belongs to the same piece of work, so the marker stays until the new rows are in and the
      // button does not offer "Configure" again in between. A failed installation skips it.
      await load();
    });

  // Trying again from the alert reads the data anew and clears the error. It does not repeat the
  // change that failed.
  return (
    <div className="integrations">
      <header className="integrations__head">
        <div>
          <h2 className="title">Carry your context into every client</h2>
          <p className="lead">
            Connect Corvane to other apps without copying settings files or pasting passwords.
          </p>
        </div>
        <Button disabled={pending !== ""} onClick={() => void load()}>
          Refresh health
        </Button>
      </header>
      {data.error && <AlertLine onRetry={() => void load()}>{data.error}</AlertLine>}
      <LocalRunnerSettings localOnly={localOnly} />
      <AgentBrowserSettings />
      {capture && (
        <CaptureControl
          status={capture}
          sources={sources}
          cloudMode={cloudMode}
          disabled={pending !== ""}
          onMode={(mode) =>
            void act("capture-mode", async () => setCapture(await captureBridge.setMode(mode)))
          }
        />
      )}
      <section className="settings-block" aria-label="Developer integrations">
        <h3 className="heading">Developer integrations</h3>
        {data.rows ? (
          <div className="card-grid integrations__grid">
            {data.rows.map((row) => {
              // A tool that has no name in the table appears under its id.
              const name = INTEGRATION_NAMES[row.id] ?? row.id;
              return (
                <article key={row.id}>
                  <Mark of={name} mine={row.configured} />
                  <h4 className="heading">{name}</h4>
                  <Button
                    small
                    aria-description={name}
                    variant={row.configured ? "quiet" : "plain"}
                    busy={pending === row.id && "Configuring…"}
                    disabled={row.configured || pending !== ""}
                    onClick={() => void configure(row.id)}
                  >
                    {row.configured ? "Configured" : "Configure"}
                  </Button>
                  <small>{row.method}</small>
                  <small>{integrationStatus(row)}</small>
                </article>
              );
            })}
          </div>
        ) : data.error ? (
          <p className="note">The installed tools could not be read.</p>
        ) : (
          <Skeleton lines={5} label="Reading installed tools and MCP configuration…" />
        )}
      </section>
      {data.guidance && <Guidance guidance={data.guidance} />}
      {launch?.supported && (
        <section className="settings-block" aria-label="Start-up">
          <h3 className="heading">Open Corvane when you sign in</h3>
          <p className="lead">
            Corvane starts in the background so memory and quick capture are ready. Turn it off here at any
            time.
          </p>
          <Checkbox
            checked={launch.enabled}
            disabled={pending !== ""}
            onChange={(event) => {
              // The box follows `launch.enabled`, not the click. It changes once the answer to the
              // request is in, and stays as it was if the request fails.
              const enabled = event.target.checked;
              void act("launch-at-login", async () =>
                setLaunch(await systemBridge.setLaunchAtLogin(enabled)),
              );
            }}
          >
            {launch.enabled
              ? "Corvane opens when you sign in to this computer"
              : "Corvane does not open automatically"}
          </Checkbox>
        </section>
      )}
      <TelegramCompanion busy={pending !== ""} />
      <footer className="settings-block">
        <h3 className="heading">What gets installed?</h3>
        <p className="lead">
          A local MCP entry points to the <code>dw</code> tool bundled with Corvane Desktop. API keys and
          account tokens are never written to editor configuration. Restart the target app after setup and
          approve the local MCP server when it asks. Claude Code and Gemini CLI get a hook in its place, which
          adds your conversations there to your memory while capture is active.
        </p>
      </footer>
    </div>
  );
}

/**
 * A platform that the table lacks is called Linux: "win32" reads as Windows, "darwin" as macOS,
 * and "freebsd" would read as Linux too.
 */
function Guidance({ guidance }: { guidance: PermissionGuidance }) {
  return (
    <section className="settings-block" aria-label="Permission guidance">
      <h3 className="heading">Permission guidance</h3>
      <p className="lead">
        Review each source on this {PLATFORMS[guidance.platform] ?? "Linux"} device. Corvane never asks the
        renderer to hold credentials.
      </p>
      <div className="guidance">
        {guidance.sources.map((source) => (
          <article key={source.id}>
            <strong>{source.name}</strong>
            <p>{source.summary}</p>
            <small>{source.step}</small>
          </article>
        ))}
      </div>
    </section>
  );
}
