/** Projects: standing instructions and preferences for everything asked while one is active. */
import { randomUUID } from "node:crypto";
import type { Database } from "../../database.ts";
import { refuse } from "../family.ts";

/**
 * Keeps projects in a database table, the editable fields as one JSON text and the id, active flag
 * and time in columns of their own. Rows become projects through projectOf. Changing, activating
 * or removing a project first goes through get, which refuses an unknown id.
 */
export interface ProjectFields {
  readonly title: string;
  readonly systemPrompt: string;
  readonly memoryScopeIds: readonly string[];
  readonly preferredVendors: readonly string[];
}

export interface Project extends ProjectFields {
  readonly id: string;
  readonly active: boolean;
  readonly updatedAt: string;
}

interface Row {
  id: string;
  fields: string;
  active: number;
  updated_at: string;
}

const projectOf = (row: Row): Project => ({
  id: row.id,
  ...(JSON.parse(row.fields) as ProjectFields),
  active: row.active === 1,
  updatedAt: row.updated_at,
});

export type Projects = ReturnType<typeof createProjects>;

export function createProjects({ db, now }: { db: Database; now: () => number }) {
  db.exec(`CREATE TABLE IF NOT EXISTS projects (
    id TEXT PRIMARY KEY, fields TEXT NOT NULL, active INTEGER NOT NULL DEFAULT 0, updated_at TEXT NOT NULL
  ) STRICT`);
  // ISO times in UTC sort as text in order of time. Saving a project moves it to the top;
  // activating it does not.
  const all = db.prepare<[], Row>("SELECT * FROM projects ORDER BY updated_at DESC, id");
  const one = db.prepare<[string], Row>("SELECT * FROM projects WHERE id = ?");
  const current = db.prepare<[], Row>("SELECT * FROM projects WHERE active = 1");
  // Leaves the active column alone: a new project starts inactive, and editing the active one
  // keeps it active.
  const store = db.prepare(
    `INSERT INTO projects (id, fields, updated_at) VALUES (?, ?, ?)
     ON CONFLICT (id) DO UPDATE SET fields = excluded.fields, updated_at = excluded.updated_at`,
  );
  // Rewrites the flag of every row in one statement, 1 where the id matches and 0 elsewhere, so no
  // second project can stay active.
  const activate = db.prepare("UPDATE projects SET active = (id = ?)");

  function get(id: string): Project {
    const row = one.get(id);
    if (!row) throw refuse("PROJECT_UNKNOWN", "That project no longer exists.");
    return projectOf(row);
  }
  const save = (id: string, fields: ProjectFields) =>
    void store.run(id, JSON.stringify(fields), new Date(now()).toISOString());

  return {
    get,
    list: (): Project[] => all.all().map(projectOf),
    active(): Project | undefined {
      const row = current.get();
      return row && projectOf(row);
    },
    create(fields: ProjectFields): string {
      const id = randomUUID();
      save(id, fields);
      return id;
    },
    update(id: string, changes: Partial<ProjectFields>): void {
      // Picks out the four stored fields, so that id, active and updatedAt do not slip into the
      // JSON, where an id would override the column's in projectOf.
      const { title, systemPrompt, memoryScopeIds, preferredVendors } = get(id);
      save(id, { title, systemPrompt, memoryScopeIds, preferredVendors, ...changes });
    },
    // The lookup must come first: run with an unknown id, the statement would switch off whichever
    // project is active.
    activate: (id: string) => void activate.run(get(id).id),
    deactivate: () => void activate.run(""),
    remove: (id: string) => void db.prepare("DELETE FROM projects WHERE id = ?").run(get(id).id),
  };
}
