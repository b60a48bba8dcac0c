/** Asks the owner of an address to confirm it. */
import type { ServiceContext } from "../../context.ts";
import type { Account } from "../accounts.ts";
import { createMailbox } from "../mailbox.ts";
import { createOneTimeTokens } from "./tokens.ts";

/**
 * Issues a token tied to the account's id and mails it inside a link, either at once or only while
 * the address is unconfirmed and no earlier token is still valid.
 */
export function createVerification({ use }: ServiceContext) {
  const [mailbox, tokens] = [use(createMailbox), use(createOneTimeTokens)];

  function send({ id: accountId, email }: Account): void {
    // 1 440 minutes are the day that the mail's text promises, so change both together.
    const token = tokens.issue("verify-email", { accountId }, { minutes: 1_440, accountId });
    mailbox.send({
      to: email,
      subject: "Confirm your email address",
      text: "Open this link to confirm that the address is yours. It works for a day.",
      path: `/verify-email?token=${token}`,
    });
  }

  return {
    send,
    sendIfNoneValid(account: Account): void {
      if (account.email_verified_at === null && !tokens.hasValid("verify-email", account.id)) send(account);
    },
  };
}
