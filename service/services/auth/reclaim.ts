/**
 * Ends what a stranger may have set up in an account before its address was confirmed. Whoever comes by a mail to that
 * address is its owner, but may not be the one who registered it.
 */
import type { ServiceContext } from "../../context.ts";
import { createKeptKeys } from "../assistant/keptKeys.ts";
import { createBuckets } from "../buckets/buckets.ts";
import { createNotifications } from "../notifications/notifications.ts";
import { createTelegram } from "../notifications/telegram.ts";
import { createTeamSettings } from "../teams/teamSettings.ts";
import { createSecondFactor } from "./secondFactor.ts";
import { createSessions } from "./sessions.ts";
import { createOneTimeTokens } from "./tokens.ts";

export function createReclaim({ use }: ServiceContext) {
  const [sessions, secondFactor, tokens] = [
    use(createSessions),
    use(createSecondFactor),
    use(createOneTimeTokens),
  ];
  const [keptKeys, buckets, telegram] = [use(createKeptKeys), use(createBuckets), use(createTelegram)];
  const [notifications, teamSettings] = [use(createNotifications), use(createTeamSettings)];
  const listeners: ((accountId: string) => void)[] = [];

  return {
    /** For what an area runs by itself. */
    onReclaim: (switchOff: (accountId: string) => void): void => void listeners.push(switchOff),

    reclaim(accountId: string): void {
      // The ways in.
      sessions.endAll(accountId);
      sessions.forgetBrowsers(accountId);
      tokens.revokeAll(accountId);
      secondFactor.reset(accountId);
      // The ways out. Whoever entered a vendor's key may read along there, or on a server that it names.
      telegram.unlink(accountId);
      buckets.remove(accountId);
      keptKeys.dropAll(accountId);
      teamSettings.removeKeysOf(accountId);
      for (const switchOff of listeners) switchOff(accountId);
      // What only lies there may be the owner's.
      notifications.notify(accountId, {
        kind: "sign_in_alert",
        title: "Look through what is in your account",
        body: "It was set up before this address was confirmed, perhaps by somebody else. Delete memories, rules and teams that are not yours.",
        path: "/app/memory",
      });
    },
  };
}
