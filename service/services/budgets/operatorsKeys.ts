/**
 * What an account may spend on the operator's keys where no administrator has said anything about it: somebody whom the
 * operator hardly knows gets useful answers, and no large bill can come of it.
 */
import type { ServiceContext } from "../../context.ts";
import { isPublicOrigin } from "../../deployment.ts";
import { createAccounts } from "../accounts.ts";
import type { Cap } from "./budgetCaps.ts";
import { createEnvelopes } from "./budgetRules.ts";

export const KEYS_BUDGET = "CORVANE_VENDOR_KEYS_BUDGET";
const NO_LIMIT = "none";
/** US dollars a month. */
const USUAL = 10;

/** Undefined for a value that means nothing. */
export function readKeysBudget(value: string): number | null | undefined {
  if (value.trim().toLowerCase() === NO_LIMIT) return null;
  const amount = Number(value.trim() || Number.NaN);
  return amount >= 0 ? amount : undefined;
}

export function createOperatorsKeys({ config: { env, webOrigin }, use }: ServiceContext) {
  const [accounts, envelopes] = [use(createAccounts), use(createEnvelopes)];
  const usual = isPublicOrigin(webOrigin) ? USUAL : null;
  const chosen = readKeysBudget(env[KEYS_BUDGET] ?? "");
  const quota = chosen === undefined ? usual : chosen;
  return {
    /** Null where there is no limit. */
    monthlyUsd: quota,

    /** An administrator's budget for the account takes its place. */
    capOf(accountId: string): Cap[] {
      if (quota === null || accounts.isOperator(accounts.get(accountId))) return [];
      if (envelopes.listFor({ accountId }).some(({ scope }) => scope === "user")) return [];
      return [
        {
          id: "operators-keys",
          limit: "envelope",
          name: "Your monthly budget for the models that this service pays for",
          owner: { accountId, keySource: "shared" },
          period: "monthly",
          metric: "cost_usd",
          quota,
          warnAt: quota * 0.9,
          blockAt: quota,
        },
      ];
    },
  };
}
