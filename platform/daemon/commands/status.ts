/** Whether the daemon is there and how it is. */
import type { CreateFamily } from "../family.ts";

export const status: CreateFamily = () => ({
  commands: {
    GET_DAEMON_STATUS: () => ({ syncEnabled: false, pendingCount: 0 }),
    CHECK_FOR_UPDATE: () => ({ state: "unavailable", platform: process.platform, reason: "not-configured" }),
  },
});
