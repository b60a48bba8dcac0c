/** The agents that work on this computer, as their events tell of them. */
import { useEffect } from "react";
import type { TaskToRun } from "#common/desktopFrame.ts";
import { dropInvisible } from "#common/knownTricks.ts";
import { answersHere } from "#common/residency.ts";
import { SEARCH_VENDOR, vendorLabel } from "#common/vendors.ts";
import { workDeepLink } from "#common/workLinks.ts";
import { useLoad } from "#ui/index.ts";
import {
  agentsBridge,
  connectionsBridge,
  historyBridge,
  modelsBridge,
  primaryStageBridge,
  type Result,
  workBridge,
} from "../lib/bridge/index.ts";
import { confirmed } from "../lib/questions.ts";
import { changeKept, useKept } from "../lib/useKept.ts";
import { loadChatPrefs } from "../workspaces/chat/preferences.ts";

export type Approval = Result<"agents.deviceApprovals">["approvals"][number];
export type AgentRun = Result<"agents.deviceRuns">["runs"][number];

export function useAgentRuns() {
  const { data, reload } = useLoad(async () => {
    const [runs, approvals] = await Promise.all([
      agentsBridge.listRuns().catch(() => []),
      agentsBridge.listApprovals().catch(() => []),
    ]);
    return { runs, approvals };
  });
  useEffect(() => {
    const stops = [
      agentsBridge.onEvent(() => void reload()),
      workBridge.onRunnerChanged(() => void reload()),
      // It also tells that another account is signed in, which has runs of its own.
      historyBridge.onChanged(() => void reload()),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [reload]);
  return { runs: data?.runs ?? [], approvals: data?.approvals ?? [], reload };
}

/** What the window knows of its tasks' runs, which tell of no goal: their titles, and those whose end was read. */
const KEPT_RUNS = 50;
const NOTES = "agent-runs";
type NotedRuns = Readonly<Record<string, { readonly title: string; readonly isRead?: boolean }>>;

export const useNotedRuns = (): NotedRuns => useKept<NotedRuns>(NOTES, {})[0];

export const noteRun = (runId: string, note: NotedRuns[string]): void =>
  changeKept<NotedRuns>(NOTES, {}, (noted) =>
    Object.fromEntries(Object.entries({ ...noted, [runId]: note }).slice(-KEPT_RUNS)),
  );

/** Private mode has a model of its own, often one on this computer. Nobody who works in it wants another to read their files. */
async function findPrivateModel() {
  if (loadChatPrefs().mode !== "private") return undefined;
  const { choice, model } = await primaryStageBridge.getProviderChoice();
  return choice && model ? { vendor: choice.vendor, modelId: model } : undefined;
}

/** A name that was typed for a task, as the service reads it too: a part will do. */
async function findNamedModel(name: string) {
  const { models } = await modelsBridge.list();
  const usable = models.filter(({ needsKey }) => !needsKey);
  const namesOf = ({ vendor, modelId, displayName }: (typeof models)[number]) =>
    [`${vendor}:${modelId}`, modelId, displayName].map((known) => known.toLowerCase());
  const wanted = name.toLowerCase();
  const found =
    usable.find((model) => namesOf(model).includes(wanted)) ??
    usable.find((model) => namesOf(model).some((known) => known.includes(wanted)));
  if (!found) throw new Error(`No model that this computer can ask is called “${name}”.`);
  return { vendor: found.vendor, modelId: found.modelId };
}

async function describeReader(wanted: Awaited<ReturnType<typeof findPrivateModel>>): Promise<string> {
  const { models, selected, automatic } = await modelsBridge.list();
  const reader = wanted ?? selected ?? automatic;
  if (!reader) return "";
  const { vendor, modelId } = reader;
  const known = models.find((model) => model.vendor === vendor && model.modelId === modelId);
  const place = answersHere(vendor) ? "on this computer" : `at ${vendorLabel(vendor)}`;
  return ` ${known?.displayName ?? modelId} ${place} gets what it reads.`;
}

/** What an agent looks up goes to a vendor of its own, whoever does the rest. */
async function describeSearches(): Promise<string> {
  const connections = await connectionsBridge.list();
  const canSearch = connections.some(({ vendor, configured }) => vendor === SEARCH_VENDOR && configured);
  return canSearch ? ` ${vendorLabel(SEARCH_VENDOR)} gets what it looks up on the web.` : "";
}

export async function runTask({ projectId, workItemId, title, goal, model: name }: TaskToRun): Promise<void> {
  const model = (await findPrivateModel()) ?? (name ? await findNamedModel(name) : undefined);
  const question = `Run “${title}” on this computer? An agent may look up your earlier chats, and read the folders that you have added under Integrations. It asks before it changes a file or opens a site.${await describeSearches()}${await describeReader(model)}`;
  if (!(await confirmed(question, "Run", "send"))) return;
  const agentRef = workDeepLink({ projectId, workItemId });
  const { runId } = await agentsBridge.run({
    ...(agentRef && { agentRef }),
    goal: dropInvisible(goal),
    egressCeiling: "cloud-ok",
    ...(model && { model }),
  });
  noteRun(runId, { title });
}

/** An agent works with its user's account, and ends with their sign-out. False where the user would rather wait for it. */
export async function mayEndAgents(): Promise<boolean> {
  const runs = await agentsBridge.listRuns().catch(() => []);
  return (
    runs.every(({ finishedAt }) => finishedAt) ||
    confirmed(
      "An agent is still at work on this computer. Signing out ends it before it has its result. Files that it has written stay as they are.",
      "Sign out",
    )
  );
}
