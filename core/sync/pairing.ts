/**
 * A new device asks to join; a device that is in answers with its vaults once the user has typed the code that
 * only the new device shows. Both messages carry the signature of the identity key.
 */
import { createHash, randomBytes } from "node:crypto";
import { asRecord, isRecord } from "#common/normalise.ts";
import { PAIRING_CODE_MS } from "#common/periods.ts";
import { isCodedError, isDiskFull } from "#node/errors.ts";
import { readJsonFile, writeOwnerFile } from "#node/ownerFiles.ts";
import { verifySignature } from "../identity/crypto.ts";
import type { IdentityFacade } from "../identity/types.ts";
import type { VaultEnvelope, VaultStore } from "../vault/types.ts";
import { canonicalJson } from "./canonicalJson.ts";
import { clocksDiffer, PairingError, unreachable } from "./errors.ts";
import { joinGrantedVault } from "./personalVault.ts";
import {
  type DeviceMessage,
  type DeviceTransport,
  type EmitEvent,
  LARGEST_MESSAGE,
  type PairGrantBody,
  type PairRequestBody,
} from "./types.ts";

const MAX_FAILURES = 5;
const LOCKOUT_MS = 60_000;
const MAX_NOTICE_LABEL = 80;
const UNNAMED = "A new device";
/** What entries may take of a grant; the rest is room for the keys and names of all vaults. */
const ENTRIES_IN_GRANT = LARGEST_MESSAGE / 2;

/** Eight digits that follow from what the new device sends. */
export function pairingCode(nonce: string, devicePublicKey: string): string {
  const digest = createHash("sha256").update(`${nonce}:${devicePublicKey}`).digest();
  return String(digest.readUInt32BE() % 100_000_000).padStart(8, "0");
}

export const formatPairingCode = (code: string): string => `${code.slice(0, 4)} ${code.slice(4)}`;

export interface Pairing {
  /** Takes every message of the transport, leaves alone what is not for pairing, and says whether it let this device in. */
  handle(message: DeviceMessage): Promise<boolean>;
  /** Takes in vaults that have arrived and did not fit on the disk. The other device counts them as delivered. */
  retryGrant(): Promise<boolean>;
  /** Goes on with what this device had asked before it was ended. */
  resume(): Promise<void>;
  /** Asks once more, for as long as the codes count and nothing has come. */
  repeatRequests(): Promise<void>;
  requestPairing(): Promise<{ pairingCode: string; expiresAt: string }>;
  approve(code: string): Promise<{ deviceId: string }>;
  pendingCount(): number;
  /** The devices that ask to join now, the latest last. With `clocksDiffer` none of their codes counts. */
  openRequests(): { deviceId: string; label: string; receivedAt: number; clocksDiffer: boolean }[];
}

export interface PairingOptions {
  readonly vaultStore: VaultStore;
  readonly identity: IdentityFacade;
  readonly transport: DeviceTransport;
  readonly emit: EmitEvent;
  readonly now?: () => number;
  readonly ttlMs?: number;
  /** Keeps what this device has asked, so that it may end and start again meanwhile. */
  readonly requestsFile?: string | undefined;
}

interface Request {
  readonly nonce: string;
  readonly expiresAt: number;
  readonly message: DeviceMessage;
}

function isRequest(value: unknown): value is Request {
  const { nonce, expiresAt, message } = asRecord(value);
  return typeof nonce === "string" && typeof expiresAt === "number" && isRecord(message);
}

interface Asking {
  readonly body: PairRequestBody;
  readonly receivedAt: number;
  /** It was made at another time than now, by this device's clock. */
  readonly clocksDiffer: boolean;
}

const REQUEST_TEXTS = ["identityPublicKey", "deviceId", "devicePublicKey", "kemPublicKey", "nonce"] as const;

