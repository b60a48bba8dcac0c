/**
 * What an account may spend on the operator's keys where no administrator has said anything about it: somebody whom the
 * operator hardly knows gets useful answers, and no large bill can come of it.
 */

import { sumBy } from "#common/figures.ts";
import { startOfMonth } from "#common/periods.ts";
import type { ServiceContext } from "../../context.ts";
import { isPublicOrigin } from "../../deployment.ts";
import { createAccountRemoval } from "../accountRemoval.ts";
import { createAccounts } from "../accounts.ts";
import { createCalls } from "../ledger/calls.ts";
import { createRecords } from "../records.ts";
import type { Cap, Party } from "./budgetCaps.ts";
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

/**
 * Anybody can invite made-up addresses of their own. All whom somebody lets in have as much together as so many accounts,
 * and those whom one of them lets in share that one's: nobody gets more, or uses up what colleagues have.
 */
const PARTY_SHARES = 5;
/** What those had spent whose accounts have ended, by the month: else they could come back for more. */
const GONE = "spent-by-removed-guests";
interface Gone {
  readonly since: number;
  readonly usd: number;
  /** Whether this account stands in the place of one that has ended, and has spent what that one had. */
  readonly isHeir: boolean;
}

export function createOperatorsKeys({ config: { env, webOrigin }, db, now, use }: ServiceContext) {
  const [accounts, envelopes, records] = [use(createAccounts), use(createEnvelopes), use(createRecords)];
  use(createCalls);
  /** Each of them with the one whom the host has let in, or who is it. */
  const PARTY = `WITH RECURSIVE party (id, guest) AS (
    SELECT id, id FROM accounts WHERE invited_by = $hostId
    UNION SELECT accounts.id, guest FROM accounts JOIN party ON invited_by = party.id)`;
  const sumGuests = db.prepare<[object], { guest: string; usd: number }>(
    `${PARTY} SELECT guest, total(cost_usd) AS usd FROM party JOIN calls ON account_id = party.id
     WHERE at >= $since AND key_source = 'shared'
       AND NOT EXISTS (SELECT 1 FROM budget_envelopes WHERE budget_envelopes.account_id = party.id)
     GROUP BY guest`,
  );
  const selectHeirs = db.prepare<[object], { guest: string; id: string }>(
    `${PARTY} SELECT guest, party.id FROM party JOIN records ON account_id = party.id WHERE kind = '${GONE}'`,
  );
  const sumOfOne = db
    .prepare<[string, number], number>(
      "SELECT total(cost_usd) FROM calls WHERE account_id = ? AND at >= ? AND key_source = 'shared'",
    )
    .pluck();
  function readGone(accountId: string, since: number): Gone {
    const gone = records.find<Gone>(accountId, GONE);
    return gone?.since === since ? gone : { since, usd: 0, isHeir: false };
  }
  const selectGuest = db
    .prepare<[string], string>("SELECT id FROM accounts WHERE invited_by = ? ORDER BY rowid LIMIT 1")
    .pluck();
  const passOnGuests = db.prepare(
    "UPDATE accounts SET invited_by = iif(id = $heir, $inviter, $heir) WHERE invited_by = $id",
  );
  const letGo = db.prepare("UPDATE accounts SET invited_by = NULL WHERE id = ?");
  // Whoever is left stays together, and what was spent stays spent. It counts once: an interrupted removal begins anew, and
  // by then the account is alone.
  const leaveParty = db.transaction((id: string) => {
    const [account, since] = [accounts.get(id), startOfMonth(now())];
    const [, host] = accounts.listInviters(id);
    // One of the guests takes the place among those above, so that all of them still count as one there.
    const guest = selectGuest.get(id);
    const heir = guest ?? host;
    if (accounts.isOperator(account) || !heir) return;
    const known = readGone(heir, since);
    const usd = known.usd + readGone(id, since).usd + (sumOfOne.get(id, since) ?? 0);
    passOnGuests.run({ id, heir, inviter: account.invited_by });
    letGo.run(id);
    records.put(heir, GONE, { ...known, usd, isHeir: known.isHeir || guest !== undefined });
  });
  use(createAccountRemoval).onRemoval(leaveParty);
  const usual = isPublicOrigin(webOrigin) ? USUAL : null;
  const chosen = readKeysBudget(env[KEYS_BUDGET] ?? "");
  const hasKeys = Object.entries(env).some(([name, key]) => name.startsWith("CORVANE_VENDOR_KEY_") && key);
  const quota = !hasKeys ? null : chosen === undefined ? usual : chosen;
  return {
    /** Null where there is no limit, or no key. */
    monthlyUsd: quota,

    isOfParty({ hostId, guestId }: Party, accountId: string): boolean {
      const [host, guest] = accounts.listInviters(accountId).reverse();
      return host === hostId && guest !== undefined && (guestId === undefined || guest === guestId);
    },
    sumOfParty({ hostId, guestId }: Party, since: number): number {
      const sums = new Map(sumGuests.all({ hostId, since }).map(({ guest, usd }) => [guest, usd]));
      for (const { guest, id } of selectHeirs.all({ hostId }))
        sums.set(guest, (sums.get(guest) ?? 0) + readGone(id, since).usd);
      if (guestId !== undefined) return sums.get(guestId) ?? 0;
      return sumBy([...sums.values()], (usd) => Math.min(usd, quota ?? usd)) + readGone(hostId, since).usd;
    },

    /** The account's own, and the one that it shares. An administrator's budget for the account takes their place. */
    capsOf(accountId: string): Cap[] {
      if (quota === null || accounts.isOperator(accounts.get(accountId))) return [];
      if (envelopes.listFor({ accountId }).some(({ scope }) => scope === "user")) return [];
      const capOf = (name: string, amount: number, owner: Cap["owner"]): Cap => ({
        id: `operators-keys ${owner.party?.guestId ? "shared" : amount}`,
        limit: "envelope",
        name: `${name} for the models that this service pays for`,
        owner: { ...owner, keySource: "shared" },
        period: "monthly",
        metric: "cost_usd",
        quota: amount,
        warnAt: amount * 0.9,
        blockAt: amount,
      });
      const own = capOf("Your monthly budget", quota, { accountId });
      const [hostId = accountId, guestId] = accounts.listInviters(accountId).reverse();
      const { isHeir } = readGone(accountId, startOfMonth(now()));
      const isHost = guestId === undefined;
      const all = capOf("The monthly budget of all who were invited with you", quota * PARTY_SHARES, {
        party: { hostId },
      });
      const withInviter = capOf("The monthly budget that you share with whoever invited you", quota, {
        party: { hostId, guestId },
      });
      const sharesOne = !isHost && (isHeir || guestId !== accountId);
      return [own, ...(sharesOne ? [withInviter] : []), ...(!isHost || isHeir ? [all] : [])];
    },
  };
}
