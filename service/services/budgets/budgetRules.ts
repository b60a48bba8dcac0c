/** The budgets that are set: an account's own rules, and the administrators' envelopes. `budgets.ts` applies them. */

import { randomUUID } from "node:crypto";
import {
  type BudgetRule,
  type BudgetRuleFields,
  type Envelope,
  type EnvelopeFields,
  ruleFields,
} from "#common/api/budgets.ts";
import { migrate } from "#node/database.ts";
import { RIGHT_OF_ROLE, ROLES } from "#node/people/members.ts";
import type { ServiceContext } from "../../context.ts";
import { badRequest, notFound, refuse } from "../../errors.ts";
import { createAccountExport } from "../accountExport.ts";
import { createAccounts } from "../accounts.ts";
import { mergeWholeRecord } from "../mergeSaved.ts";
import { createProjects } from "../projects.ts";
import { createRecords } from "../records.ts";

const RULE = "budget-rule";
/** Each rule is a query before every call. */
const MAX_RULES = 20;

export function createBudgetRules({ use }: ServiceContext) {
  const records = use(createRecords);
  const list = (accountId: string) => records.list<BudgetRule>(accountId, RULE);

  return {
    list,
    // The limit is checked before anything is stored, so the twentieth rule is accepted and the
    // twenty-first is refused. A disabled rule counts as well.
    add(accountId: string, fields: BudgetRuleFields): BudgetRule {
      if (list(accountId).length >= MAX_RULES)
        throw badRequest(`You can have up to ${MAX_RULES} budget rules.`);
      // The new ID stands after the spread, so an `id` that came along in `fields` cannot take its
      // place. A rule starts enabled unless the caller says otherwise.
      const rule = { ...fields, id: randomUUID(), enabled: fields.enabled ?? true };
      records.put(accountId, RULE, rule, rule.id);
      return rule;
    },
    // The edit is merged with the stored rule first, and the merged whole is validated, not just
    // what was sent. If it fails, nothing is written.
    replace(accountId: string, id: string, save: BudgetRuleFields & { base?: object | undefined }): void {
      const stored = records.get<BudgetRule>(accountId, RULE, id);
      const { success, data: fields } = ruleFields.safeParse(mergeWholeRecord(stored, save));
      // Two changes that are sound by themselves, such as of both percentages, may not go together.
      if (!success) throw refuse(409, "changed_elsewhere", "This was changed elsewhere since you opened it.");
      // Parsed fields without `enabled` leave the switch as it was stored, so editing a quota does
      // not turn a disabled rule on again. The same ID keeps the rule's caps recognisable to the
      // alerts.
      records.put(accountId, RULE, { ...fields, id, enabled: fields.enabled ?? stored.enabled }, id);
    },
    remove(accountId: string, id: string): void {
      if (!records.remove(accountId, RULE, id)) throw notFound();
    },
  };
}

/**
 * The column of `budget_envelopes` that holds the owner as a foreign key. `scope_id` holds the
 * same ID without one, so only this column lets an envelope vanish together with its owner.
 */
const OWNER_COLUMNS = { user: "account_id", team: "team_id", project: "project_id" } as const;
/**
 * Where `findOwner` looks for each scope. These strings are put into the SQL text itself, so they
 * must stay constants and never come from a request.
 */
const OWNERS = {
  user: { table: "accounts", name: "email" },
  // No call counts for a space that is no team's.
  team: { table: "(SELECT * FROM spaces WHERE team_type NOT NULL)", name: "name" },
  project: { table: "projects", name: "title" },
} as const;

