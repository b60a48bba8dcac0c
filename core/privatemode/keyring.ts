/**
 * The user's own vendor keys in the system's credential store. Private mode reads them from there alone, so it
 * works without the daemon, which gets each key as well.
 */

import { isRecord, parseJson } from "#common/normalise.ts";
import { isKeyText, isKeyVendorId, NO_KEY_TEXT } from "#common/vendors.ts";
import { CodedError, isCodedError } from "#node/errors.ts";
import type { Payload, Result } from "../bridge/contract.ts";
import type { Provider } from "../bridge/providers.ts";
import type { Keystore } from "../identity/types.ts";
import { PROVIDER_VENDORS } from "./providers.ts";

const ACCOUNT_PREFIX = "provider:";

const DETAILS = ["credential", "label", "endpoint", "deployment", "apiVersion"] as const;
type Details = { readonly [Field in (typeof DETAILS)[number]]?: string | undefined };

export type ProviderCredentialRecord = Details & { readonly credential: string; readonly updatedAt: string };

export interface ProviderKeyring {
  get(vendor: string): Promise<ProviderCredentialRecord | null>;
  set(vendor: string, details: Details): Promise<void>;
  remove(vendor: string): Promise<void>;
  /** Everything but the key itself. */
  describe(vendor: string): Promise<{ configured: boolean; label?: string; updatedAt?: string }>;
}

function accountOf(vendor: string): string {
  if (!isKeyVendorId(vendor))
    throw new CodedError("CONNECTION_VENDOR_INVALID", "That vendor is not supported.");
  return `${ACCOUNT_PREFIX}${vendor}`;
}

const given = (details: Readonly<Record<string, unknown>>) =>
  Object.fromEntries(
    DETAILS.flatMap((field) => {
      const value = details[field];
      return typeof value === "string" && value !== "" ? [[field, value]] : [];
    }),
  ) as Details;

export function createProviderKeyring({
  keystore,
  now = () => new Date().toISOString(),
}: {
  keystore: Keystore;
  now?: () => string;
}): ProviderKeyring {
  const get: ProviderKeyring["get"] = async (vendor) => {
    const stored = parseJson((await keystore.getSecret(accountOf(vendor))) ?? "");
    if (!isRecord(stored)) return null;
    const { credential, ...details } = given(stored);
    const updatedAt = typeof stored.updatedAt === "string" ? stored.updatedAt : "";
    return credential ? { updatedAt, credential, ...details } : null;
  };
  return {
    get,
    async set(vendor, details) {
      const account = accountOf(vendor);
      const kept = given(details);
      if (!kept.credential) throw new CodedError("CONNECTION_CREDENTIAL_INVALID", "Enter a valid API key.");
      await keystore.setSecret(account, JSON.stringify({ updatedAt: now(), ...kept }));
    },
    remove: async (vendor) => keystore.deleteSecret(accountOf(vendor)),
    async describe(vendor) {
      const stored = await get(vendor);
      if (!stored) return { configured: false };
      const { label, updatedAt } = stored;
      return { configured: true, ...(label && { label }), ...(updatedAt && { updatedAt }) };
    },
  };
}

/** What the daemon refuses as wrong is stored nowhere; any other failure of it leaves the key here. */
const WRONG_INPUT = [
  "CONNECTION_VENDOR_INVALID",
  "CONNECTION_CREDENTIAL_INVALID",
  "CONNECTION_KEY_REFUSED",
  "AZURE_CONFIGURATION_REQUIRED",
];

/** The connections of the daemon and of the credential store as one list, changed together. */
export function withKeyringSync(
  daemon: Provider<"connections">,
  keyring: ProviderKeyring,
): Provider<"connections"> {
  async function validate(
    input: Payload<"connections.set">,
  ): Promise<Pick<Result<"connections.set">, "validated" | "reason">> {
    try {
      const { validated, reason } = await daemon.set(input);
      return { validated, ...(reason && { reason }) };
    } catch (failure) {
      if (isCodedError(failure) && WRONG_INPUT.includes(failure.code)) throw failure;
      return { validated: false };
    }
  }

  return {
    async list() {
      const known = await Promise.resolve(daemon.list()).then(
        ({ connections }) => connections,
        () => [],
      );
      const connections = PROVIDER_VENDORS.map(async (vendor) => {
        const here = await keyring.describe(vendor).catch(() => ({ configured: false }));
        const there = known.find((connection) => connection.vendor === vendor);
        return { vendor, ...here, ...there, configured: here.configured || there?.configured === true };
      });
      return { connections: await Promise.all(connections) };
    },

    async set(typed) {
      // Copying a key, or a deployment's name, often takes a space or a line's end along.
      const input = { ...typed };
      for (const field of DETAILS) {
        const text = typed[field]?.trim();
        if (text !== undefined) input[field] = text;
      }
      if (!isKeyText(input.credential)) throw new CodedError("CONNECTION_CREDENTIAL_INVALID", NO_KEY_TEXT);
      const checked = await validate(input);
      await keyring.set(input.vendor, input);
      return { stored: true, ...checked, vendor: input.vendor };
    },

    async remove({ vendor }) {
      // The daemon has a copy of its own, and goes on asking the vendor with it until that one is gone too.
      const { removed } = await Promise.resolve(daemon.remove({ vendor })).catch(() => ({ removed: false }));
      await keyring.remove(vendor);
      return { removed, vendor };
    },
  };
}
