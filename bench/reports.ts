/** Reports over 100,000 calls, each beside one bare GROUP BY for every list or total that it returns. */
import { DAY_MS } from "#common/periods.ts";
import type * as TestCloud from "#service/testing/testCloud.ts";
import { compare, type Row } from "./row.ts";
import { importWithVite } from "./service/importWithVite.ts";

const CALLS = 100_000;
const DAYS = 89;

/** A path, and how many lists or totals its reply holds. */
const REPORTS = [
  ["/v1/analytics/summary", 9],
  ["/v1/me/analytics?period=90d", 4],
  ["/v1/analytics/finops?days=90", 3],
  ["/v1/analytics/quality?days=90", 2],
  ["/v1/analytics/latency?days=90", 3],
  ["/v1/analytics/spend-breakdown", 1],
  ["/v1/analytics/activity?limit=200", 3],
  ["/v1/finops/breakdown?range=90d", 2],
  // Each day has its total, and what each model, project and so on had of it.
  ["/v1/finops/timeseries?range=90d", 2],
  ["/v1/finops/reports/finops-insights?from=90d", 3],
  ["/v1/reports/eu-compliance?from=90d", 2],
  ["/v1/admin/metrics?window=0", 2],
  ["/v1/admin/analytics/beta-cohort", 1],
] as const;

export async function run(): Promise<Row[]> {
  const { register, startTestCloud } = await importWithVite<typeof TestCloud>(
    "/service/testing/testCloud.ts",
  );
  const cloud = startTestCloud();
  try {
    const user = await register(cloud, "ada@example.org");
    cloud.db
      .prepare(
        `WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${CALLS})
         INSERT INTO calls (id, at, account_id, conversation_id, turn_id, purpose, task_class, vendor, model, key_source,
           input_tokens, output_tokens, cost_usd, baseline_cost_usd, latency_ms, status, privacy_mode)
         SELECT 'call ' || n, ? + n * ${Math.floor((DAYS * DAY_MS) / CALLS)}, ?, 'chat ' || (n / 10), 'turn ' || n, 'chat',
           'task ' || (n % 7), 'vendor ' || (n % 4), 'model ' || (n % 8), 'own', n % 9000, n % 1500, n % 50 / 1000.0, 0.04,
           500 + n % 4000, 'ok', 'smart' FROM numbers`,
      )
      .run(cloud.clock.now - DAYS * DAY_MS, user.id);
    const bare = cloud.db.prepare(
      `SELECT at / ${DAY_MS}, vendor, count(*), total(cost_usd) FROM calls WHERE account_id = ? GROUP BY 1, 2`,
    );

    const rows: Row[] = [];
    for (const [path, parts] of REPORTS) {
      const report = async () => {
        if ((await user.get(path)).status !== 200) throw new Error(`${path} failed.`);
      };
      const groupings = () => Array.from({ length: parts }, () => bare.all(user.id));
      rows.push(await compare(`${path} against ${parts} × GROUP BY`, 2, report, groupings));
    }
    return rows;
  } finally {
    await cloud.close();
  }
}
