/** Teams, spaces, rooms and whiteboards of accounts. An invitation travels by mail, as a link that works once. */
import { createPeople } from "#node/people/index.ts";
import { INVITATION_DAYS, type SendInvitation } from "#node/people/invitations.ts";
import type { CompactApart } from "#node/people/whiteboards.ts";
import type { ServiceContext } from "../context.ts";
import { createAccountExport } from "./accountExport.ts";
import { createAccountRemoval } from "./accountRemoval.ts";
import { createAccounts } from "./accounts.ts";
import { createOneTimeTokens } from "./auth/tokens.ts";
import { createDirectory } from "./directory.ts";
import { createHeavyWork } from "./heavyWork/heavyWork.ts";
import { createInvitationMail } from "./invitationMail.ts";

export function createAccountPeople({ db, now, use }: ServiceContext) {
  const [accounts, tokens] = [use(createAccounts), use(createOneTimeTokens)];
  const heavyWork = use(createHeavyWork);
  const [deliver, { nameAuthors }] = [use(createInvitationMail), use(createDirectory)];

  const sendInvitation: SendInvitation = ({ id, inviterId, email }, space) => {
    const token = tokens.issue(
      "space-invite",
      { id },
      { minutes: INVITATION_DAYS * 1_440, accountId: inviterId },
    );
    deliver(
      inviterId,
      {
        to: email,
        // The inviter's own words come after their address: a name is its bearer's choice, and could be the operator's.
        subject: `${accounts.get(inviterId).email} invites you to ${space.name} on Corvane`,
        text: "It is a shared space.",
        path: `/invite/${token}`,
      },
      { kind: "space", id: space.id },
    );
  };

  /** Whiteboards have an allowance of their own, whatever else took long. */
  const compactApart: CompactApart = (accountId, updates) =>
    heavyWork.run(`${accountId} whiteboards`, "compactBoard", updates).catch(() => undefined);

  const people = createPeople({ db, now, sendInvitation, nameAuthors, compactApart });
  use(createAccountExport).add(people.exportOf);
  use(createAccountRemoval).onRemoval(people.members.endAllOf);
  return people;
}
