/** The local task runner, and the repositories that its tasks may touch. */
import { useCallback, useEffect, useState } from "react";
import { Button, errorText, useAction } from "#ui/index.ts";
import { agentsBridge, type Result, workBridge } from "../../lib/bridge/index.ts";
import { useAccount } from "../../lib/daemonStatus.ts";
import { FailureLine } from "../../lib/failureLine.tsx";

/**
 * The table takes a plain string as its key, so a state that is not listed here still compiles.
 * runnerStateText catches that case.
 */
const RUNNER_STATE_TEXTS: Record<string, string> = {
  online: "Ready. Local tasks can run on this computer.",
  busy: "Running a task on this computer.",
  offline: "Not running. Add a repository below to start it.",
  sleeping: "This computer is asleep. Local tasks are paused.",
  disconnected: "The connection to the local runner was lost. It reconnects automatically.",
  unavailable: "The local runner is not available in this build.",
};

/**
 * Falls back twice. An undefined state is looked up as "offline", and a state that the table
 * lacks, say "paused", yields undefined and then also gets the offline text.
 */
export const runnerStateText = (state: string | undefined): string =>
  RUNNER_STATE_TEXTS[state ?? "offline"] ?? (RUNNER_STATE_TEXTS.offline as string);

const NO_MODEL =
  "Not ready. Connect a model vendor under Connections, or start Ollama with a model on this computer, so that agents can work.";
/** An agent starts from a task, and tasks lie with the account. */
const OUT_OF_REACH =
  "Not ready. This computer is set to local only, which keeps your tasks out of reach. Switch it to connected under Privacy.";
const SIGNED_OUT = "Not ready. Agents work on your account's tasks: sign in to Corvane first.";

export function LocalRunnerSettings({ localOnly }: { localOnly: boolean }) {
  const { account } = useAccount();
  // Starts as an empty object, not undefined, so a pushed change can be spread into it before the
  // first full answer. While state is missing, the line says that the runner is being asked.
  const [status, setStatus] = useState<Partial<Result<"work.getRunnerStatus">>>({});
  /** Whether a model can be asked. */
  const [enabled, setEnabled] = useState(false);
  // Undefined means not read yet, an empty array means read and none there. Only the latter shows
  // the line about no repositories.
  const [grants, setGrants] = useState<Result<"work.listGrants">["grants"]>();
  const [loadError, setLoadError] = useState<string>();
  const { busy, error, run } = useAction();

  // Reads one after the other, and each answer is set as it comes. If listGrants fails, the new
  // runner status already stands and the earlier grants stay on screen beside the error.
  const load = useCallback(async () => {
    try {
      // A failure here counts as having no model and does not stop the two reads below, so the
      // repositories can be listed even then.
      const { enabled } = await agentsBridge.getStatus().catch(() => ({ enabled: false }));
      setEnabled(enabled);
      setStatus(await workBridge.getRunnerStatus());
      setGrants(await workBridge.listGrants());
      setLoadError(undefined);
    } catch (failure) {
      setLoadError(errorText(failure));
    }
  }, []);

  useEffect(() => {
    void load();
    // A change may carry just some fields, so it is laid over the last status: one with only a
    // message keeps the state. What onRunnerChanged returns is handed to React as the cleanup.
    return workBridge.onRunnerChanged((change) => setStatus((before) => ({ ...before, ...change })));
  }, [load]);

  // Reads everything again after the work, so the list shows what the runner now holds. If the
  // work fails, the reading is skipped and the failure shows as the action's error; load catches
  // its own failures and reports them apart.
  const act = (work: () => Promise<unknown>) =>
    void run(async () => {
      await work();
      await load();
    });

  // Only "online" is questioned further, since the other states already say why nothing runs. The
  // order decides which obstacle is named first: online, local only and signed out gives the
  // local-only text, and the sign-in text comes once that is lifted. An account that is not known
  // yet is not taken for signed out.
  function describeStatus(): string {
    if (status.state !== "online") return runnerStateText(status.state);
    if (localOnly) return OUT_OF_REACH;
    if (account?.state === "signed-out" || account?.state === "signing-in") return SIGNED_OUT;
    return enabled ? runnerStateText(status.state) : NO_MODEL;
  }
  const statusText = describeStatus();

  return (
    <section className="settings-block" aria-label="Local task runner">
      <h3 className="heading">Local task runner</h3>
      {!loadError && <p role="status">{status.state ? statusText : "Asking the local task runner…"}</p>}
      {status.message && <p className="note">{status.message}</p>}
      <FailureLine action={error} load={{ error: loadError, reload: load }} />
      <ul className="ruled-list">
        {grants?.length === 0 && <li className="note">No repositories have been added.</li>}
        {grants?.map((grant) => (
          <li key={grant.id}>
            <strong>{grant.label}</strong>
            <Button
              variant="quiet"
              small
              disabled={busy}
              onClick={() => act(() => workBridge.revokeGrant(grant.id))}
            >
              Remove access
            </Button>
          </li>
        ))}
      </ul>
      <div>
        <Button disabled={busy} onClick={() => act(workBridge.addGrant)}>
          Add a repository
        </Button>
      </div>
      <p className="note">
        Tasks can only read and change the folders listed here. They never commit, publish or deploy. They can
        also look up your earlier chats, and open sites that you allow. To start one, open a project's task
        and choose “Run on this computer”.
      </p>
    </section>
  );
}
