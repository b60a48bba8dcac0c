/** Asks the owner of an address to confirm it. */
import type { Account } from "./accounts.ts";
import type { Services } from "./services.ts";

/**
 * Issues a token tied to the account's id and mails it inside a link. Its 1 440 minutes are the
 * day that the text promises, so change both together.
 */
export function sendVerification(
  { mailbox, tokens }: Pick<Services, "mailbox" | "tokens">,
  { id: accountId, email }: Account,
): void {
  const token = tokens.issue("verify-email", { accountId }, { minutes: 1_440, accountId });
  mailbox.send({
    to: email,
    subject: "Confirm your email address",
    text: "Open this link to confirm that the address is yours. It works for a day.",
    path: `/verify-email?token=${token}`,
  });
}
