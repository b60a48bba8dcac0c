/**
 * Two devices changed a vault's holders on their own, and one of the two control parts wins. What only the
 * losing side did is done again on top of it: its removals, and its additions that nobody removed.
 */
import { evaluateAclPolicy, requiresKeyRewrap } from "../acl-policy.ts";
import type { VaultHolder, VaultMeta } from "../types.ts";
import type { Opened } from "./access.ts";

export interface CarriedChanges {
  /** The winner's metadata with the additions; it still names the holders that are to be removed. */
  meta: VaultMeta;
  added: VaultHolder[];
  removedIds: string[];
}

const removalTimes = ({ removedHolders = [] }: VaultMeta) =>
  new Map(removedHolders.map(({ id, at }) => [id, at]));

/** Revocations that only the first copy knows of. */
function revokedOnlyIn(one: VaultMeta, other: VaultMeta) {
  const known = new Set(other.revoked?.map((entry) => JSON.stringify(entry)));
  return (one.revoked ?? []).filter((entry) => !known.has(JSON.stringify(entry)));
}

/** Whether the first copy has put the member out, unknown to the other. */
const hasRevoked = (one: VaultMeta, other: VaultMeta, memberId: string) =>
  !Object.hasOwn(one.policies, memberId) &&
  revokedOnlyIn(one, other).some((entry) => entry.memberId === memberId);

/** Nothing when the winner lacks nothing, or when this device may not change the holders under it. */
export function findCarriedChanges(winner: Opened, lost: VaultMeta, now: number): CarriedChanges | undefined {
  if (!evaluateAclPolicy(winner.policy, { action: "share", at: now }).allowed) return undefined;
  const won = winner.meta;
  const removedByWinner = removalTimes(won);
  const removedByLoser = removalTimes(lost);
  const policies = { ...lost.policies, ...won.policies };

  const added = lost.holders.filter(({ id, memberId, addedAt }) => {
    const policy = Object.hasOwn(policies, memberId) ? policies[memberId] : undefined;
    return (
      !won.holders.some((holder) => holder.id === id) &&
      addedAt > (removedByWinner.get(id) ?? -1) &&
      !hasRevoked(won, lost, memberId) &&
      !(policy && requiresKeyRewrap(policy, now))
    );
  });
  // A device that the loser removed and let in again stays, under its later time.
  const kept = won.holders.map((holder) => {
    const addedAt = lost.holders.find(({ id }) => id === holder.id)?.addedAt ?? 0;
    return removedByLoser.has(holder.id) && addedAt > holder.addedAt ? { ...holder, addedAt } : holder;
  });
  const removedIds = kept
    .filter(({ id }) => id !== winner.deviceId)
    .filter(
      ({ id, memberId, addedAt }) =>
        (removedByLoser.get(id) ?? -1) >= addedAt || hasRevoked(lost, won, memberId),
    )
    .map(({ id }) => id);

  // Also removals of devices that the winner never knew: a third copy would bring those back as additions.
  const removals = [...removedByLoser].filter(([id, at]) => at > (removedByWinner.get(id) ?? -1));
  const revocations = revokedOnlyIn(lost, won);
  if (added.length + removedIds.length + removals.length + revocations.length === 0) return undefined;

  const holders = [...kept, ...added];
  const removedHolders = [...new Map([...removedByWinner, ...removals])].map(([id, at]) => ({ id, at }));
  const revoked = [...(won.revoked ?? []), ...revocations];
  const newMembers = Object.entries(policies).filter(([id]) => added.some(({ memberId }) => memberId === id));
  const meta = {
    ...won,
    holders,
    policies: { ...won.policies, ...Object.fromEntries(newMembers) },
    ...(removedHolders.length > 0 && { removedHolders }),
    ...(revoked.length > 0 && { revoked }),
  };
  return { meta, added, removedIds };
}
