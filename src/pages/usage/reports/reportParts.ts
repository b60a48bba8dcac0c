/** What the panels of the reports page share. */

export const REPORT_FAILURE = "Failed to load data";
export const REPORT_WINDOWS = ["7d", "30d", "90d", "365d"] as const;
