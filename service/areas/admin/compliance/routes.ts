/** This month's protections across all accounts, and the export of safety events. */
import { complianceApi } from "#common/api/admin/compliance.ts";
import { readPeriod, startOfMonth } from "#common/periods.ts";
import { isoDate } from "#node/commands.ts";
import { CSV, fileReply, JSON_LINES, toCsv, toJsonLines } from "../../../files.ts";
import { defineRoutes } from "../../../routes.ts";
import { createArtifacts } from "../../../services/artifacts/artifacts.ts";
import { createSafetyEvents } from "../../../services/ledger/safetyEvents.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { createTeamSettings } from "../../../services/teams/teamSettings.ts";
import { COMPLIANCE_COLUMNS, createComplianceEvents } from "./complianceEvents.ts";

export default defineRoutes(complianceApi, ({ now, use }) => {
  const [safetyEvents, listEvents] = [use(createSafetyEvents), use(createComplianceEvents)];
  const [{ teams }, teamSettings, artifacts] = [
    use(createAccountPeople),
    use(createTeamSettings),
    use(createArtifacts),
  ];
  return {
    "GET /v1/admin/analytics/policy-compliance": ({ account }) => {
      const [team] = teams.list(account.id);
      const month = safetyEvents.count({ since: startOfMonth(now()) });
      return {
        redaction_hits_month: month.dlp_hits + month.pii_replacements,
        injection_quarantines_month: month.injection_quarantines,
        policy_blocks_month: month.policy_blocks,
        policy_templates: artifacts.listEnabled(account.id, "policy").map(({ name }) => name),
        locked_fields: team ? { ...teamSettings.lockedFields.read(team.id) } : {},
        last_updated: isoDate(now()),
      };
    },

    "GET /admin/analytics/compliance-export": async ({ query: { format, days, quarter, regulation } }) => {
      const events = await listEvents(regulation, readPeriod(quarter ?? days, now()));
      const period = quarter ? quarter.toLowerCase() : `${days}d`;
      const name = `compliance-export-${regulation.toLowerCase()}-${period}.${format}`;
      if (format === "csv") return fileReply(name, CSV, toCsv(COMPLIANCE_COLUMNS, events));
      if (format === "jsonl") return fileReply(name, JSON_LINES, toJsonLines(events));
      return fileReply(
        name,
        "application/json",
        JSON.stringify({ regulation, ...(quarter ? { quarter } : { days }), events }, null, 2),
      );
    },
  };
});
