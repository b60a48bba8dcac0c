/** Tells the operators which mails the mail server did not take, and when accounts have caused all the mails of a day. */
import { startOfDay } from "#common/periods.ts";
import type { ServiceContext } from "../../context.ts";
import { createAccounts } from "../accounts.ts";
import { createMailbox } from "../mailbox.ts";
import { createOutgoingMail } from "../outgoingMail.ts";
import { createNotifications } from "./notifications.ts";

export function reportMailFailures({ now, use }: ServiceContext): void {
  const [accounts, notifications] = [use(createAccounts), use(createNotifications)];
  use(createMailbox).onLimit(() => {
    for (const { id } of accounts.listOperators())
      notifications.notify(id, {
        kind: "mail_failure",
        title: "No more invitations are mailed today",
        body: "Accounts have caused as many mails to others as this service sends in a day. Look who invites so many.",
        onceKey: `mail limit ${startOfDay(now())}`,
        channels: ["in_app"],
      });
  });
  use(createOutgoingMail).onFailure(({ to, reason, isFinal }) => {
    for (const { id } of accounts.listOperators())
      notifications.notify(id, {
        kind: "mail_failure",
        title: isFinal ? `A mail to ${to} was given up` : "A mail could not be sent",
        body: isFinal
          ? `It was tried for a day. The mail server said: ${reason}`
          : `It is tried again for a day. The mail server said: ${reason}`,
        // While the server is away, every mail fails several times.
        ...(!isFinal && { onceKey: `mail failure ${startOfDay(now())}` }),
        channels: ["in_app"],
      });
  });
}
