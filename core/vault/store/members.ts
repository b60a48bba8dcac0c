/** Who holds a vault's key and what its members may do. Whoever is taken out loses the key with it. */
import { sha256Hex } from "#node/sha256Hex.ts";
import { evaluateAclPolicy, requiresKeyRewrap, validateAclPolicy } from "../acl-policy.ts";
import { VaultError } from "../errors.ts";
import type { AclPolicy, NewHolder, VaultChangeEvent, VaultHolder, VaultMeta, VaultStore } from "../types.ts";
import { type Opened, revised } from "./access.ts";
import type { StoreParts } from "./parts.ts";
import { rotate, withoutHolders, withoutMembers } from "./rotation.ts";

/**
 * The part of the store that reads and changes holders and members. Two write paths serve it:
 * changeControl goes through access.edit and supplies a new control part only, while removals and
 * rotateKey go through access.rewrite and call rotate.
 */
type MemberOperations = Pick<
  VaultStore,
  | "getHolders"
  | "renameOwnHolder"
  | "addHolder"
  | "removeHolder"
  | "rotateKey"
  | "listMembers"
  | "inviteMember"
  | "setMemberPolicy"
  | "removeMember"
  | "sweepExpired"
  | "sweepAllExpired"
>;

/**
 * The latest moment a JavaScript Date can hold. Asking who has ended by then finds everyone whose
 * membership ends at some time.
 */
const LAST_DATE_MS = 8.64e15;

