/** This month's usage and spend, as the daemon has booked them. */

import { asRecord, capList, clampNumber, cutText, oneOf } from "#common/normalise.ts";
import type { Provider } from "../../bridge/providers.ts";
import { createDriftwellIpcClient, type IpcClient } from "../driftwellIpcClient.ts";

export function createUsageDashboardProvider(
  // The daemon may ask the account for its figures first.
  client: IpcClient = createDriftwellIpcClient({ timeoutMs: 5_000 }),
  /** Hands the daemon the calls that it has missed. */
  bookMissedCalls: () => Promise<void> = async () => {},
): Provider<"system", "getUsageDashboard"> {
  return {
    async getUsageDashboard() {
      await bookMissedCalls();
      const reply = await client.request("GET_USAGE_DASHBOARD");
      const usage = asRecord(reply.usage);
      const budget = asRecord(reply.budget);
      const { averageLatencyMs, averageQuality } = usage;
      return {
        scope: oneOf(reply.scope, ["account", "account-last-known"], "computer"),
        usage: {
          inputTokens: clampNumber(usage.inputTokens),
          outputTokens: clampNumber(usage.outputTokens),
          costUsd: clampNumber(usage.costUsd),
          ...(typeof averageLatencyMs === "number" && { averageLatencyMs: clampNumber(averageLatencyMs) }),
          ...(typeof averageQuality === "number" && { averageQuality: clampNumber(averageQuality, 0, 5) }),
        },
        budget: { mode: cutText(budget.mode, 40) || "unknown", blocked: budget.blocked === true },
        vendorSpend: capList(reply.vendorSpend, 100, (entry) => {
          const { vendor, estimatedUsd, calls } = asRecord(entry);
          return {
            vendor: cutText(vendor, 64),
            estimatedUsd: clampNumber(estimatedUsd),
            calls: clampNumber(calls),
          };
        }),
      };
    },
  };
}
