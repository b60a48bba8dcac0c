/** Projects: an account's own or a team's. Each has a memory scope, and each account may have one active. */
import { randomUUID } from "node:crypto";
import type { Project, ProjectFields } from "#common/api/projects.ts";
import { isoDate } from "#node/commands.ts";
import { describeColumns, migrate } from "#node/database.ts";
import { RIGHT_OF_ROLE, type Right } from "#node/people/members.ts";
import type { ServiceContext } from "../context.ts";
import { notFound } from "../errors.ts";
import { createAccountExport } from "./accountExport.ts";
import { createDeepDeletion } from "./gradualDeletion.ts";
import { createAccountPeople } from "./people.ts";
import { createRecords } from "./records.ts";
import { createListLimit } from "./wholeLists.ts";

type Row = Omit<Project, "memory_scope_ids" | "preferred_vendors"> & {
  account_id: string | null;
  memory_scope_ids: string;
  preferred_vendors: string;
};

const COLUMNS = describeColumns<Row>({
  id: false,
  account_id: false,
  team_id: false,
  title: true,
  memory_scope_id: false,
  system_prompt: true,
  memory_scope_ids: true,
  preferred_vendors: true,
  created_at: false,
  updated_at: true,
});

const STEPS = [
  `CREATE TABLE projects (
    key INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, account_id TEXT REFERENCES accounts ON DELETE CASCADE,
    team_id TEXT REFERENCES spaces ON DELETE CASCADE, title TEXT NOT NULL, memory_scope_id TEXT NOT NULL,
    system_prompt TEXT NOT NULL, memory_scope_ids TEXT NOT NULL, preferred_vendors TEXT NOT NULL,
    created_at TEXT NOT NULL, updated_at TEXT NOT NULL, CHECK ((account_id IS NULL) != (team_id IS NULL))
  ) STRICT;
  CREATE INDEX projects_by_account ON projects (account_id);
  CREATE INDEX projects_by_team ON projects (team_id);
  INSERT INTO projects (id, account_id, title, memory_scope_id, system_prompt, memory_scope_ids, preferred_vendors,
    created_at, updated_at)
  SELECT id, account_id, data ->> 'title', data ->> 'memory_scope_id', data ->> 'system_prompt',
    data -> 'memory_scope_ids', data -> 'preferred_vendors', data ->> 'created_at', data ->> 'updated_at'
  FROM records WHERE kind = 'project' ORDER BY key;
  DELETE FROM records WHERE kind = 'project'`,
];

const fromRow = ({ account_id: _, ...row }: Row): Project => ({
  ...row,
  memory_scope_ids: JSON.parse(row.memory_scope_ids),
  preferred_vendors: JSON.parse(row.preferred_vendors),
});

const toRow = (project: Project) => ({
  ...project,
  memory_scope_ids: JSON.stringify(project.memory_scope_ids),
  preferred_vendors: JSON.stringify(project.preferred_vendors),
});

