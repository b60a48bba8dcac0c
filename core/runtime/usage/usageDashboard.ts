/** This month's usage and spend, as the daemon has booked them. */

import { clampNumber } from "#common/normalise.ts";
import type { Provider } from "../../bridge/providers.ts";
import { createDriftwellIpcClient, type IpcClient } from "../driftwellIpcClient.ts";
import { readReply } from "../readReply.ts";

export function createUsageDashboardProvider(
  // The daemon may ask the account for its figures first.
  client: IpcClient = createDriftwellIpcClient({ timeoutMs: 5_000 }),
  /** Hands the daemon the calls that it has missed. */
  bookMissedCalls: () => Promise<void> = async () => {},
): Provider<"system", "getUsageDashboard"> {
  return {
    async getUsageDashboard() {
      await bookMissedCalls();
      return readReply("system.getUsageDashboard", await client.request("GET_USAGE_DASHBOARD"), {
        scope: "computer",
        usage: {
          averageQuality: (quality) => (typeof quality === "number" ? clampNumber(quality, 0, 5) : undefined),
        },
        budget: { mode: "unknown" },
      });
    },
  };
}
