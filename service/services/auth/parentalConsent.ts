/** A parent's consent to a child's account: the child gets a code, and whoever runs the service enters it. */
import type { ServiceContext } from "../../context.ts";
import { badRequest } from "../../errors.ts";
import { createInvitations } from "./invitations.ts";
import { createOneTimeTokens } from "./tokens.ts";

export function createParentalConsent({ use }: ServiceContext) {
  const [invitations, tokens] = [use(createInvitations), use(createOneTimeTokens)];
  return {
    issueCode: (email: string): string => tokens.issue("parental-consent", { email }, { minutes: 30 }),

    /** Answers whose account it was for. */
    accept(code: string): string {
      const asked = tokens.read<{ email: string }>("parental-consent", code);
      if (!asked || asked === "expired") throw badRequest("That code is not valid, or it has expired.");
      tokens.spend(code);
      invitations.giveParentalConsent(asked.email);
      return asked.email;
    },
  };
}