export function createEnvelopes({ db, use }: ServiceContext) {
  const accounts = use(createAccounts);
  // Called for its effect, the result is not used. The statements prepared below name `projects`,
  // and SQLite cannot prepare a statement on a table that does not exist yet.
  use(createProjects);
  // An owner has at most one envelope for each period, which `put` relies on for its conflict
  // clause. Deleting the administrator in `set_by` only empties that column, and the envelope goes
  // on binding.
  migrate(db, "budget-envelopes", [
    `CREATE TABLE budget_envelopes (
      id TEXT NOT NULL UNIQUE, scope TEXT NOT NULL, scope_id TEXT NOT NULL, period TEXT NOT NULL,
      cap_usd REAL NOT NULL, on_breach TEXT NOT NULL, account_id TEXT REFERENCES accounts ON DELETE CASCADE,
      team_id TEXT REFERENCES spaces ON DELETE CASCADE, project_id TEXT REFERENCES projects (id) ON DELETE CASCADE,
      UNIQUE (scope_id, scope, period)
    ) STRICT`,
    "ALTER TABLE budget_envelopes ADD COLUMN set_by TEXT REFERENCES accounts ON DELETE SET NULL",
  ]);
  const SELECT = "SELECT id, scope, scope_id, period, cap_usd, on_breach FROM budget_envelopes";
  // `put` fills just one of the three owner columns, so at most one join finds a row and
  // `coalesce` picks the name from it.
  const selectAll = db.prepare<[], Envelope & { name: string }>(
    `SELECT envelope.id, scope, scope_id, period, cap_usd, on_breach, coalesce(email, spaces.name, title) AS name
     FROM budget_envelopes AS envelope LEFT JOIN accounts ON accounts.id = envelope.account_id
     LEFT JOIN spaces ON spaces.id = envelope.team_id LEFT JOIN projects ON projects.id = project_id
     ORDER BY envelope.rowid`,
  );
  // A null among the three matches nothing in SQL, so a payer without a team or project simply
  // gets fewer envelopes.
  const selectOf = db.prepare<unknown[], Envelope>(`${SELECT} WHERE scope_id IN (?, ?, ?)`);
  // What a team spends is for its members, not for its guests.
  const selectShared = db.prepare<[object], Envelope & { title: string }>(
    `SELECT envelope.id, scope, scope_id, period, cap_usd, on_breach, coalesce(spaces.name, projects.title) AS title
     FROM budget_envelopes AS envelope LEFT JOIN projects ON projects.id = project_id
     LEFT JOIN spaces ON spaces.id = coalesce(envelope.team_id, projects.team_id)
     WHERE projects.account_id = $accountId OR EXISTS (SELECT 1 FROM space_members AS member
       WHERE member.space_id = spaces.id AND member.account_id = $accountId AND role != 'guest')
     ORDER BY envelope.rowid`,
  );
  const remove = db.prepare("DELETE FROM budget_envelopes WHERE id = ?");
  // Where whoever has set it is gone, or administers no more, all administrators answer for it.
  const selectOverseers = db
    .prepare<[object], string>(
      `WITH envelope AS (SELECT * FROM budget_envelopes WHERE id = $id)
       SELECT value FROM json_each($administrators), envelope
         WHERE value = set_by OR set_by IS NULL OR set_by NOT IN (SELECT value FROM json_each($administrators))
       UNION SELECT projects.account_id FROM projects JOIN envelope ON projects.id = project_id
         WHERE projects.account_id NOT NULL
       UNION SELECT member.account_id FROM envelope LEFT JOIN projects ON projects.id = project_id
         JOIN space_members AS member ON member.space_id = coalesce(envelope.team_id, projects.team_id)
         WHERE role IN (SELECT value FROM json_each($leads))`,
    )
    .pluck();
  // The roles with the right to manage, as JSON because `json_each` reads a list from a single
  // parameter. They are constants, so once is enough.
  const leads = JSON.stringify(ROLES.filter((role) => RIGHT_OF_ROLE[role] === "manage"));
  use(createAccountExport).add((accountId) => ({ budget_envelopes: selectOf.all(accountId, null, null) }));

  /** People know a team or a project by its name. A cap on a mistyped one would look set and bind nobody. */
  function findOwner({ scope, scope_id }: EnvelopeFields): string {
    // Matches an ID exactly or a name in whatever case. `id <> $scope_id` is 0 for the ID's own
    // row and sorts it first, and two rows suffice to tell a unique name from an ambiguous one.
    const { table, name } = OWNERS[scope];
    const found = db
      .prepare<[object], { id: string }>(
        `SELECT id FROM ${table} WHERE id = $scope_id OR ${name} = $scope_id COLLATE NOCASE ORDER BY id <> $scope_id LIMIT 2`,
      )
      .all({ scope_id: scope_id.trim() });
    const [first, second] = found;
    if (!first) throw badRequest(`There is no ${scope} with that ID.`);
    // An exact ID wins even if something else bears that text as its name. Two matches by name
    // alone are refused rather than guessed at.
    if (second && first.id !== scope_id)
      throw badRequest(
        `There are several ${scope}s with that name. Enter the ID of one, which stands in the address of its ${scope === "team" ? "rooms" : "tasks"}.`,
      );
    return first.id;
  }

  return {
    list: () => selectAll.all(),
    listFor: (payer: { accountId: string; teamId?: string | undefined; projectId?: string | undefined }) =>
      selectOf.all(payer.accountId, payer.teamId ?? null, payer.projectId ?? null),

    /** Those that bind the account's calls in a project or a team, each with that one's name. */
    listShared: (accountId: string) => selectShared.all({ accountId }),

    /** Who can act when it is used up: the administrator who set it, and who leads the team or owns the project. */
    listOverseers(id: string): string[] {
      // Read anew at each call, as administrators change. If A set the envelope and A and B
      // administer, only A is listed of the two. Once A no longer does, B is. UNION drops
      // duplicates, so an administrator who also leads the team is listed once.
      const administrators = JSON.stringify(accounts.listAdministrators().map((account) => account.id));
      return selectOverseers.all({ id, leads, administrators });
    },

    // Sets a new envelope or changes the one for the same owner and period. The random ID is used
    // only for a new row. Raising a blocking cap from $50 to $80 keeps the ID but moves its
    // warning from $45 to $72, and that new threshold lets the alert go out again in the same
    // period.
    put(given: EnvelopeFields, administratorId?: string): void {
      // The name is resolved to an ID before storing, so entering a team once by name and once by
      // ID reaches the same row.
      const fields = { ...given, scope_id: findOwner(given) };
      // Prepared at each call because the owner column depends on the scope. `$scope_id` is bound
      // twice, for the plain column and for the foreign key. Without an administrator `set_by`
      // becomes null, which makes all administrators overseers.
      db.prepare(
        `INSERT INTO budget_envelopes (id, scope, scope_id, period, cap_usd, on_breach, ${OWNER_COLUMNS[fields.scope]}, set_by)
         VALUES ($id, $scope, $scope_id, $period, $cap_usd, $on_breach, $scope_id, $setBy)
         ON CONFLICT (scope_id, scope, period)
         DO UPDATE SET cap_usd = $cap_usd, on_breach = $on_breach, set_by = $setBy`,
      ).run({ ...fields, id: randomUUID(), setBy: administratorId ?? null });
    },
    // Alerts already raised stay listed, as `budget_alerts` stores the cap's ID without a foreign
    // key and keeps its own copy of the name and amounts.
    remove(id: string): void {
      if (remove.run(id).changes === 0) throw notFound();
    },
  };
}
