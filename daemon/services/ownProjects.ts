/** The projects that were made without an account. */
import { randomUUID } from "node:crypto";
import type { Database } from "#node/database.ts";

export interface ProjectFields {
  readonly title: string;
  readonly systemPrompt: string;
  readonly memoryScopeIds: readonly string[];
  readonly preferredVendors: readonly string[];
}

export interface Project extends ProjectFields {
  readonly id: string;
  readonly active: boolean;
  /** It lies with the account's service. */
  readonly synced?: true;
  readonly teamName?: string | undefined;
  readonly updatedAt: string;
}

/**
 * `fields` holds the JSON text of a ProjectFields. `active` is 0 or 1, as SQLite has no boolean
 * type.
 */
interface Row {
  id: string;
  fields: string;
  active: number;
  updated_at: string;
}

/**
 * `active` and `updatedAt` stand after the spread, so the columns win over keys of those names in
 * the JSON.
 */
const projectOf = (row: Row): Project => ({
  id: row.id,
  ...(JSON.parse(row.fields) as ProjectFields),
  active: row.active === 1,
  updatedAt: row.updated_at,
});

export function createOwnProjects({ db, now }: { db: Database; now: () => number }) {
  db.exec(`CREATE TABLE IF NOT EXISTS projects (
    id TEXT PRIMARY KEY, fields TEXT NOT NULL, active INTEGER NOT NULL DEFAULT 0, updated_at TEXT NOT NULL
  ) STRICT`);
  // ISO times in UTC sort as text in order of time, so the newest come first; `id` settles ties.
  const all = db.prepare<[], Row>("SELECT * FROM projects ORDER BY updated_at DESC, id");
  const one = db.prepare<[string], Row>("SELECT * FROM projects WHERE id = ?");
  // Does not name `active`: a new row starts at the column's default of 0, and an existing one
  // keeps its flag.
  const store = db.prepare(
    `INSERT INTO projects (id, fields, updated_at) VALUES (?, ?, ?)
     ON CONFLICT (id) DO UPDATE SET fields = excluded.fields, updated_at = excluded.updated_at`,
  );
  // One statement sets the flag on the row with this id and clears it on the others, so two are
  // never active together.
  const activate = db.prepare("UPDATE projects SET active = (id = ?)");

  const save = (id: string, fields: ProjectFields) =>
    void store.run(id, JSON.stringify(fields), new Date(now()).toISOString());

  return {
    list: (): Project[] => all.all().map(projectOf),
    create(fields: ProjectFields): string {
      const id = randomUUID();
      save(id, fields);
      return id;
    },
    // Lays the changes over the stored fields and saves the whole, which also renews `updated_at`.
    // An id that is not stored is passed over, so a removed project does not come back.
    update(id: string, changes: Partial<ProjectFields>): void {
      const row = one.get(id);
      if (row) save(id, { ...JSON.parse(row.fields), ...changes });
    },
    activate: (id: string) => void activate.run(id),
    deactivate: () => void activate.run(""),
    remove: (id: string) => void db.prepare("DELETE FROM projects WHERE id = ?").run(id),
  };
}
