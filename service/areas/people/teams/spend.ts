/** What a team has spent this month, with its members under pseudonyms. */
import { createHmac } from "node:crypto";
import type { TeamSpendReport } from "#common/api/people/teams.ts";
import { roundUsd } from "#common/figures.ts";
import { startOfMonth } from "#common/periods.ts";
import { RIGHT_OF_ROLE } from "#node/people/members.ts";
import type { ServiceContext } from "../../../context.ts";
import { createAudit } from "../../../services/audit.ts";
import { createEncryption } from "../../../services/encryption.ts";
import { createCallReports } from "../../../services/ledger/callReports.ts";
import { createAccountPeople } from "../../../services/people.ts";

/**
 * The same object is returned for each account that manages no team, so callers must not change
 * it. The waste is null rather than 0, as in a month without calls.
 */
const NO_TEAM: TeamSpendReport = {
  team_name: null,
  total_cost_usd: 0,
  avg_per_seat_usd: 0,
  seat_count: 0,
  waste_estimate_usd: null,
  top_users: [],
};

export function createTeamSpend({ now, use }: ServiceContext) {
  const [reports, { teams, members }] = [use(createCallReports), use(createAccountPeople)];
  const audit = use(createAudit);
  // Made from the audit log's pseudonym, which stays the same when the account is deleted, and keyed, since
  // administrators can read that one.
  const secret = use(createEncryption).deriveSecret("team-spend");
  // The same account gets the same pseudonym in each report as long as the secret stays the same.
  // Twelve hex digits keep 48 bits of the digest.
  const pseudonymOf = (accountId: string) =>
    createHmac("sha256", secret).update(audit.actorOf(accountId)).digest("hex").slice(0, 12);

  return function reportTeamSpend(accountId: string): TeamSpendReport {
    // Only the first team in the list that the account may manage is reported, even if it manages
    // several.
    const team = teams.list(accountId).find(({ role }) => RIGHT_OF_ROLE[role] === "manage");
    if (!team) return NO_TEAM;
    const scope = { teamId: team.id, since: startOfMonth(now()) };
    const total = reports.sum(scope, ["cost_usd", "wasted_usd", "calls"]);
    // These are the ten costliest accounts at most, so in a larger team their costs can add up to
    // less than the total.
    const top = reports.group(scope, ["account_id"], ["cost_usd", "turns"], { top: "cost_usd", limit: 10 });
    // Seats are the present members, whether they made calls or not: 6 USD over 2 seats gives an
    // average of 3.
    const seats = members.of(team.id).length;
    return {
      team_name: team.name,
      total_cost_usd: roundUsd(total.cost_usd),
      avg_per_seat_usd: roundUsd(total.cost_usd / seats),
      seat_count: seats,
      waste_estimate_usd: total.calls > 0 ? roundUsd(total.wasted_usd) : null,
      top_users: top.map(({ account_id, cost_usd, turns }) => ({
        user_id_hash: pseudonymOf(account_id),
        cost_usd: roundUsd(cost_usd),
        messages: turns,
      })),
    };
  };
}
