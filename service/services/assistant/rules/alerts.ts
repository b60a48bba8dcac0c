/** The actions of a rule that tell somebody. They name the rule, and never a word of the turn. */
import { HOUR_MS } from "#common/periods.ts";
import { noteUse } from "#node/errors.ts";
import { RIGHT_OF_ROLE } from "#node/people/members.ts";
import type { ServiceContext } from "../../../context.ts";
import { createAccounts } from "../../accounts.ts";
import type { Action } from "../../artifacts/policy.ts";
import { createAudit } from "../../audit.ts";
import { createCalls } from "../../ledger/calls.ts";
import { createNotifications } from "../../notifications/notifications.ts";
import { createAccountPeople } from "../../people.ts";
import { plainWords } from "../../plainWords.ts";
import { createRateLimits } from "../../rateLimits.ts";
import type { Turn } from "../types.ts";
import type { ActiveRule } from "./activeRules.ts";

const HOUR_MINUTES = 60;

export function createRuleAlerts({ now, use }: ServiceContext) {
  const [accounts, audit, notifications] = [use(createAccounts), use(createAudit), use(createNotifications)];
  const [calls, { members }, limits] = [use(createCalls), use(createAccountPeople), use(createRateLimits)];

  /** The administrators, leads and parents of each of the account's teams, the last one that was joined first. */
  const listTeams = (accountId: string) =>
    members
      .spacesOf(accountId)
      .filter(({ teamType }) => teamType !== null)
      .map(({ id, ownerId }) => ({
        ownerId,
        admins: members
          .of(id)
          .flatMap((member) => (RIGHT_OF_ROLE[member.role] === "manage" ? member.id : [])),
      }));

  /**
   * The rule of a team's owner is that team's matter. One's own goes to the team of longest standing: whoever invites
   * somebody later hears nothing of what their chats are about.
   */
  function listSuperiors(accountId: string, ownerId: string): string[] {
    const teams = listTeams(accountId);
    if (ownerId !== accountId) return teams.flatMap((team) => (team.ownerId === ownerId ? team.admins : []));
    return teams.at(-1)?.admins ?? [];
  }

  function listRecipients(accountId: string, ownerId: string, { type, value }: Action): string[] {
    if (type === "escalate") {
      const superiors = listSuperiors(accountId, ownerId);
      return superiors.length > 0 ? superiors : accounts.listAdministrators().map(({ id }) => id);
    }
    const teamAdmins = listTeams(accountId).flatMap(({ admins }) => admins);
    // A policy may come from a stranger, so the address that it names must be one of the account's own people.
    const named = accounts.find(value);
    return [named && (accounts.isAdmin(named) || teamAdmins.includes(named.id)) ? named.id : accountId];
  }

  function alert(
    { accountId, privacyMode, isOnlyPlanned }: Turn,
    { policy, ownerId }: ActiveRule,
    action: Action,
  ): void {
    if (isOnlyPlanned) return;
    if (action.type === "log")
      audit.append({
        accountId,
        kind: "flagged_event",
        action: ["medium", "high"].includes(action.value) ? action.value : "low",
        privacyMode,
      });
    if (action.type !== "notify_email" && action.type !== "escalate") return;
    const kind = action.type === "escalate" && action.value !== "email" ? "rule_escalation" : "rule_alert";
    function nameOf(id: string): string {
      const { name, email } = accounts.get(id);
      // To whoever asked, the mail counts as their own, and the rule's owner has chosen this word in it.
      return plainWords(name ?? email, { address: email });
    }
    /**
     * What is told once an hour. A colleague's match is another one. Of somebody's own rules others hear once: a thousand would
     * push all else out of their notices.
     */
    function matchFor(recipient: string): string {
      if (ownerId !== accountId) return `${policy.id} ${accountId}`;
      return recipient === accountId ? policy.id : accountId;
    }
    const hour = Math.floor(now() / HOUR_MS);
    for (const recipient of listRecipients(accountId, ownerId, action))
      notifications.notify(recipient, {
        kind,
        // It names them, so it goes with their account.
        senderId: accountId,
        title: `The rule "${ownerId === accountId ? policy.name : plainWords(policy.name)}" matched`,
        body: [
          // By the address, as their team lists them: with a name they could lay it at a colleague's door.
          `It matched in a conversation of ${recipient === accountId ? "yours" : accounts.get(accountId).email}.`,
          recipient !== ownerId && ownerId !== accountId && `${nameOf(ownerId)} has made it.`,
          "Further matches within this hour are not reported.",
        ]
          .filter(Boolean)
          .join(" "),
        onceKey: `${kind} ${matchFor(recipient)} ${hour}`,
        // A team's owner may have hundreds of rules, and must not use up the mails of whoever asked. The first notice of an
        // hour is always a new one, so that no repeated match takes its mail.
        isWithoutMail:
          ownerId !== accountId &&
          limits.count(
            `${kind} of ${ownerId} about ${accountId} to ${recipient} in ${hour}`,
            1,
            HOUR_MINUTES,
          ) !== undefined,
      });
  }

  /** A block is a row of its own, without a model or a cost, so that the reports count it. */
  function bookBlock({ accountId, teamId, projectId, purpose, privacyMode, isOnlyPlanned }: Turn): void {
    if (isOnlyPlanned) return;
    const blocked = { accountId, privacyMode, status: "policy-blocked" } as const;
    const nothing = { vendor: "", modelId: "", inputTokens: 0, outputTokens: 0, costUsd: 0, latencyMs: 0 };
    calls.book({ ...blocked, ...nothing, teamId, projectId, purpose, keySource: "own" });
    audit.append({ ...blocked, kind: "model_call" });
  }

  return {
    // A full disk keeps no question from its answer, and no refusal from its reason.
    alert: (...told: Parameters<typeof alert>): void => void noteUse(() => alert(...told)),
    bookBlock: (turn: Turn): void => void noteUse(() => bookBlock(turn)),
  };
}
