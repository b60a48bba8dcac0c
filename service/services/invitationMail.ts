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
    limits.take(`invitations ${inviterId}`, 30, 60);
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
