/** Bug reports for the operator, also where the service has no local page. */
import { bugReportsApi } from "#common/api/admin/bugReports.ts";
import { isoDate } from "#node/commands.ts";
import { defineRoutes } from "../../../routes.ts";
import { createBugReports } from "../../../services/bugReports.ts";

export default defineRoutes(bugReportsApi, ({ use }) => {
  const bugReports = use(createBugReports);
  return {
    "GET /v1/admin/bug-reports": () => ({
      reports: bugReports.listLatest().map(({ at, email, report }) => ({ at: isoDate(at), email, report })),
    }),
  };
});
