/** Tells an account that a budget has reached its warning level or its limit: once in each period. */

import { endOfBudgetPeriod, startOfBudgetPeriod } from "#common/periods.ts";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../../context.ts";
import { createAccountExport } from "../accountExport.ts";
import { createAccounts } from "../accounts.ts";
import { createNotifications } from "../notifications/notifications.ts";
import { type Cap, describeStart, describeUse } from "./budgetCaps.ts";

/**
 * One row as `select` returns it. The period start, the threshold and the cap's ID serve only to
 * recognise repeats and are not handed out.
 */
export interface BudgetAlert {
  readonly at: number;
  readonly level: "warning" | "limit";
  readonly budget: string;
  readonly metric: string;
  readonly used: number;
  readonly quota: number;
}

const TITLES = { warning: "Budget warning", limit: "Budget limit reached" };

export function createBudgetAlerts({ db, now, use }: ServiceContext) {
  const [accounts, notifications] = [use(createAccounts), use(createNotifications)];
  // The threshold is part of the key: a budget that was raised warns again.
  migrate(db, "budget-alerts", [
    `CREATE TABLE budget_alerts (
      account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, cap_id TEXT NOT NULL,
      period_start INTEGER NOT NULL, level TEXT NOT NULL, threshold REAL NOT NULL, at INTEGER NOT NULL,
      budget TEXT NOT NULL, metric TEXT NOT NULL, used REAL NOT NULL, quota REAL NOT NULL,
      UNIQUE (account_id, cap_id, period_start, level, threshold)
    ) STRICT`,
  ]);
  // The ten values go in by position, so their order must match the table's columns. OR IGNORE
  // turns a repeated key into zero changes instead of an error, and does the same for a null
  // threshold, which NOT NULL rejects.
  const insert = db.prepare("INSERT OR IGNORE INTO budget_alerts VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)");
  const select = db.prepare<[string, number], BudgetAlert>(
    "SELECT at, level, budget, metric, used, quota FROM budget_alerts WHERE account_id = ? AND at >= ? ORDER BY rowid",
  );
  const list = (accountId: string, since = 0) => select.all(accountId, since);
  use(createAccountExport).add((accountId) => ({ budget_alerts: list(accountId) }));

  const isAdministrators = (accountId: string, { limit }: Cap) =>
    limit === "envelope" && accounts.isAdmin(accounts.get(accountId));

  // A limit alert can come before the limit is reached. With `blockAt` 10 and 9.80 used, a request
  // expected to cost 0.50 is refused, yet a smaller one may still pass, so the text speaks of that
  // one request. At 10 or more it names the day of the new period.
  const describeStop = ({ blockAt, period }: Cap, used: number): string =>
    blockAt !== null && used < blockAt
      ? "A request that may have gone over it was refused."
      : `Questions that count towards it are refused until it starts anew on ${describeStart(endOfBudgetPeriod(period, now()))}.`;

  return {
    list,
    raise(accountId: string, cap: Cap, level: BudgetAlert["level"], used: number): void {
      const threshold = level === "limit" ? cap.blockAt : cap.warnAt;
      // These five fill the first five columns, which are also the UNIQUE ones. Using the period's
      // start instead of the present moment is what makes later calls in the same period collide.
      const key = [accountId, cap.id, startOfBudgetPeriod(cap.period, now()), level, threshold];
      // The insert decides whether anybody is told, so it must run before the notification. With
      // `warnAt` 8, a call at 8.10 notifies and one at 8.40 does not. Going back to an earlier
      // threshold within the period stays silent too, as its row is still there.
      if (insert.run(...key, now(), cap.name, cap.metric, used, cap.quota).changes === 0) return;
      notifications.notify(accountId, {
        kind: "budget_alert",
        title: TITLES[level],
        body: [describeUse(cap, used), level === "limit" && describeStop(cap, used)]
          .filter(Boolean)
          .join(" "),
        path: isAdministrators(accountId, cap) ? "/app/admin/budgets" : "/app/usage?tab=budgets",
        channels: cap.channels,
      });
    },
  };
}
