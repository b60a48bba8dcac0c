/** Spending as a FOCUS 1.0 file (FinOps Open Cost and Usage Specification): one charge for each day, model and key. */

import { DAY_MS, startOfMonth } from "#common/periods.ts";
import { toCsv } from "../../../files.ts";
import type { CallGroup } from "../../../services/ledger/callReports.ts";

/**
 * These two lists shape both the query in insights.ts and the Charge type. Another key would split
 * the charges into finer rows, and toFocusCsv would have to write it out, or rows that differ only
 * in that key would look alike.
 */
export const CHARGE_KEYS = ["day", "vendor", "model", "key_source"] as const;
export const CHARGE_FIGURES = ["calls", "tokens_in", "tokens_out", "cost_usd"] as const;
export type Charge = CallGroup<(typeof CHARGE_KEYS)[number], (typeof CHARGE_FIGURES)[number]>;

/**
 * The names must match the fields that toFocusCsv sets on each row. ChargeClass is the one column
 * listed here for which it sets no field.
 */
const COLUMNS = [
  "BilledCost",
  "BillingAccountId",
  "BillingAccountName",
  "BillingCurrency",
  "BillingPeriodEnd",
  "BillingPeriodStart",
  "ChargeCategory",
  "ChargeClass",
  "ChargeDescription",
  "ChargePeriodEnd",
  "ChargePeriodStart",
  "ConsumedQuantity",
  "ConsumedUnit",
  "ContractedCost",
  "EffectiveCost",
  "InvoiceIssuerName",
  "ListCost",
  "PricingQuantity",
  "PricingUnit",
  "ProviderName",
  "PublisherName",
  "ServiceCategory",
  "ServiceName",
  "x_Calls",
  "x_InputTokens",
  "x_OutputTokens",
  "x_KeySource",
] as const;

/** FOCUS allows no milliseconds. */
const formatTime = (time: number) => new Date(time).toISOString().replace(/\.\d+Z$/, "Z");

/**
 * Each charge becomes one row, and its `day` must be the time at which that day starts, since the
 * charge period runs from there for DAY_MS. Both kinds of period end where the next one starts: a
 * charge in the middle of March has a billing period from 1 March to 1 April. Quantities join both
 * directions: 1,200 tokens in and 300 out are 1,500 consumed, and 1.5 in the pricing unit of a
 * thousand.
 */
export function toFocusCsv(account: { id: string; email: string }, charges: readonly Charge[]): string {
  const rows = charges.map(({ day, vendor, model, key_source, calls, tokens_in, tokens_out, cost_usd }) => ({
    // Calls are priced at the vendor's list price, so the four costs are one.
    BilledCost: cost_usd,
    ContractedCost: cost_usd,
    EffectiveCost: cost_usd,
    ListCost: cost_usd,
    BillingAccountId: account.id,
    BillingAccountName: account.email,
    BillingCurrency: "USD",
    BillingPeriodStart: formatTime(startOfMonth(day)),
    BillingPeriodEnd: formatTime(startOfMonth(day, 1)),
    ChargeCategory: "Usage",
    ChargeDescription: `Calls to ${model}`,
    ChargePeriodStart: formatTime(day),
    ChargePeriodEnd: formatTime(day + DAY_MS),
    ConsumedQuantity: tokens_in + tokens_out,
    ConsumedUnit: "Tokens",
    PricingQuantity: (tokens_in + tokens_out) / 1_000,
    PricingUnit: "1000 Tokens",
    InvoiceIssuerName: vendor,
    ProviderName: vendor,
    PublisherName: vendor,
    ServiceCategory: "AI and Machine Learning",
    ServiceName: model,
    x_Calls: calls,
    x_InputTokens: tokens_in,
    x_OutputTokens: tokens_out,
    x_KeySource: key_source,
  }));
  return toCsv(COLUMNS, rows);
}
