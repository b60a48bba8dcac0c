/** A project's tasks and what they wait for. Every change needs the task's present revision and gives it a new one. */
import { randomUUID } from "node:crypto";
import type { Assignment, WorkItem } from "#common/api/work/tasks.ts";
import { isoDate } from "#node/commands.ts";
import { describeColumns, migrate } from "#node/database.ts";
import type { Right } from "#node/people/members.ts";
import { takeWithinLength } from "#node/takeWithinLength.ts";
import { mapYielding } from "#node/yielder.ts";
import type { ServiceContext } from "../../../context.ts";
import { badRequest, notFound, refuse } from "../../../errors.ts";
import { createAccountRemoval } from "../../../services/accountRemoval.ts";
import { createAccounts } from "../../../services/accounts.ts";
import { createDirectory } from "../../../services/directory.ts";
import { createEvents } from "../../../services/events.ts";
import { createDeepDeletion } from "../../../services/gradualDeletion.ts";
import { createProjects } from "../../../services/projects.ts";

export interface Item extends WorkItem {
  readonly assignment: Assignment;
  readonly revision: number;
  /** An approval step of a workflow, which no agent may do. */
  readonly needs_person: boolean;
}

export type NewItem = Pick<Item, "title"> &
  Partial<
    Pick<
      Item,
      "description" | "acceptance_criteria" | "priority" | "labels" | "due_at" | "assignment" | "needs_person"
    >
  > & {
    /** Names the tracker's issue that it was imported from. */
    readonly source?: string;
  };

/** `after` holds the positions of the earlier tasks in its list that it waits for. */
type ChainedItem = NewItem & { readonly after: readonly number[] };

type Row = Omit<Item, "assignment" | "labels" | "needs_person"> & {
  assignment: string;
  labels: string;
  needs_person: number;
};

const TABLES = `CREATE TABLE work_items (
  key INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, project_id TEXT NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
  title TEXT NOT NULL, description TEXT, acceptance_criteria TEXT, priority TEXT NOT NULL, business_status TEXT NOT NULL,
  assignment TEXT NOT NULL, labels TEXT NOT NULL, due_at TEXT, needs_person INTEGER NOT NULL, revision INTEGER NOT NULL,
  created_at TEXT NOT NULL, accepted_at TEXT, changed_at INTEGER NOT NULL, source TEXT,
  is_archived INTEGER NOT NULL DEFAULT 0, UNIQUE (project_id, source)
) STRICT;
CREATE INDEX work_items_by_change ON work_items (project_id, changed_at);
CREATE TABLE work_dependencies (
  item_id TEXT NOT NULL REFERENCES work_items (id) ON DELETE CASCADE,
  blocker_id TEXT NOT NULL REFERENCES work_items (id) ON DELETE CASCADE, PRIMARY KEY (item_id, blocker_id)
) STRICT, WITHOUT ROWID;
CREATE INDEX work_dependencies_by_blocker ON work_dependencies (blocker_id)`;

const COLUMNS = describeColumns<Row>({
  id: false,
  project_id: false,
  title: true,
  description: true,
  acceptance_criteria: true,
  priority: true,
  business_status: true,
  assignment: true,
  labels: true,
  due_at: true,
  needs_person: false,
  revision: true,
  created_at: false,
  accepted_at: true,
});
const OUTLINE = COLUMNS.names.replace(/description|acceptance_criteria/g, "NULL AS $&");
/** Open boards load their list anew after each change. */
const MOST_LISTED_CHARACTERS = 4_000_000;
/**
 * What a task waits for at most, itself and through others. Ordinary projects come nowhere near it; without it, a plan or
 * one more dependency could hold up everybody else.
 */
const MOST_BLOCKERS = 100;
const MOST_IN_CHAIN = 2_000;
/** Of one project, without archived ones. Its report reads all of them into the memory. */
const MOST_ITEMS = 50_000;
/** What is left of a deleted task that was imported: its source, so that the next import does not bring it back. */
const WITHOUT_WORDS = `title = '', description = NULL, acceptance_criteria = NULL, labels = '[]',
  assignment = '{"kind":"unassigned"}'`;
