/** The form of an account's own spending limits, in the web app and in the window. */

export const SPEND_LIMIT_FIELDS = [
  { field: "per_message_usd", label: "Per message" },
  { field: "per_day_usd", label: "Per day" },
  { field: "per_month_usd", label: "Per month" },
] as const;
export type SpendLimitField = (typeof SPEND_LIMIT_FIELDS)[number]["field"];

/** Null is no limit. */
export function parseSpendAmount(text: unknown): { value: number | null } | { error: string } {
  const amount = String(text ?? "")
    .trim()
    .replace(/^\$/, "");
  if (amount === "") return { value: null };
  if (!/^\d+(\.\d{1,4})?$/.test(amount)) return { error: "Enter an amount with at most 4 decimals." };
  const value = Number(amount);
  if (value < 0.01 || value > 10_000) return { error: "Enter an amount from $0.01 to $10,000." };
  return { value };
}
