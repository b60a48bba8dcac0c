/**
 * Tells people what others do with their tasks. Whoever gives somebody a task types an address, a handle or a name: they
 * are known by whichever only one of the team has.
 */
import type { Project } from "#common/api/projects.ts";
import type { Member } from "#node/people/members.ts";
import type { ServiceContext } from "../../../context.ts";
import { createAccounts } from "../../../services/accounts.ts";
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
  const [notifications, accounts] = [use(createNotifications), use(createAccounts)];

  /** Who sees a project's tasks: its team, or else its owner alone. */
  function listReaders(
    accountId: string,
    { team_id }: Project,
  ): readonly Pick<Member, "id" | "email" | "displayName">[] {
    if (team_id) return members.of(team_id);
    const { id, email, name } = accounts.get(accountId);
    return [{ id, email, displayName: name ?? "" }];
  }

  function findPerson(accountId: string, project: Project, { assignment }: Item): string | undefined {
    const wanted = assignment.kind === "human" && assignment.ref?.toLowerCase();
    if (!wanted) return undefined;
    const readers = listReaders(accountId, project);
    // Anybody can take somebody's address for a name.
    const byAddress = readers.find(({ email }) => email.toLowerCase() === wanted);
    if (byAddress) return byAddress.id;
    const named = readers.filter(({ id, displayName }) => {
      const { handle } = directory.require(id);
      return [handle, `@${handle}`, displayName].some((name) => name.toLowerCase() === wanted);
    });
    return named.length === 1 ? named[0]?.id : undefined;
  }

  return {
    /** Whether the task is given to a person by a name that none of its readers has for certain. */
    isUnknown(accountId: string, project: Project, item: Item): boolean {
      const { kind, ref } = item.assignment;
      return kind === "human" && Boolean(ref) && findPerson(accountId, project, item) === undefined;
    },

    tell(actorId: string, project: Project, item: Item, news: keyof typeof NEWS): void {
      const personId = findPerson(actorId, project, item);
      if (!personId || personId === actorId) return;
      const about = `“${plainWords(item.title)}”`;
      notifications.notify(personId, {
        kind: "own_task",
        senderId: actorId,
        title: NEWS[news].title,
        body: `@${directory.require(actorId).handle} ${NEWS[news].deed} ${about}.`,
        about,
        path: `/app/projects/${item.project_id}/work/${item.id}`,
        scope: { kind: "project", id: item.project_id },
      });
    },
  };
}
