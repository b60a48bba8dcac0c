/** The session with the user's account at the cloud service. */
import type { Args } from "#node/commands.ts";
import { type CreateCommandGroup, defineCommands } from "../commandGroup.ts";

const amountIn = (value: unknown) => (typeof value === "number" ? value : null);
const limitsIn = ({ perMessage, perDay, perMonth, onLimit }: Args) => ({
  per_message_usd: amountIn(perMessage),
  per_day_usd: amountIn(perDay),
  per_month_usd: amountIn(perMonth),
  on_limit: onLimit === "block" ? ("block" as const) : ("ask" as const),
});

export const account = (({ session, accountHistory, accountService, usage }) => ({
  commands: defineCommands({
    AUTH_STATUS: () => session.status(),
    ACCOUNT_ACCESS: async () => ({ accessToken: await session.access() }),
    START_AUTH_FLOW: ({ origin }) => session.startFlow(origin),
    CANCEL_AUTH_FLOW() {
      session.cancelFlow();
      return { cancelled: true };
    },
    async LIMIT_SPENDING({ limits }) {
      const stored = await (limits
        ? accountService.ask("PUT /v1/account/spend-limits", {
            body: { ...limitsIn(limits), base: limits.base && limitsIn(limits.base) },
          })
        : accountService.ask("GET /v1/account/spend-limits"));
      // The next question is held to them, also when it can't ask the account.
      if (limits) await usage.refreshLimits();
      return {
        perMessage: stored.per_message_usd ?? undefined,
        perDay: stored.per_day_usd ?? undefined,
        perMonth: stored.per_month_usd ?? undefined,
        onLimit: stored.on_limit,
        spentToday: stored.spent_today_usd,
        spentThisMonth: stored.spent_month_usd,
      };
    },
    async LOGOUT() {
      await accountHistory.flush();
      await session.signOut();
      return { signedOut: true };
    },
  }),
})) satisfies CreateCommandGroup;