/** What is under way comes before the backlog, and that before what is done. */
const STAGE = "CASE business_status WHEN 'done' THEN 0 WHEN 'backlog' THEN 1 ELSE 2 END";
const IS_OPEN_BLOCKER = "blocker.business_status != 'done' AND NOT blocker.is_archived";

/** Whom a person's task is given to, as it was typed. */
const PERSON = "lower(assignment ->> '$.ref')";

const isDone = ({ business_status }: Row) => business_status === "done";
const fromRow = (row: Row): Item => ({
  ...row,
  assignment: JSON.parse(row.assignment),
  labels: JSON.parse(row.labels),
  needs_person: row.needs_person === 1,
});

export function requireRevision(item: Item, revision: unknown): void {
  if (revision !== item.revision)
    throw refuse(409, "revision_conflict", "Someone changed this task meanwhile.");
}

/** Each change of a project's tasks is published there. */
export const workTopic = (projectId: string) => `work ${projectId}`;

export function createWorkItems({ db, now, use }: ServiceContext) {
  const [projects, events] = [use(createProjects), use(createEvents)];
  const announce = ({ id, project_id }: Pick<Item, "id" | "project_id">) =>
    events.publish(workTopic(project_id), { item_id: id });
  migrate(db, "work-items", [
    TABLES,
    // Whether a task is archived stands behind its long texts.
    `DROP INDEX work_items_by_change;
    CREATE INDEX work_items_by_change ON work_items (project_id, changed_at) WHERE NOT is_archived`,
    // Also whether it is done.
    `DROP INDEX work_items_by_change;
    CREATE INDEX work_items_open_first ON work_items (project_id, (business_status != 'done'), changed_at) WHERE NOT is_archived`,
    `DROP INDEX work_items_open_first;
    CREATE INDEX work_items_by_stage ON work_items (project_id, (${STAGE}), changed_at) WHERE NOT is_archived`,
    `CREATE INDEX work_items_by_person ON work_items (${PERSON})`,
  ]);
  const select = <Values extends unknown[], Found = Row>(rest: string, columns = COLUMNS.names) =>
    db.prepare<Values, Found>(`SELECT ${columns} FROM work_items WHERE NOT is_archived AND ${rest}`);
  const selectOne = select<[string]>("id = ?");
  /** By stage: hundreds that are done or were just imported must not hide one that somebody works on. */
  const selectLatest = select<[string, number], Row & { changed_at: number }>(
    `project_id = ? ORDER BY (${STAGE}) DESC, changed_at DESC, key DESC LIMIT ?`,
    `${COLUMNS.names}, changed_at`,
  );
  /** In the order in which they were made. Of too many, those that the board shows. */
  const selectIds = db
    .prepare<[string, number], string>(
      `SELECT id FROM (
         SELECT id, key FROM work_items WHERE NOT is_archived AND project_id = ?
         ORDER BY (${STAGE}) DESC, changed_at DESC, key DESC LIMIT ?
       ) ORDER BY key`,
    )
    .pluck();
  const selectOutline = select<[string]>("id = ?", OUTLINE);
  const count = db
    .prepare<[string], number>("SELECT count(*) FROM work_items WHERE NOT is_archived AND project_id = ?")
    .pluck();
  const isFull = db.prepare<[string]>(
    `SELECT 1 FROM work_items WHERE NOT is_archived AND project_id = ? LIMIT 1 OFFSET ${MOST_ITEMS - 1}`,
  );
  const selectSource = db.prepare("SELECT 1 FROM work_items WHERE project_id = ? AND source = ?");
  const selectImported = db.prepare("SELECT 1 FROM work_items WHERE id = ? AND source NOT NULL");
  const insert = db.prepare(
    `INSERT INTO work_items (${COLUMNS.names}, changed_at, source) VALUES (${COLUMNS.values}, $changed_at, $source)`,
  );
  const update = db.prepare(
    `UPDATE work_items SET ${COLUMNS.changes}, changed_at = $changed_at WHERE id = $id`,
  );
  const openDeletion = use(createDeepDeletion);
  const removeOwn = db.prepare("DELETE FROM work_items WHERE id = ? AND source IS NULL");
  const emptyImported = db.prepare(`UPDATE work_items SET ${WITHOUT_WORDS}, is_archived = 1 WHERE id = ?`);
  const selectBlockers = db.prepare<[string], { id: string; title: string }>(
    `SELECT blocker.id, blocker.title FROM work_dependencies JOIN work_items blocker ON blocker.id = blocker_id
     WHERE item_id = ? AND ${IS_OPEN_BLOCKER} ORDER BY blocker.key`,
  );
  const hasMostBlockers = db.prepare<[itemId: string, besides: string]>(
    `SELECT 1 FROM work_dependencies JOIN work_items blocker ON blocker.id = blocker_id
     WHERE item_id = ? AND blocker_id != ? AND ${IS_OPEN_BLOCKER} LIMIT 1 OFFSET ${MOST_BLOCKERS - 1}`,
  );
  const selectChain = db
    .prepare<[string], string>(
      `WITH RECURSIVE chain (id) AS (
         SELECT ? UNION SELECT blocker_id FROM chain JOIN work_dependencies ON item_id = chain.id
           JOIN work_items blocker ON blocker.id = blocker_id WHERE ${IS_OPEN_BLOCKER} LIMIT ${MOST_IN_CHAIN + 1}
       ) SELECT id FROM chain`,
    )
    .pluck();
  const insertWait = db.prepare("INSERT OR IGNORE INTO work_dependencies VALUES (?, ?)");
  const removeWait = db.prepare("DELETE FROM work_dependencies WHERE item_id = ? AND blocker_id = ?");

  /**
   * Nobody has an open task any more whose person's account is gone. An address is one person's everywhere, and a handle in
   * their teams alone: elsewhere "@max" is another Max.
   */
  const release = db.prepare<[{ accountId: string; email: string; handle: string; rows: number }]>(
    `UPDATE work_items SET revision = revision + 1, assignment =
       iif(business_status = 'done', '{"kind":"human"}', '{"kind":"unassigned"}')
     WHERE key IN (SELECT key FROM work_items WHERE ${PERSON} = lower($email) OR ${PERSON} = lower($handle)
       AND project_id IN (SELECT projects.id FROM projects JOIN space_members ON space_id = team_id
         WHERE space_members.account_id = $accountId) LIMIT $rows)`,
  );
  const [accounts, directory] = [use(createAccounts), use(createDirectory)];
  use(createAccountRemoval).addRelease((accountId, rows) => {
    const [{ email }, { handle }] = [accounts.get(accountId), directory.require(accountId)];
    return release.run({ accountId, email, handle: `@${handle}`, rows }).changes;
  });

  const toRow = (item: Item) => ({
    ...item,
    assignment: JSON.stringify(item.assignment),
    labels: JSON.stringify(item.labels),
    needs_person: Number(item.needs_person),
    changed_at: now(),
  });

  function find(id: string): Item | undefined {
    const row = selectOne.get(id);
    return row && fromRow(row);
  }

  /** Asked once for several tasks that come together. */
  function requireRoom(projectId: string): void {
    if (isFull.get(projectId))
      throw refuse(
        409,
        "too_many_tasks",
        `A project holds ${MOST_ITEMS.toLocaleString("en")} tasks at most. Delete some first.`,
      );
  }

  function add(projectId: string, { source, ...fields }: NewItem): Item {
    const item: Item = {
      id: randomUUID(),
      project_id: projectId,
      description: null,
      acceptance_criteria: null,
      priority: "medium",
      business_status: "backlog",
      assignment: { kind: "unassigned" },
      labels: [],
      due_at: null,
      needs_person: false,
      ...fields,
      revision: 1,
      created_at: isoDate(now()),
      accepted_at: null,
    };
    insert.run({ ...toRow(item), source: source ?? null });
    announce(item);
    return item;
  }

  return {
    find,
    requireRoom,
    /** The caller has asked for room. */
    add,
    /** For a change of what belongs to a task. */
    announce,
    /** The open ones first. Fewer than that where their texts are very long. */
    listLatest: (projectId: string, limit: number) =>
      takeWithinLength(
        selectLatest.iterate(projectId, limit),
        ({ description, acceptance_criteria }) => `${description}${acceptance_criteria}`.length,
        MOST_LISTED_CHARACTERS,
      )
        .sort((a, b) => Number(isDone(a)) - Number(isDone(b)) || b.changed_at - a.changed_at)
        .map(({ changed_at: _, ...row }) => fromRow(row)),
    count: (projectId: string): number => count.get(projectId) ?? 0,
    /** In the order in which they were made; -1 for all. */
    listIds: (projectId: string, limit = -1): string[] => selectIds.all(projectId, limit),
    /** The same tasks without their long texts. */
    readOutlines: async (projectId: string, limit = -1): Promise<Item[]> =>
      (await mapYielding(selectIds.all(projectId, limit), (id) => selectOutline.get(id))).flatMap((row) =>
        row ? fromRow(row) : [],
      ),
    /** Also of an archived task, so that the next import does not bring it back. */
    hasSource: (projectId: string, source: string): boolean =>
      selectSource.get(projectId, source) !== undefined,

    /** Its words are those of whoever wrote to the issue tracker, or sent the request form. */
    isImported: (id: string): boolean => selectImported.get(id) !== undefined,

    /** Checks the right in the task's project. */
    admit(accountId: string, id: string, right: Right): Item {
      const item = find(id);
      if (!item) throw notFound();
      projects.admit(accountId, item.project_id, right);
      return item;
    },

    addChained: db.transaction((projectId: string, tasks: readonly ChainedItem[]) => {
      requireRoom(projectId);
      const added: Item[] = [];
      for (const { after, ...fields } of tasks) {
        const item = add(projectId, fields);
        for (const position of after) insertWait.run(item.id, added[position]?.id);
        added.push(item);
      }
      return added;
    }) as (projectId: string, tasks: readonly ChainedItem[]) => Item[],

    /** No `await` may stand between reading the task and this. */
    update(item: Item, change: Partial<Item>): Item {
      const changed = { ...item, ...change, revision: item.revision + 1 };
      update.run(toRow(changed));
      announce(item);
      return changed;
    },
    /** With its comments and links, which go first: there can be thousands. */
    async remove(item: Pick<Item, "id" | "project_id">): Promise<void> {
      emptyImported.run(item.id);
      await openDeletion().deleteBelow("work_items", "id = $id", { id: item.id });
      removeOwn.run(item.id);
      announce(item);
    },

    listOpenBlockers: ({ id }: Item) => selectBlockers.all(id),
    /** The ids of the unfinished tasks that each of these waits for. */
    readOpenBlockers: async (items: readonly Item[]): Promise<Map<string, string[]>> =>
      new Map(
        await mapYielding(items, ({ id }) => [id, selectBlockers.all(id).map((blocker) => blocker.id)]),
      ),
    requireUnblocked({ id }: Item): void {
      if (selectBlockers.get(id)) throw refuse(409, "blocked", "This task waits on other tasks.");
    },
    addBlocker(item: Item, blockerId: string): void {
      if (find(blockerId)?.project_id !== item.project_id) throw notFound();
      const chain = selectChain.all(blockerId);
      if (chain.includes(item.id)) throw badRequest("These tasks would wait for each other.");
      if (hasMostBlockers.get(item.id, blockerId) || chain.length > MOST_IN_CHAIN)
        throw badRequest("This task would wait for too many others.");
      insertWait.run(item.id, blockerId);
    },
    removeBlocker: ({ id }: Item, blockerId: string): void => void removeWait.run(id, blockerId),
  };
}
