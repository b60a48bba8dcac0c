/** The actions of a rule that tell somebody. They name the rule, and never a word of the turn. */
import type { Artifact } from "#common/api/artifacts.ts";
import { HOUR_MS } from "#common/periods.ts";
import { RIGHT_OF_ROLE } from "#node/people/members.ts";
import type { ServiceContext } from "../../../context.ts";
import { createAccounts } from "../../accounts.ts";
import type { Action } from "../../artifacts/policy.ts";
import { createAudit } from "../../audit.ts";
import { createCalls } from "../../ledger/calls.ts";
import { createNotifications } from "../../notifications/notifications.ts";
import { createAccountPeople } from "../../people.ts";
import type { Turn } from "../types.ts";

export function createRuleAlerts({ db, now, use }: ServiceContext) {
  const [accounts, audit, notifications] = [use(createAccounts), use(createAudit), use(createNotifications)];
  const [calls, { members }] = [use(createCalls), use(createAccountPeople)];
  const selectServiceAdmins = db.prepare<[], string>("SELECT id FROM accounts WHERE is_admin = 1").pluck();

  /** The administrators, leads and parents of the account's teams. */
  const listTeamAdmins = (accountId: string): string[] =>
    members
      .spacesOf(accountId)
      .filter(({ teamType }) => teamType !== null)
      .flatMap(({ id }) => members.of(id))
      .flatMap(({ id, role }) => (RIGHT_OF_ROLE[role] === "manage" ? id : []));

  function listRecipients(accountId: string, { type, value }: Action): string[] {
    const [teamAdmins, serviceAdmins] = [listTeamAdmins(accountId), selectServiceAdmins.all()];
    if (type === "escalate") return teamAdmins.length > 0 ? teamAdmins : serviceAdmins;
    // A policy may come from a stranger, so the address that it names must be one of the account's own people.
    const named = accounts.find(value)?.id;
    return [named && [...teamAdmins, ...serviceAdmins].includes(named) ? named : accountId];
  }

  function alert({ accountId, privacyMode }: Turn, policy: Artifact, action: Action): void {
    if (action.type === "log")
      audit.append({
        accountId,
        kind: "flagged_event",
        action: ["medium", "high"].includes(action.value) ? action.value : "low",
        privacyMode,
      });
    if (action.type !== "notify_email" && action.type !== "escalate") return;
    const kind = action.type === "escalate" && action.value !== "email" ? "rule_escalation" : "rule_alert";
    const { name, email } = accounts.get(accountId);
    for (const recipient of listRecipients(accountId, action))
      notifications.notify(recipient, {
        kind,
        senderId: accountId,
        title: `The rule "${policy.name}" matched`,
        body: `It matched in a conversation of ${recipient === accountId ? "yours" : (name ?? email)}. Further matches within this hour are not reported.`,
        onceKey: `${kind} ${policy.id} ${Math.floor(now() / HOUR_MS)}`,
      });
  }

  /** A block is a row of its own, without a model or a cost, so that the reports count it. */
  function bookBlock({ accountId, teamId, projectId, purpose, privacyMode }: Turn): void {
    const blocked = { accountId, privacyMode, status: "policy-blocked" } as const;
    const nothing = { vendor: "", modelId: "", inputTokens: 0, outputTokens: 0, costUsd: 0, latencyMs: 0 };
    calls.book({ ...blocked, ...nothing, teamId, projectId, purpose, keySource: "own" });
    audit.append({ ...blocked, kind: "model_call" });
  }

  return { alert, bookBlock };
}
