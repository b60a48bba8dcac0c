/** The form of an account's own spending limits, in the web app and in the window. */

export const SPEND_LIMIT_FIELDS = [
  { field: "per_message_usd", label: "Per message" },
  { field: "per_day_usd", label: "Per day" },
  { field: "per_month_usd", label: "Per month" },
] as const;
export type SpendLimitField = (typeof SPEND_LIMIT_FIELDS)[number]["field"];

export const SPEND_LIMIT_RANGE = { min: 0.01, max: 10_000 };
