/** People who leave a team or a space, or are removed from it. */
import type { ServiceContext } from "../../context.ts";
import { type Account, createAccounts } from "../../services/accounts.ts";
import { createDeepDeletion } from "../../services/gradualDeletion.ts";
import { createAccountPeople } from "../../services/people.ts";
import { createProjects } from "../../services/projects.ts";

/**
 * With its last member a space goes, and everything in it. Projects, rooms and whiteboards hold hundreds of megabytes, so
 * they go first and in pieces: nobody else waits for that.
 */
function createLastFarewell({ use }: ServiceContext) {
  const [projects, { members, invitations }] = [use(createProjects), use(createAccountPeople)];
  const openDeletion = use(createDeepDeletion);

  return async function clearForLast(actorId: string, spaceId: string, memberId: string): Promise<void> {
    const [only, another] = members.of(spaceId);
    if (only?.id !== actorId || memberId !== actorId || another) return;
    // Whoever accepted one meanwhile would find a team without its work.
    for (const { id } of invitations.pendingIn(spaceId)) invitations.revoke(spaceId, id);
    for (const project of projects.listOfTeam(spaceId)) await projects.remove(project);
    // The space itself goes with its member.
    await openDeletion().deleteBelow("spaces", "id = $spaceId", { spaceId });
  };
}

export function createLeaving({ use }: ServiceContext) {
  const [accounts, clearForLast] = [use(createAccounts), use(createLastFarewell)];
  const { removeMember } = use(createAccountPeople);

  /** Checks the actor's right. False where there is no such member. */
  return async function leave(
    actor: Account,
    spaceId: string,
    memberId: string,
    keepsBoards: boolean,
  ): Promise<boolean> {
    await clearForLast(actor.id, spaceId, memberId);
    return removeMember(actor.id, spaceId, memberId, {
      mayRemoveOwner: accounts.isOperator(actor),
      keepsBoards,
    });
  };
}
