/** Limits the mails that anybody can have sent to an address by typing it in: for a new password, or for access. */
import type { Context } from "hono";
import type { ServiceContext } from "../../context.ts";
import { strangerOf } from "../../sender.ts";
import { createRateLimits } from "../rateLimits.ts";

/** To all addresses. Each one that is typed in is remembered for a day. */
const ASKED_AN_HOUR = 1_000;
/** What one stranger causes to one address. Its owner needs a mail or two, and asks from elsewhere. */
const MAILS_A_DAY = 10;
const DAY_MINUTES = 24 * 60;

export function createAskedMails({ use }: ServiceContext) {
  const limits = use(createRateLimits);

  /** Refuses what is too much. What one stranger asks for keeps no mail from the address's owner. */
  return function countAskedMail(c: Context, email: string): void {
    limits.take(`mails by ${strangerOf(c)}`, ASKED_AN_HOUR, 60);
    limits.take(`mail to ${email} by ${strangerOf(c)}`, MAILS_A_DAY, DAY_MINUTES);
    limits.take(`mail to ${email}`, 5, 15);
  };
}
