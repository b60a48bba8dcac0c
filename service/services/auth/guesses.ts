/**
 * Slows down whoever guesses a password. Each round of tries ends with a longer pause for its sender, the log names the
 * sender, and the account's owner hears of it once a day.
 */
import { DAY_MS, MINUTE_MS, startOfDay } from "#common/periods.ts";
import { noteUse } from "#node/errors.ts";
import type { ServiceContext } from "../../context.ts";
import { createAccessLog } from "../accessLog.ts";
import type { Account } from "../accounts.ts";
import { createNotifications } from "../notifications/notifications.ts";
import { createRateLimits } from "../rateLimits.ts";

const TRIES_A_ROUND = 10;
const PAUSES_MS = [1, 5, 15, 60, 240].map((minutes) => minutes * MINUTE_MS);
/** Of all senders together, or many computers would guess as if they were one. */
const TRIES_AN_HOUR = 60;

interface Rounds {
  tries: number;
  ended: number;
  /** The end of the pause, or else the last try. */
  until: number;
}

/** Whose tries at signing in count together. */
export interface Guesser {
  readonly name: string;
  /** As the log names it. */
  readonly sender: string;
  /** Whether the account has used this browser before. */
  readonly isKnown: boolean;
}

export function createGuesses({ now, steadyNow, log, use }: ServiceContext) {
  const [accessLog, notifications, limits] = [
    use(createAccessLog),
    use(createNotifications),
    use(createRateLimits),
  ];
  const running = new Map<string, Rounds>();

  function dropOld(): void {
    for (const [key, { until }] of running) if (until + DAY_MS < steadyNow()) running.delete(key);
  }

  function report({ id, email }: Account, sender: string): void {
    log(
      `Many wrong passwords for ${email.replace(/\p{Cc}+/gu, " ")} from ${sender || "an unknown address"}.`,
    );
    accessLog.add(id, "wrong-passwords");
    notifications.notify(id, {
      kind: "sign_in_alert",
      title: "Somebody tries passwords for your account",
      body: "If it was not you, you need do nothing: they have to wait longer each time. A password of your own for this service alone, and a second factor, keep them out.",
      path: "/app/settings/account?section=security",
      onceKey: `wrong passwords ${startOfDay(now())}`,
    });
  }

  return {
    /** Counts a try, or refuses it with 429. */
    take(account: Account | undefined, { name, sender, isKnown }: Guesser): void {
      // There is nothing to guess where there is no account.
      if (!account) {
        limits.take(`login ${name}`, TRIES_A_ROUND);
        return;
      }
      const rounds = running.get(name) ?? { tries: 0, ended: 0, until: 0 };
      if (rounds.until > steadyNow()) throw limits.refuseUntil(rounds.until);
      if (!isKnown) limits.take(`logins ${account.id}`, TRIES_AN_HOUR, 60);
      if (!running.has(name)) dropOld();
      running.set(name, rounds);
      rounds.tries++;
      rounds.until = steadyNow();
      if (rounds.tries < TRIES_A_ROUND) return;
      const pause = PAUSES_MS[Math.min(rounds.ended, PAUSES_MS.length - 1)] ?? 0;
      Object.assign(rounds, { tries: 0, ended: rounds.ended + 1, until: steadyNow() + pause });
      // On a full disk the right password lets in all the same.
      noteUse(() => report(account, sender));
    },
    /** After the right password. */
    forget: ({ name }: Guesser): void => void running.delete(name),
  };
}
