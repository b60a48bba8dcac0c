/**
 * The rules that hold for an account at the moment: those of the enabled policies whose conditions it meets, in order.
 * While a team locks "Apply team policy", the policies of its owner hold for its members too.
 */
import type { Artifact } from "#common/api/artifacts.ts";
import { DAY_MS } from "#common/periods.ts";
import type { ServiceContext } from "../../../context.ts";
import { createAccounts } from "../../accounts.ts";
import { createArtifacts } from "../../artifacts/artifacts.ts";
import { type ConditionType, type Phase, type Rule, readPolicy } from "../../artifacts/policy.ts";
import { readRedactionPattern } from "../../artifacts/redactionPattern.ts";
import { createReport } from "../../artifacts/report.ts";
import { createAccountPeople } from "../../people.ts";
import { createTeamSettings } from "../../teams/teamSettings.ts";

export interface ActiveRule extends Rule {
  readonly policy: Artifact;
  /** False for a rule of a team's owner, which the account can't open. */
  readonly isOwn: boolean;
  readonly ownerId: string;
  /** Of the team for which somebody else's rule holds. */
  readonly teamTitle?: string | undefined;
  readonly phases: readonly Phase[];
}

const YEAR_MS = 365.2425 * DAY_MS;

/** A redaction pattern hides what it finds before it leaves. One that cannot run was refused when it was saved. */
function toPatternRule(ownerId: string, policy: Artifact): ActiveRule[] {
  const { regex, replacement, problem } = readRedactionPattern(policy.body);
  if (problem) return [];
  const trigger = { type: "pattern", regex } as const;
  const actions = [{ type: "redact", value: replacement }] as const;
  return [{ trigger, actions, policy, isOwn: true, ownerId, phases: ["pre"] }];
}

/** Of a team's owner: it may hide words in the members' texts and lead away from a subject, but never put words there. */
const withoutWords = (rule: Rule): Rule => ({
  ...rule,
  actions: rule.actions.map((action) =>
    action.type === "redact" || action.type === "redirect" ? { ...action, value: "" } : action,
  ),
});

export function createActiveRules({ now, use }: ServiceContext) {
  const [accounts, artifacts, { members }] = [
    use(createAccounts),
    use(createArtifacts),
    use(createAccountPeople),
  ];
  const teamSettings = use(createTeamSettings);

  function listPolicies(accountId: string): Pick<ActiveRule, "policy" | "isOwn" | "ownerId" | "teamTitle">[] {
    const teamTitles = new Map<string, string | undefined>();
    for (const { ownerId, title, locks } of teamSettings.listBindingLocks(accountId))
      if (locks.apply_policy) teamTitles.set(ownerId, title);
    return [...teamTitles.set(accountId, undefined)].flatMap(([ownerId, teamTitle]) =>
      artifacts
        .listEnabled(ownerId, "policy")
        .map((policy) => ({ policy, isOwn: ownerId === accountId, ownerId, teamTitle })),
    );
  }

  function describeAccount(accountId: string): Record<ConditionType, string> {
    const { is_child, date_of_birth } = accounts.get(accountId);
    const age = date_of_birth ? (now() - Date.parse(date_of_birth)) / YEAR_MS : undefined;
    const presetByAge = age === undefined ? undefined : age < 13 ? "child" : age < 18 ? "teen" : "adult";
    const type = is_child ? "child" : "adult";
    return {
      account_type: type,
      user_age_preset: presetByAge ?? type,
      // The service sells no plans: an account is in a team, or it is free.
      user_plan: members.spacesOf(accountId).some(({ teamType }) => teamType !== null) ? "team" : "free",
    };
  }

  return function listActiveRules(accountId: string): ActiveRule[] {
    const patterns = artifacts
      .listEnabled(accountId, "redaction-pattern")
      .flatMap((pattern) => toPatternRule(accountId, pattern));
    const policies = listPolicies(accountId);
    if (policies.length === 0) return patterns;
    const facts = describeAccount(accountId);
    const rules = policies.flatMap(({ policy, ...owner }) => {
      const { conditions, phases, rules } = readPolicy(policy.body, createReport());
      if (!conditions.every(({ type, value }) => facts[type] === value)) return [];
      return rules.map((rule) => ({
        ...(owner.isOwn ? rule : withoutWords(rule)),
        ...{ ...owner, policy, phases },
      }));
    });
    return [...rules, ...patterns];
  };
}
