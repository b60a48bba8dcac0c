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
/** Of a budget that an administrator has set for the whole team: else its members could ask nothing more. */
const SHARE = 0.2;
/** Of the same budget, for all of them together. */
const SHARE_OF_ALL = 0.5;

export function createTeamGuests({ config, use }: ServiceContext) {
  const [{ members }, envelopes] = [use(createAccountPeople), use(createEnvelopes)];
  const isPublic = isPublicOrigin(config.webOrigin);

  /** An administrator's budget for the account takes their place. */
  return function capsOf(accountId: string, teamId: string): Cap[] {
    const role = members.find(accountId, teamId)?.role;
    if (!isPublic || !role || RIGHT_OF_ROLE[role] !== "read") return [];
    const set = envelopes.listFor({ accountId, teamId });
    if (set.some(({ scope }) => scope === "user")) return [];
    const capOf = (id: string, period: Cap["period"], quota: number, isOfAll = false): Cap => ({
      id: `team-keys ${isOfAll ? "of all " : ""}${id}`,
      limit: "envelope",
      name: `The ${period} budget of a team's ${isOfAll ? "guests" : "guest"} on its keys`,
      owner: { ...(isOfAll ? { only: "ofReaders" } : { accountId }), teamId, keySource: "team" },
      period,
      metric: "cost_usd",
      quota,
      // What the others have asked is no matter of one guest's.
      warnAt: isOfAll ? null : quota * 0.9,
      blockAt: quota,
    });
    const binding = set.filter(({ on_breach }) => on_breach !== "warn");
    return [
      capOf(teamId, "monthly", QUOTA),
      ...binding.flatMap(({ id, period, cap_usd }) => [
        capOf(id, period, cap_usd * SHARE),
        capOf(id, period, cap_usd * SHARE_OF_ALL, true),
      ]),
    ];
  };
}
