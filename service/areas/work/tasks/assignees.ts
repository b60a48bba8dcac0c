/**
 * Tells people what others do with their tasks. Whoever gives somebody a task types an address, a handle or a name: they
 * are known by whichever only one of the team has.
 */
import type { Project } from "#common/api/projects.ts";
import type { ServiceContext } from "../../../context.ts";
import { createDirectory } from "../../../services/directory.ts";
import { createNotifications } from "../../../services/notifications/notifications.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { plainWords } from "../../../services/plainWords.ts";
import type { Item } from "./items.ts";

const NEWS = {
  assigned: { title: "A task is yours now", deed: "has given you" },
  commented: { title: "A comment on your task", deed: "has written about" },
};

export function createAssignees({ use }: ServiceContext) {
  const [{ members }, directory] = [use(createAccountPeople), use(createDirectory)];
  const notifications = use(createNotifications);

  function findMember(teamId: string, person: string): string | undefined {
    const wanted = person.toLowerCase();
    const team = members.of(teamId);
    // Anybody can take somebody's address for a name.
    const byAddress = team.find(({ email }) => email.toLowerCase() === wanted);
    if (byAddress) return byAddress.id;
    const named = team.filter(({ id, displayName }) => {
      const { handle } = directory.require(id);
      return [handle, `@${handle}`, displayName].some((name) => name.toLowerCase() === wanted);
    });
    return named.length === 1 ? named[0]?.id : undefined;
  }

  return function tellAssignee(
    actorId: string,
    { team_id }: Project,
    item: Item,
    news: keyof typeof NEWS,
  ): void {
    const { kind, ref } = item.assignment;
    const personId = team_id && kind === "human" && ref && findMember(team_id, ref);
    if (!personId || personId === actorId) return;
    notifications.notify(personId, {
      kind: "own_task",
      senderId: actorId,
      title: NEWS[news].title,
      body: `@${directory.require(actorId).handle} ${NEWS[news].deed} “${plainWords(item.title)}”.`,
      path: `/app/projects/${item.project_id}/work/${item.id}`,
      scope: { kind: "project", id: item.project_id },
    });
  };
}