export function createMemberOperations({ access, files, device, clock }: StoreParts): MemberOperations {
  // Looks at own keys only, since a member id such as "constructor" would otherwise find something
  // inherited from Object.prototype.
  const policyOf = ({ policies }: VaultMeta, memberId: string) =>
    Object.hasOwn(policies, memberId) ? policies[memberId] : undefined;

  // Members whose policy has run out by the given moment, which is now unless the caller names
  // another.
  const ended = ({ policies }: VaultMeta, at = clock()) =>
    Object.keys(policies).filter((memberId) => requiresKeyRewrap(policies[memberId] as AclPolicy, at));

  /** Takes a device in. The clock may lag behind that of the device which removed it earlier. */
  function newHolder(meta: VaultMeta, memberId: string, holder: NewHolder): VaultHolder {
    const { id, label, publicKey, kemPublicKey } = holder;
    if (meta.holders.some((known) => known.id === id)) throw new VaultError("ALREADY_A_HOLDER");
    // Zero when the device was never removed, so that the clock alone decides below.
    const removal = meta.removedHolders?.find((entry) => entry.id === id)?.at ?? 0;
    // Keeps addedAt later than the removal. With the clock at 1000 and a removal at 5000 it
    // becomes 5001. Merging compares these times to see that a device was let in again.
    return { id, memberId, label, publicKey, kemPublicKey, addedAt: Math.max(clock(), removal + 1) };
  }

  /** Who hears of a change finds it in the file. */
  async function changeControl(
    vaultId: string,
    type: VaultChangeEvent["type"],
    change: (opened: Opened) => { meta: VaultMeta; added?: VaultHolder[] },
  ): Promise<void> {
    // The change is worked out from the vault as opened inside the edit, so its checks see the
    // state they alter. If it throws, the event below is not emitted.
    await access.edit(vaultId, "share", (opened, head) => {
      const { meta, added } = change(opened);
      return { control: revised(head, opened, meta, added) };
    });
    access.emit(type, vaultId);
  }

  // Shared by sweeping, removing and setting a policy that has already run out. The choice is made
  // inside the rewrite, and may throw to refuse the whole operation.
  async function revokeMembers(
    vaultId: string,
    reason: "expired" | "removed",
    choose: (opened: Opened) => readonly string[],
  ): Promise<void> {
    let memberIds: readonly string[] = [];
    await access.rewrite(vaultId, "share", async (opened, envelope) => {
      memberIds = choose(opened);
      // With nobody chosen, rotate is not called and no event follows.
      if (memberIds.length === 0) return undefined;
      const { meta } = opened;
      const at = new Date(clock()).toISOString();
      // Policies and holders are cut together: if one member with two devices goes and another
      // with one device stays, a single holder is handed to rotate. Each one taken out is also
      // noted in revoked, after the earlier entries.
      return rotate(
        envelope,
        opened,
        {
          ...meta,
          policies: withoutMembers(meta.policies, memberIds),
          revoked: [...(meta.revoked ?? []), ...memberIds.map((memberId) => ({ memberId, reason, at }))],
        },
        meta.holders.filter(({ memberId }) => !memberIds.includes(memberId)),
        clock(),
      );
    });
    if (memberIds.length > 0) access.emit("members-revoked", vaultId);
  }

  /** By vault, the head in which no membership has an end. It need not be opened again, which costs a keyring read. */
  const headsWithoutExpiry = new Map<string, string>();

  const sweepExpired: VaultStore["sweepExpired"] = async (vaultId) => {
    const head = await files.head(vaultId);
    // Covers the whole head, so any change to it gives another fingerprint and the remembered one
    // no longer matches.
    const fingerprint = sha256Hex(JSON.stringify(head));
    if (headsWithoutExpiry.get(vaultId) === fingerprint) return { rotated: false, expired: [] };
    const expired = await access.using(head, "read", ({ meta, policy }) => {
      // Remembered only if nobody's membership ever ends. One that ends tomorrow is not expired
      // yet, but keeps the vault from being skipped, so tomorrow's sweep still opens it.
      if (ended(meta, LAST_DATE_MS).length === 0) headsWithoutExpiry.set(vaultId, fingerprint);
      // A device that may not share gets an empty list instead of an error, as it could not carry
      // out the revocation.
      return evaluateAclPolicy(policy, { action: "share", at: clock() }).allowed ? ended(meta) : [];
    });
    if (expired.length === 0) return { rotated: false, expired: [] };
    // Looked up again: a change that ran in between may have removed them already.
    await revokeMembers(vaultId, "expired", ({ meta }) => ended(meta));
    return { rotated: true, expired };
  };

  return {
    sweepExpired,

    // Goes through the vaults one after another. One whose sweep fails counts as not rotated and
    // does not stop the rest; a failure to list the vaults does reject.
    async sweepAllExpired() {
      const rotated: string[] = [];
      for (const vaultId of await files.ids()) {
        if (
          await sweepExpired(vaultId).then(
            (sweep) => sweep.rotated,
            () => false,
          )
        )
          rotated.push(vaultId);
      }
      return rotated;
    },

    // Hands out a copy of each holder instead of the objects from the opened vault.
    getHolders: async (vaultId) =>
      access.using(await files.head(vaultId), "read", ({ meta }) => meta.holders.map((one) => ({ ...one }))),

    async renameOwnHolder(vaultId) {
      const { deviceId, label } = await device.record();
      // Takes the label from the device's own record. Only the holder with this device's id
      // changes; the others are passed on as they are.
      await changeControl(vaultId, "holder-renamed", ({ meta }) => ({
        meta: {
          ...meta,
          holders: meta.holders.map((holder) => (holder.id === deviceId ? { ...holder, label } : holder)),
        },
      }));
      return {};
    },

    async addHolder(vaultId, holder) {
      // The new device goes under the member who is acting, so this adds a further device of one's
      // own. Another person's first device comes in through inviteMember.
      await changeControl(vaultId, "holder-added", ({ meta, memberId }) => {
        const added = newHolder(meta, memberId, holder);
        return { meta: { ...meta, holders: [...meta.holders, added] }, added: [added] };
      });
      return {};
    },

    async removeHolder(vaultId, deviceId) {
      await access.rewrite(vaultId, "share", async (opened, envelope) => {
        // Checked against the opened vault before anything is rotated, so a refused removal leaves
        // the key as it was.
        if (deviceId === opened.deviceId) {
          throw new VaultError("CANNOT_REMOVE_SELF", { message: "A device cannot revoke itself." });
        }
        if (!opened.meta.holders.some(({ id }) => id === deviceId)) {
          throw new VaultError("NOT_A_KEY_HOLDER", {
            message: "That device does not hold a key for this vault.",
          });
        }
        const { meta, holders } = withoutHolders(opened.meta, [deviceId]);
        return rotate(envelope, opened, meta, holders, clock());
      });
      access.emit("holder-removed", vaultId);
      return {};
    },

    // Gives the vault a new key for the same members and holders. Unlike the other changes here,
    // it emits no event.
    async rotateKey(vaultId) {
      await access.rewrite(vaultId, "share", (opened, envelope) =>
        rotate(envelope, opened, opened.meta, opened.meta.holders, clock()),
      );
      return {};
    },

    // A member without any holder is still listed, with an empty devices array.
    listMembers: async (vaultId) =>
      access.using(await files.head(vaultId), "read", ({ meta, memberId }) =>
        Object.values(meta.policies).map((policy) => ({
          ...policy,
          isYou: policy.memberId === memberId,
          devices: meta.holders
            .filter((holder) => holder.memberId === policy.memberId)
            .map(({ id, label }) => ({ deviceId: id, label })),
        })),
      ),

    async inviteMember(vaultId, { memberId, role, expiresAt, accessWindows, holder }) {
      // Validated before the vault is opened. Optional fields are left out when undefined, so the
      // policy has no keys without a value.
      const policy = validateAclPolicy({
        memberId,
        role,
        ...(expiresAt !== undefined && { expiresAt }),
        ...(accessWindows !== undefined && { accessWindows }),
      });
      await changeControl(vaultId, "member-invited", ({ meta }) => {
        if (policyOf(meta, memberId)) throw new VaultError("ALREADY_A_MEMBER");
        // Such a member would be revoked by the next sweep, so the invitation is refused before
        // the device becomes a holder.
        if (requiresKeyRewrap(policy, clock())) throw new VaultError("POLICY_ALREADY_EXPIRED");
        const added = newHolder(meta, memberId, holder);
        return {
          meta: {
            ...meta,
            holders: [...meta.holders, added],
            policies: { ...meta.policies, [memberId]: policy },
          },
          added: [added],
        };
      });
      return { memberId };
    },

    async setMemberPolicy(vaultId, update) {
      const policy = validateAclPolicy(update);
      // Run inside whichever write follows, so both ways refuse an unknown member and one's own
      // policy.
      const check = ({ meta, memberId }: Opened) => {
        if (!policyOf(meta, policy.memberId)) throw new VaultError("NOT_A_MEMBER");
        if (policy.memberId === memberId) throw new VaultError("CANNOT_EDIT_SELF");
      };
      // A policy that is over already, say with an end set to yesterday, is not stored. The member
      // is revoked as expired and the key rotated, since a mere policy change would leave their
      // devices as holders.
      if (requiresKeyRewrap(policy, clock())) {
        await revokeMembers(vaultId, "expired", (opened) => {
          check(opened);
          return [policy.memberId];
        });
        return {};
      }
      await changeControl(vaultId, "policy-changed", (opened) => {
        check(opened);
        const { meta } = opened;
        // Replaces the member's policy as a whole; fields missing from the update are not carried
        // over.
        return { meta: { ...meta, policies: { ...meta.policies, [policy.memberId]: policy } } };
      });
      return {};
    },

    async removeMember(vaultId, memberId) {
      await revokeMembers(vaultId, "removed", (opened) => {
        // Comes before the lookup, so naming oneself gives CANNOT_REMOVE_SELF. Both checks throw
        // before rotate is reached.
        if (memberId === opened.memberId) throw new VaultError("CANNOT_REMOVE_SELF");
        if (!policyOf(opened.meta, memberId)) throw new VaultError("NOT_A_MEMBER");
        return [memberId];
      });
      return {};
    },
  };
}
