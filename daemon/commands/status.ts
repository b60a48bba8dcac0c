/** Whether the daemon is there and how it is. */
import { type CreateCommandGroup, defineCommands } from "../commandGroup.ts";

export const status = (({ accountHistory, accountSync, session, sharedSettings }) => ({
  commands: defineCommands({
    GET_DAEMON_STATUS: accountHistory.status,
    CHECK_FOR_UPDATE: () => ({ state: "unavailable", platform: process.platform, reason: "not-configured" }),
  }),
  subscriptions: {
    /** Tells when `GET_DAEMON_STATUS`, `AUTH_STATUS` or `GET_COMMAND_STATE` may answer otherwise, and once at the start. */
    STATUS_CHANGES(_, subscriber) {
      const tell = () => subscriber.send({ event: "STATUS_CHANGED" });
      subscriber.onClose(session.onStatusChange(tell));
      subscriber.onClose(accountHistory.onChange(tell));
      subscriber.onClose(accountSync.onReachableChange(tell));
      subscriber.onClose(sharedSettings.onChange(tell));
      tell();
      return undefined;
    },
  },
})) satisfies CreateCommandGroup;
