/** People who leave a team or a space, or are removed from it. */
import type { ServiceContext } from "../../context.ts";
import { type Account, createAccounts } from "../../services/accounts.ts";
import { createAccountPeople } from "../../services/people.ts";
import { createProjects } from "../../services/projects.ts";

export function createLeaving({ use }: ServiceContext) {
  const [accounts, projects] = [use(createAccounts), use(createProjects)];
  const { members, invitations, removeMember } = use(createAccountPeople);

  /** Checks the actor's right. False where there is no such member. */
  return async function leave(
    actor: Account,
    spaceId: string,
    memberId: string,
    keepsBoards: boolean,
  ): Promise<boolean> {
    const [only, another] = members.of(spaceId);
    // With its last member a space goes, and everything in it. Projects hold hundreds of megabytes, so they go first and in
    // pieces: nobody else waits for that.
    if (only?.id === actor.id && memberId === actor.id && !another) {
      // Whoever accepted one meanwhile would find a team without its work.
      for (const { id } of invitations.pendingIn(spaceId)) invitations.revoke(spaceId, id);
      for (const project of projects.listOfTeam(spaceId)) await projects.remove(project);
    }
    return removeMember(actor.id, spaceId, memberId, {
      mayRemoveOwner: accounts.isOperator(actor),
      keepsBoards,
    });
  };
}