export function createPairing({
  vaultStore,
  identity,
  transport,
  emit,
  now = Date.now,
  ttlMs = PAIRING_CODE_MS,
  requestsFile,
}: PairingOptions): Pairing {
  /** Each code that was shown counts until it expires: the user may type an earlier one than the last. */
  let outgoing: readonly Request[] = [];
  let isTakingIn = false;
  let undelivered: Record<string, unknown> | undefined;
  let incoming: Asking[] = [];
  /** Those whose code the user has typed, by their nonces. */
  const approved = new Map<string, Asking>();
  const seen = new Set<string>();
  let failures = 0;
  let lockedUntil = 0;

  async function keepRequests(requests: readonly Request[]): Promise<void> {
    outgoing = requests;
    // Without the file, the device has to ask anew after a restart.
    if (requestsFile) await writeOwnerFile(requestsFile, JSON.stringify(requests)).catch(() => undefined);
  }

  async function sealMessage(type: string, body: PairRequestBody | PairGrantBody): Promise<DeviceMessage> {
    const { signature } = await identity.signChallenge(canonicalJson(body));
    return { type, body, sig: signature };
  }

  /** The body, when this device's own identity has signed it. */
  async function openMessage({ body, sig }: DeviceMessage): Promise<Record<string, unknown> | undefined> {
    const fields = asRecord(body);
    const own = await identity.getPublicKey();
    if (!own || fields.identityPublicKey !== own || typeof sig !== "string") return undefined;
    return verifySignature(canonicalJson(fields), sig, own) ? fields : undefined;
  }

  async function receiveRequest(message: DeviceMessage): Promise<void> {
    const fields = await openMessage(message);
    if (!fields || !REQUEST_TEXTS.every((name) => typeof fields[name] === "string")) return;
    const body = fields as unknown as PairRequestBody;
    const { deviceId } = await vaultStore.getDevice();
    const receivedAt = now();
    const earlier = approved.get(body.nonce);
    if (earlier && receivedAt - earlier.receivedAt <= ttlMs) return grantAgain(earlier);
    const age = Math.abs(receivedAt - Number(body.issuedAt));
    // Not by its nonce alone: a copy with another device's key would take the place of the one whose code the user types.
    const name = canonicalJson(fields);
    if (Number.isNaN(age) || seen.has(name) || body.deviceId === deviceId) return;
    seen.add(name);
    const isOff = age > PAIRING_CODE_MS;
    // Its earlier try would go on asking for as long as this device's clock was set back since.
    if (!isOff) incoming = incoming.filter((one) => !one.clocksDiffer || one.body.deviceId !== body.deviceId);
    incoming.push({ body, receivedAt, clocksDiffer: isOff });
    emit("sync.pairingRequested", {
      label: labelOf(body).slice(0, MAX_NOTICE_LABEL),
      requestedAt: new Date(receivedAt).toISOString(),
    });
  }

  async function receiveGrant(message: DeviceMessage): Promise<boolean> {
    const requests = outgoing;
    if (requests.length === 0) return false;
    const grant = await openMessage(message);
    const request = requests.find(({ nonce }) => nonce === grant?.requestNonce);
    if (!grant || !request || isTakingIn || now() > request.expiresAt) return false;
    isTakingIn = true;
    try {
      await takeIn(grant);
    } finally {
      isTakingIn = false;
    }
    if (outgoing === requests) await keepRequests([]);
    return true;
  }

  async function takeIn(grant: Record<string, unknown>): Promise<void> {
    const imported: string[] = [];
    let failure: unknown;
    for (const envelope of grant.envelopes as VaultEnvelope[]) {
      try {
        imported.push((await vaultStore.importEnvelope(envelope, { from: String(grant.from) })).vaultId);
      } catch (reason) {
        failure ??= reason;
      }
    }
    undelivered = isDiskFull(failure) ? grant : undefined;
    if (undelivered || (imported.length === 0 && failure)) throw failure;
    await joinGrantedVault(vaultStore, imported);
    emit("sync.pairingCompleted", { vaultCount: imported.length });
  }

  /** Lets the device into every vault that this device may share now. */
  async function shareVaults({ body }: Asking): Promise<VaultEnvelope[]> {
    const { deviceId: id, devicePublicKey: publicKey, kemPublicKey } = body;
    const envelopes: VaultEnvelope[] = [];
    let room = ENTRIES_IN_GRANT;
    for (const { vaultId, kind, removed } of await vaultStore.listVaults()) {
      if (removed && kind === "personal") await vaultStore.endRemoval(vaultId);
      try {
        await vaultStore.addHolder(vaultId, { id, label: labelOf(body), publicKey, kemPublicKey });
      } catch (failure) {
        const code = isCodedError(failure) ? failure.code : undefined;
        if (code === "ACCESS_DENIED") continue;
        if (code !== "ALREADY_A_HOLDER") throw failure;
      }
      const envelope = vaultStore.serialize(vaultId, { maxBytes: room });
      room = Math.max(0, room - JSON.stringify(envelope).length);
      envelopes.push(envelope);
    }
    return envelopes;
  }

  async function sendGrant(asking: Asking, envelopes: VaultEnvelope[]): Promise<boolean> {
    const { deviceId, nonce } = asking.body;
    const grant: PairGrantBody = {
      requestNonce: nonce,
      identityPublicKey: (await identity.getPublicKey()) ?? "",
      from: (await vaultStore.getDevice()).deviceId,
      envelopes,
    };
    // Not twice at a time: large vaults are on their way for longer than the device waits before it asks again.
    approved.delete(nonce);
    try {
      return await transport.send(deviceId, await sealMessage("pair-grant", grant));
    } finally {
      approved.set(nonce, asking);
    }
  }

  /** The device was ended before its vaults were on its disk. One that was removed meanwhile gets nothing. */
  async function grantAgain(asking: Asking): Promise<void> {
    const envelopes = (await vaultStore.listVaults())
      .filter(({ keyHolders }) => keyHolders.some(({ deviceId }) => deviceId === asking.body.deviceId))
      .map(({ vaultId }) => vaultStore.serialize(vaultId, { maxBytes: 0 }));
    if (envelopes.length > 0) await sendGrant(asking, envelopes);
  }

  return {
    async handle(message) {
      if (message.type === "pair-request") await receiveRequest(message);
      return message.type === "pair-grant" && receiveGrant(message);
    },

    async retryGrant() {
      if (!undelivered) return false;
      await takeIn(undelivered);
      return true;
    },

    async resume() {
      const kept = requestsFile && (await readJsonFile(requestsFile).catch(() => undefined));
      if (Array.isArray(kept)) outgoing = kept.filter(isRequest);
    },

    async repeatRequests() {
      const open = isTakingIn ? [] : outgoing.filter(({ expiresAt }) => now() <= expiresAt);
      for (const { message } of open) await transport.broadcast(message);
    },

    async requestPairing() {
      const identityPublicKey = await identity.getPublicKey();
      if (!identityPublicKey)
        throw new PairingError(
          "NO_IDENTITY",
          "Restore your identity from the recovery phrase before adding this device.",
        );
      const { deviceId, label, publicKey, kemPublicKey } = await vaultStore.getDevice();
      const nonce = randomBytes(16).toString("hex");
      const issuedAt = now();
      const expiresAt = issuedAt + ttlMs;
      const body = {
        identityPublicKey,
        deviceId,
        label,
        devicePublicKey: publicKey,
        kemPublicKey,
        nonce,
        issuedAt,
      };
      const message = await sealMessage("pair-request", body);
      const open = outgoing.filter((request) => request.expiresAt >= issuedAt);
      await keepRequests([...open, { nonce, expiresAt, message }]);
      await transport.broadcast(message);
      return { pairingCode: pairingCode(nonce, publicKey), expiresAt: new Date(expiresAt).toISOString() };
    },

    async approve(typed) {
      if (now() < lockedUntil)
        throw new PairingError("PAIRING_LOCKED", "Too many wrong codes. Wait a minute and try again.");
      const code = typed.replace(/\s/g, "");
      incoming = incoming.filter(({ receivedAt }) => now() - receivedAt <= ttlMs);
      // Whoever has the recovery phrase can search for a request with the code that the user is about to type.
      // So a code that stands for two requests lets neither in.
      const [asking, other] = incoming.filter(
        ({ body }) => pairingCode(body.nonce, body.devicePublicKey) === code,
      );
      if (!asking || other) {
        if (++failures >= MAX_FAILURES) {
          failures = 0;
          lockedUntil = now() + LOCKOUT_MS;
        }
        throw new PairingError(
          "PAIRING_CODE_UNKNOWN",
          "No device is asking to join with that code. Check the code shown on the new device.",
        );
      }
      failures = 0;
      if (asking.clocksDiffer) throw clocksDiffer();
      const { deviceId } = asking.body;
      const isSent = await sendGrant(asking, await shareVaults(asking)).catch((failure) => {
        if (isCodedError(failure)) throw failure;
        // A computer whose lid was closed just now still counts as connected, and does not answer.
        return false;
      });
      if (!isSent) throw unreachable();
      await vaultStore.recordPeerSeen(deviceId, now());
      incoming = incoming.filter((request) => request !== asking);
      return { deviceId };
    },

    pendingCount: () => incoming.filter((request) => !request.clocksDiffer).length,
    openRequests: () =>
      incoming
        .filter(({ receivedAt }) => now() - receivedAt <= ttlMs)
        .map(({ body, ...request }) => ({
          ...request,
          deviceId: body.deviceId,
          label: labelOf(body).slice(0, MAX_NOTICE_LABEL),
        })),
  };
}

function labelOf({ label }: PairRequestBody): string {
  return typeof label === "string" && label !== "" ? label : UNNAMED;
}
