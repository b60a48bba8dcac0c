/** This month's usage and spend, as the daemon has booked them. */

import { clampNumber } from "#common/normalise.ts";
import type { Provider } from "../../bridge/providers.ts";
import { createDriftwellIpcClient, type IpcClient } from "../driftwellIpcClient.ts";
import { readReply } from "../readReply.ts";

/** The daemon waits some seconds for the account's figures, and then answers with the last known ones. */
const TIMEOUT_MS = 15_000;

export function createUsageDashboardProvider(
  client: IpcClient = createDriftwellIpcClient(),
  /** Hands the daemon the calls that it has missed. */
  bookMissedCalls: () => Promise<void> = async () => {},
): Provider<"system", "getUsageDashboard"> {
  return {
    async getUsageDashboard() {
      await bookMissedCalls();
      const reply = await client.request("GET_USAGE_DASHBOARD", {}, TIMEOUT_MS);
      return readReply("system.getUsageDashboard", reply, {
        scope: "computer",
        usage: {
          averageQuality: (quality) => (typeof quality === "number" ? clampNumber(quality, 0, 5) : undefined),
        },
        budget: { mode: "unknown" },
      });
    },
  };
}
