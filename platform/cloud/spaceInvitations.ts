/** An invitation into a space travels by mail, as a link that works once. */
import { INVITATION_DAYS, type SendInvitation } from "../people/invitations.ts";
import type { Services } from "./services.ts";

export const mailInvitation =
  ({
    accounts,
    tokens,
    limits,
    mailbox,
  }: Pick<Services, "accounts" | "tokens" | "limits" | "mailbox">): SendInvitation =>
  ({ id, inviterId, email }, space) => {
    limits.take(`space invites ${inviterId}`, 30, 60);
    const inviter = accounts.get(inviterId);
    const token = tokens.issue(
      "space-invite",
      { id },
      { minutes: INVITATION_DAYS * 1_440, accountId: inviterId },
    );
    // Names are other people's text, and mails stand in the log line by line.
    const inOneLine = (text: string) => text.replace(/\p{Cc}+/gu, " ");
    mailbox.send({
      to: email,
      subject: inOneLine(`Join ${space.name} on Corvane`),
      text: inOneLine(`${inviter.name ?? inviter.email} invites you to a shared space.`),
      path: `/invite/${token}`,
    });
  };
