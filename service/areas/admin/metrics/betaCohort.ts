/** How the accounts that were active in the last four weeks use the service, each under its pseudonym. */
import type { BetaCohortRow } from "#common/api/admin/metrics.ts";
import { roundTo } from "#common/figures.ts";
import { DAY_MS, readPeriodStart } from "#common/periods.ts";
import { isoDate } from "#node/commands.ts";
import type { ServiceContext } from "../../../context.ts";
import { createAudit } from "../../../services/audit.ts";
import { createCalls, MEMORY_PURPOSE } from "../../../services/ledger/calls.ts";
import { createProjects } from "../../../services/projects.ts";
import { createToolCounts } from "../../../services/toolCounts.ts";

const WEEKS = 4;

export function createBetaCohort({ db, now, use }: ServiceContext) {
  use(createCalls);
  const [audit, projects, toolCounts] = [use(createAudit), use(createProjects), use(createToolCounts)];
  // Memory reads chats while nobody is there.
  const RECENT = `FROM calls JOIN accounts ON accounts.id = account_id
    WHERE at >= $since AND privacy_mode != 'incognito' AND purpose != '${MEMORY_PURPOSE}'`;
  const selectActive = db.prepare<[object], { account_id: string; days: number; last_seen: number }>(
    `SELECT account_id, count(DISTINCT at / ${DAY_MS}) AS days, max(at) AS last_seen ${RECENT} GROUP BY 1 ORDER BY 3 DESC`,
  );
  // Each further model that answered in a conversation counts as one switch.
  const selectSwitches = db
    .prepare<[object], [string, number]>(
      `SELECT account_id, total(models - 1) FROM (
         SELECT account_id, count(DISTINCT model) AS models ${RECENT} AND conversation_id NOT NULL
           AND coalesce(role, 'answer') = 'answer' GROUP BY account_id, conversation_id
       ) GROUP BY 1`,
    )
    .raw();

  return (): BetaCohortRow[] => {
    const period = { since: readPeriodStart(WEEKS * 7, now()) };
    const switches = new Map(selectSwitches.all(period));
    return selectActive.all(period).map(({ account_id, days, last_seen }) => ({
      user_hash: audit.actorOf(account_id).slice(0, 8),
      active_days_per_week: roundTo(days / WEEKS, 1),
      project_count: projects.list(account_id).length,
      import_count: toolCounts.countImported(account_id),
      model_switch_count: switches.get(account_id) ?? 0,
      last_seen: isoDate(last_seen),
    }));
  };
}
