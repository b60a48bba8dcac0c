/** Whether the daemon is there and how it is. */
import type { CreateCommandGroup } from "../commandGroup.ts";

export const status: CreateCommandGroup = ({ accountHistory }) => ({
  commands: {
    GET_DAEMON_STATUS: accountHistory.status,
    CHECK_FOR_UPDATE: () => ({ state: "unavailable", platform: process.platform, reason: "not-configured" }),
  },
});
