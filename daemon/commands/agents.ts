/** Agents on this computer: started, watched, approved and stopped by the user, with the browser as their tool. */
import { asRecord, clampNumber, oneOf } from "#common/normalise.ts";
import { requiredText, takeWithinBytes } from "#node/commands.ts";
import { type CreateCommandGroup, defineCommands } from "../commandGroup.ts";

export const agents = (({ agents, assistant, choices, toolHost }) => ({
  close: agents.close,
  commands: defineCommands({
    async AGENT_DEVICE_STATUS() {
      const usable = await assistant.reachable(false).catch(() => []);
      return {
        enabled: usable.length > 0,
        transport: "local",
        delegateRunning: agents.activeRuns() > 0,
        peers: [],
        servedTools: agents
          .tools(true)
          .map(({ name }) => name)
          .slice(0, 100),
      };
    },
    AGENT_DEVICE_APPROVALS: () => ({ approvals: takeWithinBytes(agents.approvals.list().slice(0, 200)) }),
    AGENT_DEVICE_DECIDE(args) {
      const runId = requiredText(args, "runId", 64);
      const approved = args.approve === true;
      agents.approvals.answer(runId, approved);
      return { runId, status: approved ? "approved" : "rejected" };
    },
    async AGENT_DEVICE_GIVE_RESULT(args) {
      const runId = requiredText(args, "runId", 64);
      await agents.giveResult(runId);
      return { runId, result: "given" as const };
    },
    AGENT_DEVICE_RUNS: (args) => ({
      runs: takeWithinBytes(
        agents
          .runs(Math.trunc(clampNumber(args.limit ?? 50, 1, 200)))
          .map(({ workRef: _, owner: __, ...run }) => ({
            ...run,
            ...(toolHost.isInLine(run.runId) && { status: "waiting_for_browser" }),
            toolsCalled: run.toolsCalled.slice(0, 200),
          })),
      ),
    }),
  }),

  subscriptions: {
    /** The run belongs to the connection that started it: when its program ends, nobody could stop the run. */
    async AGENT_DEVICE_RUN(args, subscriber) {
      const { vendor, modelId } = asRecord(args.model);
      const { runId, agentId } = await agents.start(
        requiredText(args, "goal", 20_000),
        oneOf(args.egressCeiling, ["peer-ok", "cloud-ok"], "local-only"),
        typeof args.agentRef === "string" ? args.agentRef : "",
        args.model && choices.picked(vendor, modelId),
        (event) => {
          const { runId, agentId, ceiling, status, error } = event.run;
          subscriber.send({
            name: event.name,
            runId,
            agentId,
            ceiling,
            status,
            ...(error && { error }),
            ...("approval" in event && {
              actionName: event.approval.actionName,
              expiresAt: event.approval.expiresAt,
            }),
          });
        },
      );
      subscriber.onClose(() => agents.abandon(runId));
      return { runId, agentId };
    },

    AGENT_TOOL_HOST_REGISTER(args, subscriber) {
      toolHost.register(subscriber, args.tools);
      return undefined;
    },
  },
})) satisfies CreateCommandGroup;
