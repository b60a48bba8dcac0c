/** The short lists of a project that its members share: views, milestones, forms, workflows and connections. */
import { migrate } from "#node/database.ts";
import type { Right } from "#node/people/members.ts";
import type { ServiceContext } from "../../context.ts";
import { notFound, refuse } from "../../errors.ts";
import { createProjects } from "../../services/projects.ts";
import { createListLimit } from "../../services/wholeLists.ts";

/**
 * Opened by `openList` for one kind of record. Its methods go by id alone, across projects, except
 * `list` and `put`.
 */
export interface ProjectList<T extends { readonly id: string }> {
  /** In the order in which they were made. */
  list(projectId: string): T[];
  /** Checks no right. */
  find(id: string): { projectId: string; record: T } | undefined;
  /** Checks the right in the record's project. */
  admit(accountId: string, id: string, right: Right): { projectId: string; record: T };
  /** Adds or replaces. A list that is full refuses a new record with 409. */
  put(projectId: string, record: T): T;
  remove(id: string): void;
}

export function createProjectRecords({ db, use }: ServiceContext) {
  const projects = use(createProjects);
  migrate(db, "work-records", [
    `CREATE TABLE work_records (
      key INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, project_id TEXT NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
      kind TEXT NOT NULL, data TEXT NOT NULL
    ) STRICT;
    CREATE INDEX work_records_by_project ON work_records (project_id, kind)`,
  ]);
  // An update keeps the row's `key`, so a record that is replaced keeps its place in the list.
  const selectAll = db
    .prepare<[string, string], string>(
      "SELECT data FROM work_records WHERE project_id = ? AND kind = ? ORDER BY key",
    )
    .pluck();
  // The kind is part of the search: the id of a milestone finds nothing in the list of views.
  const selectOne = db.prepare<[string, string], { project_id: string; data: string }>(
    "SELECT project_id, data FROM work_records WHERE id = ? AND kind = ?",
  );
  // Ids are unique over all projects and kinds. On a conflict only `data` changes; the project and
  // kind stay those of the first insert.
  const upsert = db.prepare(
    "INSERT INTO work_records (id, project_id, kind, data) VALUES (?, ?, ?, ?) ON CONFLICT (id) DO UPDATE SET data = excluded.data",
  );
  const remove = db.prepare("DELETE FROM work_records WHERE id = ? AND kind = ?");
  const requireRoom = createListLimit<[projectId: string, kind: string]>(db, {
    table: "work_records",
    content: "data",
    which: "project_id = ? AND kind = ?",
    megabytes: 4,
  });

  /** `kind` is a plural, as in "A project can have 50 views." */
  return function openList<T extends { readonly id: string }>(kind: string, max: number): ProjectList<T> {
    function find(id: string) {
      const row = selectOne.get(id, kind);
      return row && { projectId: row.project_id, record: JSON.parse(row.data) as T };
    }
    return {
      find,
      list: (projectId) => selectAll.all(projectId, kind).map((data) => JSON.parse(data) as T),
      admit(accountId, id, right) {
        // The record comes first, because only it tells in which project the right has to be
        // checked.
        const found = find(id);
        if (!found) throw notFound();
        projects.admit(accountId, found.projectId, right);
        return found;
      },
      put(projectId, record) {
        // With a `max` of 50, the fiftieth record is still taken and the next one refused.
        // Replacing adds no row, so it works in a full list, too.
        if (!find(record.id) && selectAll.all(projectId, kind).length >= max)
          throw refuse(409, "limit_reached", `A project can have ${max} ${kind}.`);
        const data = JSON.stringify(record);
        // Counted in bytes, not characters: "é" takes two in UTF-8. This has to come before the
        // write, so that a refusal leaves the stored record as it was.
        requireRoom(record.id, Buffer.byteLength(data), projectId, kind);
        upsert.run(record.id, projectId, kind, data);
        return record;
      },
      // Like `find`, it checks no right. An id that is not there changes nothing.
      remove: (id) => void remove.run(id, kind),
    };
  };
}
