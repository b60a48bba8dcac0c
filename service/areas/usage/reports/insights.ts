/** Unit costs, burn rate and cheaper choices for a period, with the period's FOCUS file. */
import type { ReportPeriod } from "#common/api/usage/periods.ts";
import type { FinopsInsights, Recommendation } from "#common/api/usage/reports.ts";
import { roundAmounts, roundUsd, sumBy, sumByKey } from "#common/figures.ts";
import { DAY_MS, lastDayOf, readPeriod } from "#common/periods.ts";
import { answersInEurope } from "#common/residency.ts";
import { USD_TO_EUR_RATE } from "#common/usage.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import { type CatalogueModel, costOf } from "#node/vendors/catalogue.ts";
import type { ServiceContext } from "../../../context.ts";
import type { Account } from "../../../services/accounts.ts";
import { createKeys } from "../../../services/assistant/keys.ts";
import { createBudgets } from "../../../services/budgets/budgets.ts";
import { type CallScope, createCallReports } from "../../../services/ledger/callReports.ts";
import { CHARGE_FIGURES, CHARGE_KEYS, toFocusCsv } from "./focus.ts";

/** Work that a vendor's smallest model does about as well. */
const LIGHT_TASKS = new Set(["chat.casual", "factual.quick", "summarize.short", "translation"]);
/**
 * In dollars over the whole period, not for each call.
 */
const MIN_SAVING_USD = 0.01;
/**
 * A share of the period's whole cost: with 20 dollars spent, a saving of 2 dollars or more has
 * high priority.
 */
const HIGH_PRIORITY_SHARE = 0.1;

const toEur = (usd: number) => roundUsd(usd * USD_TO_EUR_RATE);

/**
 * Models are compared by the price of 1,000 tokens in and 1,000 out, whatever mix the account
 * really has. The result is undefined if the vendor has no model that passes the filter. The
 * filter also makes a new array, so the sort leaves the caller's list in its order.
 */
const findCheapestModel = (models: readonly CatalogueModel[], vendor: string) =>
  models
    .filter((model) => model.vendor === vendor && model.pricing && !model.deprecated && !model.further)
    .sort((a, b) => costOf(a, 1_000, 1_000) - costOf(b, 1_000, 1_000))[0];

export function createInsights({ now, use }: ServiceContext) {
  const [reports, budgets, keys] = [use(createCallReports), use(createBudgets), use(createKeys)];

  // Looks at each group of vendor, model and kind of task, and compares what it cost with the same
  // calls on the vendor's cheapest model. A group that gives no advice returns an empty array,
  // which flatMap drops. The five largest savings remain.
  function recommend(scope: CallScope & { accountId: string }, totalUsd: number): Recommendation[] {
    const models = keys.listModels(scope);
    return reports
      .group(scope, ["vendor", "model", "task_class"], CHARGE_FIGURES)
      .flatMap(({ vendor, model, task_class, calls, tokens_in, tokens_out, cost_usd }): Recommendation[] => {
        const cheapest = LIGHT_TASKS.has(task_class) ? findCheapestModel(models, vendor) : undefined;
        if (!cheapest || cheapest.modelId === model) return [];
        // The other model is priced for the average call and then multiplied. Ten calls with
        // 12,000 tokens in and 3,000 out are priced as ten calls of 1,200 and 300. Rounding to
        // whole tokens makes this an estimate.
        const saving =
          cost_usd - costOf(cheapest, Math.round(tokens_in / calls), Math.round(tokens_out / calls)) * calls;
        // This also drops negative savings, where the cheapest model by the even mix would cost
        // more for the real one.
        if (saving < MIN_SAVING_USD) return [];
        const recommendedAction = `Use ${cheapest.modelId} in place of ${model} for ${task_class} (${calls} ${calls === 1 ? "call" : "calls"}).`;
        const priority = saving >= totalUsd * HIGH_PRIORITY_SHARE ? "high" : "medium";
        return [
          {
            priority,
            recommendedAction,
            estimatedSavingsUsd: roundUsd(saving),
            estimatedSavingsEur: toEur(saving),
          },
        ];
      })
      .sort((a, b) => b.estimatedSavingsUsd - a.estimatedSavingsUsd)
      .slice(0, 5);
  }

  return (account: Account, from: ReportPeriod): { insights: FinopsInsights; csv: string } => {
    const period = readPeriod(from, now());
    const scope = { accountId: account.id, ...period };
    // Both ends count, hence the 1: if the last day starts six days after the first, the period
    // has seven days.
    const days = (lastDayOf(period, now()) - period.since) / DAY_MS + 1;
    // The file and the totals below are made from the same rows, so they cannot differ by a call
    // booked in between.
    const charges = reports.group(scope, CHARGE_KEYS, CHARGE_FIGURES);
    const csv = toFocusCsv(account, charges);
    const [calls, cost] = [sumBy(charges, (row) => row.calls), sumBy(charges, (row) => row.cost_usd)];
    const tokens = sumBy(charges, (row) => row.tokens_in + row.tokens_out);
    // Always thirty days, unlike forecastMonth, which goes to the end of the calendar month: 14
    // dollars in seven days give 60.
    const projected = (cost / days) * 30;
    // Spread into an array of pairs because it is gone through twice, for the EU share and for the
    // list of vendors.
    const vendors = [
      ...sumByKey(
        charges,
        (row) => row.vendor,
        (row) => row.cost_usd,
      ),
    ];
    // With no calls or no tokens, `&&` gives 0 and avoids a division by zero. An account without a
    // monthly hard limit is compared with Infinity, so it is not reported as going over.
    const insights = {
      unit_economics: roundAmounts({
        total_calls: calls,
        total_tokens: tokens,
        total_cost_usd: cost,
        total_cost_eur: toEur(cost),
        eu_resident_cost_usd: sumBy(vendors, ([vendor, usd]) => (answersInEurope(vendor) ? usd : 0)),
        cost_per_call_usd: calls && cost / calls,
        cost_per_1k_tokens_usd: tokens && (cost / tokens) * 1_000,
      }),
      forecast: roundAmounts({
        daily_burn_usd: cost / days,
        projected_30d_usd: projected,
        projected_30d_eur: toEur(projected),
        will_exceed_budget: projected > (budgets.readState(account.id).hard_limit?.monthly ?? Infinity),
      }),
      recommendations: recommend(scope, cost),
      vendors: vendors.map(([vendor, usd]) => ({ vendor, cost_usd: roundUsd(usd) })),
      finops_sha256: sha256Hex(csv),
    };
    return { insights, csv };
  };
}
