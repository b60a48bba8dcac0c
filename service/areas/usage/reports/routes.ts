/** Reports that an account hands on: by mail, as a FOCUS file, as a signed list of vendors. */

import { reportsApi } from "#common/api/usage/reports.ts";
import { formatFixedUsd } from "#common/figures.ts";
import { monthKey, startOfMonth } from "#common/periods.ts";
import { forbidden } from "../../../errors.ts";
import { CSV, fileReply } from "../../../files.ts";
import { isFromOtherSite } from "../../../guards.ts";
import { defineRoutes } from "../../../routes.ts";
import { createCallReports } from "../../../services/ledger/callReports.ts";
import { createSafetyEvents } from "../../../services/ledger/safetyEvents.ts";
import { createMailbox } from "../../../services/mailbox.ts";
import { createRateLimits } from "../../../services/rateLimits.ts";
import { createEuReport } from "./euReport.ts";
import { createInsights } from "./insights.ts";

export default defineRoutes(reportsApi, ({ config, now, use }) => {
  const [readInsights, readEuReport] = [use(createInsights), use(createEuReport)];
  const [reports, safetyEvents] = [use(createCallReports), use(createSafetyEvents)];
  const [mailbox, rateLimits] = [use(createMailbox), use(createRateLimits)];

  function describeMonth(accountId: string): string {
    // Both queries share this scope, so the costs and the protection counts cover the same
    // stretch, from the start of the month.
    const scope = { accountId, since: startOfMonth(now()) };
    const { calls, tokens, cost_usd } = reports.sum(scope, ["calls", "tokens", "cost_usd"]);
    const protection = safetyEvents.count(scope);
    return [
      `Calls: ${calls}`,
      `Tokens: ${tokens}`,
      `Cost: ${formatFixedUsd(cost_usd, 4, "en")}`,
      `Secrets redacted: ${protection.dlp_hits}`,
      `Personal info hidden: ${protection.pii_replacements}`,
      `Injection blocked: ${protection.injection_quarantines}`,
      `Policy blocks: ${protection.policy_blocks}`,
    ].join("\n");
  }

  return {
    "GET /v1/reports/usage": ({ account, c }) => {
      // The CSRF guard lets every GET pass, and this one sends a mail.
      if (isFromOtherSite(c, config.desktopOrigins)) throw forbidden("This page may not use the service.");
      // Taken after the check for other sites, so a page that is refused cannot use up the owner's
      // allowance, and before the mail, so that a request over the limit sends none. The account's
      // id in the name gives each account its own count.
      rateLimits.take(`usage report ${account.id}`, 5, 60);
      const subject = `Your Corvane usage in ${monthKey(now())}`;
      mailbox.sendToOwner(account.id, {
        subject,
        text: describeMonth(account.id),
        path: "/app/usage?tab=reports",
      });
      // The figures go out only by mail; the reply holds none of them.
      return {};
    },

    "GET /v1/finops/reports/finops-insights": ({ account, query: { from, format } }) => {
      // The file is built even when only the JSON is wanted, because finops_sha256 is its hash. A
      // client can thus fetch the JSON first and compare it with a file downloaded later, as long
      // as the calls in the period stay the same.
      const { insights, csv } = readInsights(account, from);
      if (!format) return insights;
      // The header repeats the hash of the body, so a download can be checked without a second
      // request for the JSON.
      return fileReply(`corvane-focus-finops-${from}.csv`, CSV, csv, {
        "X-Finops-Hash": insights.finops_sha256,
      });
    },

    "GET /v1/reports/eu-compliance": ({ account, query: { from, format } }) => {
      // Although this is a GET, it may write: the first report makes and stores the signing key.
      // The file needs no hash header, as it carries its signature in its last row, but the public
      // key to check it with comes only in the JSON form.
      const { report, csv } = readEuReport(account.id, from);
      return format ? fileReply(`corvane-eu-compliance-${from}.csv`, CSV, csv) : report;
    },
  };
});
