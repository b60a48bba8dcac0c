/** How the usage pages write money in charts, and long ids. */
import { markEstimate, roundTo } from "#common/figures.ts";
import { VENDOR_IDS, type VendorId } from "#common/vendors.ts";
import { formatDollars } from "../../lib/format.ts";

/** Spread into a `Chart`: four decimals in the tooltip, short amounts on the axis. */
export const DOLLAR_CHART = {
  formatValue: (value: number) => formatDollars(value),
  formatTick: (value: number) =>
    formatDollars(value, [2, 3].find((decimals) => roundTo(value, decimals) === roundTo(value, 4)) ?? 4),
};

/** Gives a vendor the same colour and hatching in every chart. */
export function lookOfVendor(vendor: string): number {
  const place = VENDOR_IDS.indexOf(vendor as VendorId);
  return place < 0 ? VENDOR_IDS.length : place;
}

/** What the chosen models cost less than one large model would have. The usage statistics explain it. */
export const ROUTING_SAVINGS = "Routing savings";
/** What was left out, sent once or read from a vendor's cache. The page "Savings" explains it. */
export const CONTEXT_SAVINGS = "Context savings";

/** What calls have cost. Those of models without a known price are estimates, and long ago counted as nothing. */
export const formatSpent = (dollars: number | null | undefined, isPriceUnknown: boolean): string =>
  isPriceUnknown && !dollars ? "Price unknown" : markEstimate(formatDollars(dollars), isPriceUnknown);

/** The first eight characters of an id, always followed by "…". */
export const shortenId = (id: string | undefined): string => `${(id || "—").slice(0, 8)}…`;
