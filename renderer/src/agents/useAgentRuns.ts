/** The agents that work on this computer, as their events tell of them. */
import { useEffect } from "react";
import type { TaskToRun } from "#common/desktopFrame.ts";
import { workDeepLink } from "#common/workLinks.ts";
import { useLoad } from "#ui/index.ts";
import { agentsBridge, type Result, workBridge } from "../lib/bridge/index.ts";
import { confirmed } from "../lib/questions.ts";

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
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [reload]);
  return { runs: data?.runs ?? [], approvals: data?.approvals ?? [], reload };
}

/** A run is known by its number alone; these are the tasks of this session's. */
const titles = new Map<string, string>();
export const titleOfRun = (runId: string): string | undefined => titles.get(runId);

export async function runTask({ projectId, workItemId, title, goal }: TaskToRun): Promise<void> {
  const question = `Run “${title}” on this computer? An agent may read the folders that you have added under Integrations. It asks before it changes a file or opens a site.`;
  if (!(await confirmed(question, "Run", "send"))) return;
  const agentRef = workDeepLink({ projectId, workItemId });
  const { runId } = await agentsBridge.run({
    ...(agentRef && { agentRef }),
    goal,
    egressCeiling: "cloud-ok",
  });
  titles.set(runId, title);
}
