/** What routing learns from how an account judged its answers. It is read from the ledger, and kept nowhere else. */
import { type BanditState, summarizeBanditStates } from "#common/learning.ts";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../../context.ts";
import { createCallReports } from "./callReports.ts";

export function createLearning({ db, use }: ServiceContext) {
  const reports = use(createCallReports);
  // Every turn asks for the judged calls, which are few among all.
  migrate(db, "learning", [
    "CREATE INDEX calls_judged ON calls (account_id, privacy_mode, at) WHERE rating NOT NULL OR copied OR retried",
  ]);
  const eraseSignals = db.prepare(
    `UPDATE calls SET rating = NULL, copied = 0, retried = 0
     WHERE account_id = $accountId AND (rating NOT NULL OR copied OR retried)
       AND ($taskClass IS NULL OR coalesce(task_class, 'unclassified') = $taskClass)`,
  );

  const clearListeners: ((accountId: string) => void)[] = [];

  const listStates = (accountId: string): Required<BanditState>[] =>
    reports
      .group({ accountId, only: "judged" }, ["task_class", "vendor", "model"], ["calls", "preferred"])
      .map(({ task_class, vendor, model, calls, preferred }) => ({
        task_class,
        arm_id: `${vendor}:${model}`,
        alpha: 1 + preferred,
        beta: 1 + calls - preferred,
      }));

  return {
    listStates,

    /** The pin of the model that is locked in for a task class. One that was mostly rejected never is. */
    findLockedModel(accountId: string, taskClass: string): string | undefined {
      const arms = listStates(accountId).filter(({ task_class }) => task_class === taskClass);
      const [summary] = summarizeBanditStates(arms);
      const best = arms.find(({ arm_id }) => arm_id === summary?.preferred_arm);
      return summary?.state === "locked" && best && best.alpha > best.beta ? best.arm_id : undefined;
    },

    /** Erases the signals of one task class, or of all. Costs and tokens stay. */
    forget(accountId: string, taskClass: string | null = null): void {
      eraseSignals.run({ accountId, taskClass });
      if (taskClass === null) for (const listener of clearListeners) listener(accountId);
    },
    /** For whoever keeps further routing events of an account. */
    onForgetAll: (listener: (accountId: string) => void): void => void clearListeners.push(listener),
  };
}
