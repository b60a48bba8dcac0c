/** Whose memory an account may read and change: its own, that of its projects, and that of its teams. */
import type { MemoryScopeType } from "#common/memory.ts";
import { RIGHT_OF_ROLE } from "#node/people/members.ts";
import type { ServiceContext } from "../../context.ts";
import { forbidden, notFound, refuse } from "../../errors.ts";
import { createAccountPeople } from "../people.ts";
import { createProjects } from "../projects.ts";

export interface Scope {
  readonly type: MemoryScopeType;
  /** The account's id, the project's memory scope, or the team's id. */
  readonly id: string;
  readonly projectId: string | null;
  readonly writable: boolean;
}

/** For a page that was opened before: its user does not know who reads what they write there. */
export const givenToTeam = () =>
  refuse(409, "moved", "This memory has been given to a team meanwhile. Reload the page first.");

export function createMemoryScopes({ db, use }: ServiceContext) {
  const [projects, { members }] = [use(createProjects), use(createAccountPeople)];
  const selectOfTeam = db.prepare("SELECT 1 FROM projects WHERE id = ? AND team_id NOT NULL");

  function listReadable(accountId: string): Scope[] {
    const spaces = members.spacesOf(accountId);
    const mayWriteIn = (teamId: string) =>
      spaces.some(({ id, role }) => id === teamId && RIGHT_OF_ROLE[role] !== "read");
    return [
      { type: "individual", id: accountId, projectId: null, writable: true },
      ...projects.list(accountId).map(
        ({ id, memory_scope_id, team_id }): Scope => ({
          type: "project",
          id: memory_scope_id,
          projectId: id,
          writable: !team_id || mayWriteIn(team_id),
        }),
      ),
      ...spaces
        .filter(({ teamType }) => teamType)
        .map(({ id }): Scope => ({ type: "team", id, projectId: null, writable: mayWriteIn(id) })),
    ];
  }

  /** A project's own id names its memory scope too. */
  const isNamed = (scope: Scope, id: string) => [scope.id, scope.projectId].includes(id.toLowerCase());

  return {
    listReadable,
    isNamed,

    /** Whether others write there, and read. */
    isShared: ({ type, projectId }: Pick<Scope, "type" | "projectId">): boolean =>
      type === "team" || selectOfTeam.get(projectId) !== undefined,

    /** Of a single scope, without a look at all others. */
    isReadable: (accountId: string, { type, id, projectId }: Pick<Scope, "type" | "id" | "projectId">) =>
      (type === "individual" && id === accountId) ||
      (type === "team" && members.find(accountId, id) !== undefined) ||
      (projectId !== null && projects.find(accountId, projectId) !== undefined),

    /** Checks the right: a stranger gets 404, a member who may only read 403. */
    admit(accountId: string, type: string, id: string, right: "read" | "write"): Scope {
      const scope = listReadable(accountId).find((one) => one.type === type && isNamed(one, id));
      if (!scope) throw notFound("That scope does not exist, or you have no part in it.");
      if (right === "write" && !scope.writable)
        throw forbidden("You can read this memory, but not change it.");
      return scope;
    },

    /** What a turn may draw on: no project but its own, and those that this project has chosen to read. */
    listForTurn(accountId: string, projectId: string | null): Scope[] {
      const project = projectId ? projects.find(accountId, projectId) : undefined;
      const wanted = project ? [project.id, ...project.memory_scope_ids] : [];
      return listReadable(accountId).filter(
        (scope) => scope.type !== "project" || wanted.some((id) => isNamed(scope, id)),
      );
    },
  };
}
