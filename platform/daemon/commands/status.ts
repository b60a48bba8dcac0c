/** Whether the daemon is there and how it is. */
import type { CreateCommandGroup } from "../commandGroup.ts";

export const status: CreateCommandGroup = () => ({
  commands: {
    GET_DAEMON_STATUS: () => ({ syncEnabled: false, pendingCount: 0 }),
    CHECK_FOR_UPDATE: () => ({ state: "unavailable", platform: process.platform, reason: "not-configured" }),
  },
});
