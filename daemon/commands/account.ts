/** The session with the user's account at the cloud service. */
import { type CreateCommandGroup, defineCommands } from "../commandGroup.ts";

export const account: CreateCommandGroup = ({ session, accountHistory }) => ({
  commands: defineCommands({
    AUTH_STATUS: () => session.status(),
    ACCOUNT_ACCESS: async () => ({ accessToken: await session.access() }),
    START_AUTH_FLOW: ({ origin }) => session.startFlow(origin),
    CANCEL_AUTH_FLOW() {
      session.cancelFlow();
      return { cancelled: true };
    },
    async LOGOUT() {
      await accountHistory.flush();
      await session.signOut();
      return { signedOut: true };
    },
  }),
});
