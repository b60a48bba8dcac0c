/**
 * What somebody may spend on a team's keys who only reads there, such as an external: the team hardly knows them, and its
 * lead need not run the service.
 */
import { RIGHT_OF_ROLE } from "#node/people/members.ts";
import type { ServiceContext } from "../../context.ts";
import { isPublicOrigin } from "../../deployment.ts";
import { createAccountPeople } from "../people.ts";
import type { Cap } from "./budgetCaps.ts";
import { createEnvelopes } from "./budgetRules.ts";

/** US dollars a month, as much as a whiteboard's guest usually may. */
const QUOTA = 10;

export function createTeamGuests({ config, use }: ServiceContext) {
  const [{ members }, envelopes] = [use(createAccountPeople), use(createEnvelopes)];
  const isPublic = isPublicOrigin(config.webOrigin);

  /** An administrator's budget for the account takes its place. */
  return function capsOf(accountId: string, teamId: string): Cap[] {
    const role = members.find(accountId, teamId)?.role;
    if (!isPublic || !role || RIGHT_OF_ROLE[role] !== "read") return [];
    if (envelopes.listFor({ accountId }).some(({ scope }) => scope === "user")) return [];
    return [
      {
        id: `team-keys ${teamId}`,
        limit: "envelope",
        name: "The monthly budget of a team's guest on its keys",
        owner: { accountId, teamId, keySource: "team" },
        period: "monthly",
        metric: "cost_usd",
        quota: QUOTA,
        warnAt: QUOTA * 0.9,
        blockAt: QUOTA,
      },
    ];
  };
}
