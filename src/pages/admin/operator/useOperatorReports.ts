/** The six business reports. Each fails on its own; all are read again every five minutes and on request. */
import { useEffect, useState } from "react";
import type { OperatorReports } from "#common/api/admin/operator.ts";
import { useFlash, useLoad } from "#ui/index.ts";
import { loadOperatorReport } from "../api.ts";

const REFRESH_EVERY_MS = 300_000;
const THROTTLE_MS = 2_000;

/**
 * A changed revision makes useLoad call the service again, so one number shared by all the reports
 * restarts them together.
 */
const useOperatorReport = <Name extends keyof OperatorReports>(name: Name, revision: number) =>
  useLoad(() => loadOperatorReport(name), { revision });

export function useOperatorReports() {
  const [round, setRound] = useState(0);
  const [refreshedAt, setRefreshedAt] = useState<number>();
  const [isThrottled, setThrottled] = useFlash(THROTTLE_MS);
  // Each hook keeps its own data, error and loading state, so a report that fails leaves the
  // others standing. The calls are written out because React needs the same hooks in the same
  // order at each render.
  const reports = {
    mrr: useOperatorReport("mrr", round),
    churn: useOperatorReport("churn", round),
    revenue: useOperatorReport("revenue", round),
    conversion: useOperatorReport("conversion", round),
    plans: useOperatorReport("plans", round),
    reasons: useOperatorReport("cancellation-reasons", round),
  };
  const refreshing = Object.values(reports).some(({ loading }) => loading);

  // The timer counts from mounting, and a refresh by hand does not put it off. The updater form is
  // needed, as this closure would otherwise keep the first round.
  useEffect(() => {
    const timer = setInterval(() => setRound((last) => last + 1), REFRESH_EVERY_MS);
    return () => clearInterval(timer);
  }, []);
  // Looks at loading alone, so the time tells when the last round ended, not that it succeeded.
  useEffect(() => {
    if (!refreshing) setRefreshedAt(Date.now());
  }, [refreshing]);

  function refresh() {
    if (isThrottled) return;
    setThrottled(true);
    setRound(round + 1);
  }

  return { reports, refreshing, refreshedAt, refresh };
}

export type LoadedReports = ReturnType<typeof useOperatorReports>["reports"];
