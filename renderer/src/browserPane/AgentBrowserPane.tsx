/**
 * The side pane around the page that an agent drives. The live page is laid over its middle from outside, at a
 * fixed place, so the pane's header and footer keep their exact heights and take no part in the shell's zoom.
 */
import { useEffect, useRef, useState } from "react";
import { AlertLine, Button, useAction } from "#ui/index.ts";
import { useAgentRuns } from "../agents/useAgentRuns.ts";
import { type BrowserState, browserBridge } from "../lib/bridge/index.ts";
import { BrowserPanePrompt } from "./BrowserPanePrompt.tsx";

export function AgentBrowserPane({ initialState }: { initialState?: BrowserState }) {
  const [state, setState] = useState(initialState);
  const { busy, error, run } = useAction();
  const { runs } = useAgentRuns();
  const head = useRef<HTMLElement>(null);

  useEffect(() => {
    let gone = false;
    browserBridge.getState().then(
      (now) => !gone && setState(now),
      () => {},
    );
    const stop = browserBridge.onChanged((next) => next && setState(next));
    return () => {
      gone = true;
      stop();
    };
  }, []);

  // The live page keeps all other keys for itself.
  useEffect(() => {
    const leavePage = ({ key }: KeyboardEvent) => {
      if (key === "F6") [...(head.current?.querySelectorAll("button") ?? [])].at(-1)?.focus();
    };
    window.addEventListener("keydown", leavePage);
    return () => window.removeEventListener("keydown", leavePage);
  }, []);

  if (!state?.paneVisible) return null;
  const { userControl, prompt } = state;
  const activity = state.activity.toReversed();
  // The prompt's run comes first: it is the one that the user sees waiting.
  const find = (id: string | undefined) => runs.find((one) => one.runId === id);
  // One that has just begun is not among the runs yet, and an old one no longer.
  const browsing = state.runIds.find((id, at) => (find(id) ? !find(id)?.finishedAt : at === 0));
  const runId = prompt?.runId || browsing || state.runIds[0];
  const isFinished = find(runId)?.finishedAt !== undefined;

  return (
    <aside className="browser-pane" aria-label="Agent browser">
      <header ref={head} className="browser-pane__head">
        <p className="browser-pane__title">
          <strong>Agent browser</strong>
          <span className="note" role="status">
            {isFinished ? "Finished" : userControl ? "You are in control" : "The agent is browsing"}
          </span>
        </p>
        <input className="input input--code" readOnly aria-label="Current address" value={state.url} />
        <Button
          small
          disabled={busy || !runId}
          onClick={() => runId && void run(() => browserBridge.stopRun(runId))}
        >
          {isFinished ? "Close" : "Stop"}
        </Button>
        {(userControl || !isFinished) && (
          <Button
            small
            disabled={busy}
            onClick={() => void run(() => browserBridge.setUserControl(!userControl))}
          >
            {userControl ? "Hand back to the agent" : "Take over"}
          </Button>
        )}
      </header>
      <section className="browser-pane__page" aria-label="Live page" />
      <footer className="browser-pane__foot">
        {userControl && <p className="note">Press F6 to leave the page and come back here.</p>}
        {error && <AlertLine>{error}</AlertLine>}
        {prompt && (
          <BrowserPanePrompt
            key={prompt.id}
            prompt={prompt}
            busy={busy}
            onChoose={(choice) => void run(() => browserBridge.respondToApproval(prompt.id, choice))}
          />
        )}
        <ol className="browser-pane__activity" aria-label="Activity">
          {activity.length === 0 && <li className="note">No activity yet.</li>}
          {activity.map((entry) => (
            <li key={`${entry.at} ${entry.action} ${entry.args}`}>
              <strong>{entry.action}</strong> <code>{entry.args}</code>
              <small>{entry.outcome === "ok" ? "Done" : `Stopped: ${entry.outcome}`}</small>
            </li>
          ))}
        </ol>
      </footer>
    </aside>
  );
}
