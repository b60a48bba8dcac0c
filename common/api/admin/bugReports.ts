/** What people report under "Ask Corvane", for the operator. */

import { type Contract, reply } from "../contract.ts";
import type { BugReport } from "../help.ts";

export interface ListedBugReport {
  readonly at: string;
  readonly email: string;
  readonly report: BugReport;
}

export const bugReportsApi = {
  /** The latest first. */
  "GET /v1/admin/bug-reports": {
    access: "operator",
    audit: "bug_reports.read",
    reply: reply<{ reports: ListedBugReport[] }>(),
  },
} satisfies Contract;
