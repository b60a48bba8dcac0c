/**
 * What an account may spend on the operator's keys where no administrator has said anything about it: somebody whom the
 * operator hardly knows gets useful answers, and no large bill can come of it.
 */

import { startOfMonth } from "#common/periods.ts";
import type { ServiceContext } from "../../context.ts";
import { isPublicOrigin } from "../../deployment.ts";
import { createAccountRemoval } from "../accountRemoval.ts";
import { createAccounts } from "../accounts.ts";
import { createCalls } from "../ledger/calls.ts";
import { createRecords } from "../records.ts";
import type { Cap } from "./budgetCaps.ts";
import { createEnvelopes } from "./budgetRules.ts";

export const KEYS_BUDGET = "CORVANE_VENDOR_KEYS_BUDGET";
const NO_LIMIT = "none";
/** US dollars a month. */
const USUAL = 10;

/** Undefined for a value that means nothing. */
export function readKeysBudget(value: string): number | null | undefined {
  if (value.trim().toLowerCase() === NO_LIMIT) return null;
  const amount = Number(value.trim() || Number.NaN);
  return amount >= 0 ? amount : undefined;
}

/** Anybody can invite made-up addresses of their own. All together have as much as so many accounts. */
const PARTY_SHARES = 5;
/** What those had spent whose accounts have ended, by the month: else they could come back for more. */
const GONE = "spent-by-removed-guests";
type Gone = { readonly since: number; readonly usd: number };

export function createOperatorsKeys({ config: { env, webOrigin }, db, now, use }: ServiceContext) {
  const [accounts, envelopes, records] = [use(createAccounts), use(createEnvelopes), use(createRecords)];
  use(createCalls);
  const sumOfParty = db
    .prepare<[string, number], number>(
      `WITH RECURSIVE party (id) AS (SELECT ? UNION SELECT accounts.id FROM accounts JOIN party ON invited_by = party.id)
       SELECT total(cost_usd) FROM party JOIN calls ON account_id = party.id
       WHERE at >= ? AND key_source = 'shared'
         AND NOT EXISTS (SELECT 1 FROM budget_envelopes WHERE budget_envelopes.account_id = party.id)`,
    )
    .pluck();
  const sumOfOne = db
    .prepare<[string, number], number>(
      "SELECT total(cost_usd) FROM calls WHERE account_id = ? AND at >= ? AND key_source = 'shared'",
    )
    .pluck();
  function readGone(hostId: string, since: number): number {
    const gone = records.find<Gone>(hostId, GONE);
    return gone?.since === since ? gone.usd : 0;
  }
  const selectGuest = db
    .prepare<[string], string>("SELECT id FROM accounts WHERE invited_by = ? ORDER BY rowid LIMIT 1")
    .pluck();
  // The heir of a party's first takes that place.
  const passOnGuests = db.prepare(
    "UPDATE accounts SET invited_by = nullif($heir, id) WHERE invited_by = $id",
  );
  const letGo = db.prepare("UPDATE accounts SET invited_by = NULL WHERE id = ?");
  // Whoever is left stays together, and what was spent stays spent. It counts once: an interrupted removal begins anew, and
  // by then the account is alone.
  const leaveParty = db.transaction((id: string) => {
    const account = accounts.get(id);
    const [hostId, since] = [accounts.findHost(id), startOfMonth(now())];
    const heir = hostId === id ? selectGuest.get(id) : account.invited_by;
    if (accounts.isOperator(account) || !heir) return;
    const usd = readGone(hostId, since) + (sumOfOne.get(id, since) ?? 0);
    passOnGuests.run({ id, heir });
    letGo.run(id);
    records.put(hostId === id ? heir : hostId, GONE, { since, usd } satisfies Gone);
  });
  use(createAccountRemoval).onRemoval(leaveParty);
  const usual = isPublicOrigin(webOrigin) ? USUAL : null;
  const chosen = readKeysBudget(env[KEYS_BUDGET] ?? "");
  const hasKeys = Object.entries(env).some(([name, key]) => name.startsWith("CORVANE_VENDOR_KEY_") && key);
  const quota = !hasKeys ? null : chosen === undefined ? usual : chosen;
  return {
    /** Null where there is no limit, or no key. */
    monthlyUsd: quota,

    isOfParty: (hostId: string, accountId: string): boolean => accounts.findHost(accountId) === hostId,
    sumOfParty: (hostId: string, since: number): number =>
      (sumOfParty.get(hostId, since) ?? 0) + readGone(hostId, since),

    /** The account's own, and the one that it shares. An administrator's budget for the account takes their place. */
    capsOf(accountId: string): Cap[] {
      if (quota === null || accounts.isOperator(accounts.get(accountId))) return [];
      if (envelopes.listFor({ accountId }).some(({ scope }) => scope === "user")) return [];
      const capOf = (name: string, amount: number, owner: Cap["owner"]): Cap => ({
        id: `operators-keys ${amount}`,
        limit: "envelope",
        name: `${name} for the models that this service pays for`,
        owner: { ...owner, keySource: "shared" },
        period: "monthly",
        metric: "cost_usd",
        quota: amount,
        warnAt: amount * 0.9,
        blockAt: amount,
      });
      const host = { hostId: accounts.findHost(accountId) };
      return [
        capOf("Your monthly budget", quota, { accountId }),
        capOf("The monthly budget of all who were invited with you", quota * PARTY_SHARES, host),
      ];
    },
  };
}