export function createProjects({ db, now, use }: ServiceContext) {
  const [records, { members }] = [use(createRecords), use(createAccountPeople)];
  migrate(db, "projects", STEPS);
  const selectOne = db.prepare<[string], Row>(`SELECT ${COLUMNS.names} FROM projects WHERE id = ?`);
  const selectOfTeam = db.prepare<[string], Row>(
    `SELECT ${COLUMNS.names} FROM projects WHERE team_id = ? ORDER BY key`,
  );
  const selectReadable = db.prepare<{ accountId: string }, Row>(
    `SELECT ${COLUMNS.names} FROM projects WHERE account_id = $accountId
       OR team_id IN (SELECT space_id FROM space_members WHERE account_id = $accountId) ORDER BY key`,
  );
  const insert = db.prepare(`INSERT INTO projects (${COLUMNS.names}) VALUES (${COLUMNS.values})`);
  const update = db.prepare(`UPDATE projects SET ${COLUMNS.changes} WHERE id = $id`);
  const openDeletion = use(createDeepDeletion);
  const requireRoom = createListLimit<[ownerId: string, ownerId: string]>(db, {
    table: "projects",
    content: "system_prompt || memory_scope_ids",
    which: "(account_id = ? OR team_id = ?)",
    megabytes: 4,
  });

  /** As it is to be stored. Every page loads the list of all projects. */
  function fitRow(project: Project, ownerId: string) {
    const row = toRow(project);
    requireRoom(row.id, Buffer.byteLength(row.system_prompt + row.memory_scope_ids), ownerId, ownerId);
    return row;
  }

  /** The project, if the account may read it. */
  function find(accountId: string, projectId: string): Project | undefined {
    const row = selectOne.get(projectId);
    const isReadable = row?.team_id ? members.find(accountId, row.team_id) : row?.account_id === accountId;
    return row && isReadable ? fromRow(row) : undefined;
  }

  const farewells: ((projectId: string) => unknown)[] = [];

  const list = (accountId: string): Project[] => selectReadable.all({ accountId }).map(fromRow);
  use(createAccountExport).add((accountId) => ({ projects: list(accountId) }));

  return {
    find,
    /** The account's own and those of its teams, in the order in which they were made. */
    list,
    listOfTeam: (teamId: string): Project[] => selectOfTeam.all(teamId).map(fromRow),

    /** Checks the right: a stranger gets 404, a member of the project's team without the right 403. */
    admit(accountId: string, projectId: string, right: Right): Project {
      const project = find(accountId, projectId);
      if (!project) throw notFound("That project no longer exists.");
      if (project.team_id) members.admit(accountId, project.team_id, right, "project");
      return project;
    },

    /** What the account may do with a project that it reads, and with whom it shares it. */
    describeRights(accountId: string, { team_id }: Project) {
      const team = team_id ? members.find(accountId, team_id) : undefined;
      const right = team ? RIGHT_OF_ROLE[team.role] : "manage";
      return { team_name: team?.name, may_write: right !== "read", may_delete: right === "manage" };
    },

    /** For a team's project the caller has checked the right in the team. */
    add(
      owner: { accountId: string } | { teamId: string },
      fields: ProjectFields & { title: string },
    ): Project {
      const project: Project = {
        id: randomUUID(),
        team_id: "teamId" in owner ? owner.teamId : null,
        memory_scope_id: randomUUID(),
        system_prompt: "",
        memory_scope_ids: [],
        preferred_vendors: [],
        ...fields,
        created_at: isoDate(now()),
        updated_at: isoDate(now()),
      };
      const [accountId, teamId] = "accountId" in owner ? [owner.accountId, ""] : [null, owner.teamId];
      insert.run({ ...fitRow(project, accountId ?? teamId), account_id: accountId });
      return project;
    },

    /** Fields that the change does not name stay. */
    update(project: Project, change: ProjectFields): void {
      const ownerId = selectOne.get(project.id)?.account_id ?? project.team_id ?? "";
      update.run(fitRow({ ...project, ...change, updated_at: isoDate(now()) }, ownerId));
    },
    /** For what somebody has under way in a project. Called while it is still there. */
    onRemoval: (listener: (typeof farewells)[number]): void => void farewells.push(listener),
    /** With all that is in it, which can be hundreds of megabytes. */
    async remove({ id }: Project): Promise<void> {
      await Promise.all(farewells.map((listener) => listener(id)));
      await openDeletion().deleteRows("projects", "id = $id", { id });
    },

    findActive(accountId: string): Project | undefined {
      const active = records.find<{ id: string }>(accountId, "active-project");
      return active && find(accountId, active.id);
    },
    activate: (accountId: string, { id }: Project): void => records.put(accountId, "active-project", { id }),
    deactivate: (accountId: string): void => void records.remove(accountId, "active-project"),
  };
}
