/** Asks the owner of an address to confirm it. */
import type { ServiceContext } from "../../context.ts";
import { isPublicOrigin } from "../../deployment.ts";
import { refuse } from "../../errors.ts";
import { type Account, createAccounts } from "../accounts.ts";
import { createMailbox } from "../mailbox.ts";
import { createOneTimeTokens } from "./tokens.ts";

export function createVerification({ config, use }: ServiceContext) {
  const [accounts, mailbox, tokens] = [use(createAccounts), use(createMailbox), use(createOneTimeTokens)];

  function send({ id: accountId, email }: Account): void {
    const token = tokens.issue("verify-email", { accountId }, { minutes: 1_440, accountId });
    mailbox.send({
      to: email,
      subject: "Confirm your email address",
      text: "Open this link where you are signed in, to confirm that the address is yours. It works for a day.",
      path: `/verify-email?token=${token}`,
    });
  }

  return {
    send,
    /**
     * Needs the link and the account's session together. The link alone would let the address's owner confirm an
     * account that a stranger has registered under it, and whose password that stranger knows.
     */
    confirm(accountId: string, signedIn: Account | undefined): void {
      if (signedIn?.id !== accountId && accounts.get(accountId).email_verified_at === null)
        throw refuse(
          403,
          "sign_in_required",
          "Sign in to this account to confirm its address. If you did not create it, choose “Forgot password?” there.",
        );
      accounts.setVerified(accountId);
    },
    /**
     * After the account has followed an invitation to its own address. Where strangers reach the service, that came by
     * mail, and says as much as the link that asks for it.
     */
    confirmByInvitation(accountId: string): void {
      if (isPublicOrigin(config.webOrigin)) accounts.setVerified(accountId);
    },
    sendIfNoneValid(account: Account): void {
      if (account.email_verified_at === null && !tokens.hasValid("verify-email", account.id)) send(account);
    },
  };
}
