/** What this month's answers have used and cost. */
import type { CreateCommandGroup } from "../commandGroup.ts";
import type { Spending } from "../services/assistant.ts";

export const usage: CreateCommandGroup = ({ assistant, now }) => ({
  commands: {
    GET_USAGE_DASHBOARD() {
      const today = new Date(now());
      const vendors = assistant.spending(new Date(today.getFullYear(), today.getMonth(), 1).getTime());
      const sum = (pick: (spending: Spending) => number) =>
        vendors.reduce((total, one) => total + pick(one), 0);
      const calls = sum((one) => one.calls);
      return {
        usage: {
          inputTokens: sum((one) => one.inputTokens),
          outputTokens: sum((one) => one.outputTokens),
          // Every answer comes through a key of the user's own; none is billed to the account.
          costUsd: 0,
          ...(calls > 0 && { averageLatencyMs: Math.round(sum((one) => one.latencyMs) / calls) }),
        },
        budget: { mode: "own keys", blocked: false },
        vendorSpend: vendors.map(({ vendor, costUsd, calls }) => ({ vendor, estimatedUsd: costUsd, calls })),
      };
    },
  },
});
