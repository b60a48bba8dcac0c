/** Opening a vault as this device and its member, and the order in which its changes run. */
import { createKeyedQueue } from "#node/queue.ts";
import { type Bytes, fromBase64, toBase64, wipe } from "#node/sodium.ts";
import { evaluateAclPolicy, validateAclPolicy } from "../acl-policy.ts";
import { decryptStream, encryptStream, unwrapKey, wrapKeyForRecipient } from "../crypto.ts";
import { accessDenied, VaultError } from "../errors.ts";
import type {
  AclAction,
  AclPolicy,
  VaultChangeEvent,
  VaultDeviceKeys,
  VaultEnvelope,
  VaultHolder,
  VaultMeta,
  WrappedKeyEntry,
} from "../types.ts";
import type { DeviceAccess } from "./device.ts";
import { checkMeta, type VaultControl, type VaultHead } from "./envelope.ts";
import type { VaultFiles } from "./files.ts";
import type { VaultEdit } from "./pieces.ts";

export interface Opened {
  /** Wiped when the work on the vault ends. */
  contentKey: Buffer;
  meta: VaultMeta;
  deviceId: string;
  memberId: string;
  policy: AclPolicy;
}

export const seal = (bytes: Bytes, key: Bytes): string => toBase64(encryptStream(bytes, key));
export const sealJson = (value: unknown, key: Bytes): string =>
  seal(Buffer.from(JSON.stringify(value), "utf8"), key);

export const unseal = (ciphertext: string, key: Bytes): Buffer => {
  try {
    return decryptStream(fromBase64(ciphertext), key);
  } catch (cause) {
    throw new VaultError("VAULT_CORRUPT", { cause });
  }
};

export function openJson(ciphertext: string, key: Bytes): unknown {
  const plain = unseal(ciphertext, key).toString("utf8");
  try {
    return JSON.parse(plain);
  } catch (cause) {
    throw new VaultError("VAULT_CORRUPT", { cause });
  }
}

export const wrapFor = (
  contentKey: Bytes,
  holders: readonly Pick<VaultHolder, "id" | "publicKey" | "kemPublicKey">[],
): WrappedKeyEntry[] =>
  holders.map(({ id, publicKey, kemPublicKey }) => ({
    recipientId: id,
    wrapped: wrapKeyForRecipient(contentKey, publicKey, kemPublicKey),
  }));

/** The control part after a change that leaves the key as it is. */
export const revised = (
  head: VaultHead,
  { contentKey }: Opened,
  meta: VaultMeta,
  newHolders: readonly VaultHolder[] = [],
): VaultControl => ({
  wrappedKeys: [...head.wrappedKeys, ...wrapFor(contentKey, newHolders)],
  meta: sealJson(meta, contentKey),
  metaRev: head.metaRev + 1,
});

/** The member a device belongs to, and what that member may do; without a policy everything. */
export function actingMember(meta: VaultMeta, deviceId: string): { memberId: string; policy: AclPolicy } {
  const memberId = meta.holders.find(({ id }) => id === deviceId)?.memberId ?? deviceId;
  const policy = Object.hasOwn(meta.policies, memberId) ? meta.policies[memberId] : undefined;
  return { memberId, policy: policy ?? { memberId, role: "share" } };
}

/** Whoever holds the key writes the policies. A senseless one must not keep all vaults from being listed. */
function checkPolicy(policy: AclPolicy): void {
  try {
    validateAclPolicy(policy);
  } catch (cause) {
    throw new VaultError("VAULT_CORRUPT", { cause });
  }
}

/** Opens with the key that this device holds, whatever its member may do. The caller wipes the key. */
export function unlock(head: VaultHead, keys: VaultDeviceKeys & { id: string }): Opened {
  const wrap = head.wrappedKeys.find(({ recipientId }) => recipientId === keys.id);
  if (wrap === undefined) throw new VaultError("NOT_A_KEY_HOLDER");
  let contentKey: Buffer;
  try {
    contentKey = unwrapKey(wrap.wrapped, keys);
  } catch (cause) {
    throw new VaultError("UNWRAP_FAILED", { cause });
  }
  try {
    const meta = checkMeta(openJson(head.meta, contentKey));
    const acting = actingMember(meta, keys.id);
    checkPolicy(acting.policy);
    return { contentKey, meta, deviceId: keys.id, ...acting };
  } catch (failure) {
    wipe(contentKey);
    throw failure;
  }
}

export type VaultAccess = ReturnType<typeof createVaultAccess>;

export function createVaultAccess({
  files,
  device,
  clock,
  onChange,
}: {
  files: VaultFiles;
  device: DeviceAccess;
  clock: () => number;
  onChange: (event: VaultChangeEvent) => void;
}) {
  const queue = createKeyedQueue();

  function authorise(opened: Opened, action: AclAction): void {
    const { allowed, reason } = evaluateAclPolicy(opened.policy, { action, at: clock() });
    if (!allowed) throw accessDenied(reason);
  }

  /** Opens the vault for one piece of work; the content key is gone afterwards. */
  async function using<T, H extends VaultHead>(
    head: H,
    action: AclAction,
    work: (opened: Opened, head: H) => T | Promise<T>,
    ownKeys = device.keys,
  ): Promise<T> {
    const opened = unlock(head, await ownKeys());
    try {
      authorise(opened, action);
      return await work(opened, head);
    } finally {
      wipe(opened.contentKey);
    }
  }

  const inTurn = <T>(vaultId: string, task: () => Promise<T>): Promise<T> => queue.run(vaultId, task);

  return {
    unlock,
    authorise,
    using,
    /** One vault's changes run one after another; other vaults do not wait. */
    inTurn,
    emit: (type: VaultChangeEvent["type"], vaultId: string) => onChange({ type, vaultId }),

    /** A change that adds to the vault or replaces a part of it. */
    edit: (
      vaultId: string,
      action: AclAction,
      work: (opened: Opened, head: VaultHead) => VaultEdit | undefined | Promise<VaultEdit | undefined>,
    ): Promise<void> => inTurn(vaultId, () => files.edit(vaultId, (head) => using(head, action, work))),

    /** A change that writes the whole vault anew. */
    rewrite: (
      vaultId: string,
      action: AclAction,
      work: (opened: Opened, envelope: VaultEnvelope) => Promise<VaultEnvelope | undefined>,
    ): Promise<void> =>
      inTurn(vaultId, async () => {
        const next = await using(await files.read(vaultId), action, work);
        if (next !== undefined) await files.write(next);
      }),
  };
}
