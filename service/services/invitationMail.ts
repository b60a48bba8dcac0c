/**
 * Delivers an invitation: by mail, or as the notification settings say of a receiver who has an account. Where strangers
 * reach the service, one of them may have registered the address, so it must be confirmed for that.
 */
import type { ServiceContext } from "../context.ts";
import { isPublicOrigin } from "../deployment.ts";
import { refuse } from "../errors.ts";
import { createAccounts } from "./accounts.ts";
import { createMailbox, type Mail } from "./mailbox.ts";
import type { NoticeScope } from "./notifications/notificationRules.ts";
import { createNotifications } from "./notifications/notifications.ts";
import { createRateLimits } from "./rateLimits.ts";

/** To one person. A few whiteboards need one each. */
const TO_ONE_A_DAY = 10;
/** From all whom a member has let in: a few made-up people could else send as many each. */
const TO_ONE_BY_PARTY = 20;

export function createInvitationMail({ config, use }: ServiceContext) {
  const [accounts, limits] = [use(createAccounts), use(createRateLimits)];
  const [mailbox, notifications] = [use(createMailbox), use(createNotifications)];

  return function deliver(
    inviterId: string,
    mail: Mail & { readonly path: string },
    scope: NoticeScope,
  ): void {
    if (!mailbox.mayWriteTo(inviterId))
      throw refuse(
        403,
        "email_unverified",
        "Confirm your email address first, by the mail that we have sent you. Then you can invite others.",
      );
    const isTooOften = (sender: string, most: number) =>
      limits.count(`invitations to ${mail.to} by ${sender}`, most, 24 * 60) !== undefined;
    const [, ...hosts] = accounts.listInviters(inviterId);
    if (
      isTooOften(inviterId, TO_ONE_A_DAY) ||
      hosts.some((host) => isTooOften(`guests of ${host}`, TO_ONE_BY_PARTY))
    )
      throw refuse(
        429,
        "invited_often",
        `${mail.to} has been invited often enough today. Ask them to look for the earlier mails.`,
      );
    if (!accounts.isOperator(accounts.get(inviterId))) limits.take(`invitations ${inviterId}`, 30, 60);
    const receiver = accounts.find(mail.to);
    const isTheirs = receiver?.email_verified_at !== null || !isPublicOrigin(config.webOrigin);
    if (receiver && isTheirs)
      notifications.notify(receiver.id, {
        kind: "invitation",
        title: mail.subject,
        body: mail.text,
        path: mail.path,
        senderId: inviterId,
        scope,
      });
    else if (!mailbox.sendFor(inviterId, mail))
      throw refuse(429, "mails_used_up", "No more invitations can be mailed today. Try again tomorrow.");
  };
}
