/** What an account may spend on models. */
import { z } from "zod";
import { type Contract, reply } from "./contract.ts";

/** US dollars; null for no limit. An emptied field of a form arrives as an empty text. */
const limit = z.preprocess(
  (value) => (value === "" ? null : value),
  z.number("A spending limit is an amount in US dollars, or none.").min(0).nullable().default(null),
);

const spendLimits = z.object({
  per_message_usd: limit,
  per_day_usd: limit,
  per_month_usd: limit,
  /** Whether the owner may be asked to send a message all the same. */
  on_limit: z.enum(["ask", "block"]).default("ask"),
});
export type SpendLimits = z.output<typeof spendLimits>;

const limitsAndSpending = reply<SpendLimits & { spent_today_usd: number; spent_month_usd: number }>();

export const spendLimitsApi = {
  "GET /v1/account/spend-limits": { access: "account", reply: limitsAndSpending },
  "PUT /v1/account/spend-limits": { access: "account", body: spendLimits, reply: limitsAndSpending },
} satisfies Contract;
