/**
 * The user's own keys for model vendors, as the daemon keeps them. A key goes out over the local connection
 * only and never comes back.
 */

import { capList, cutText, isRecord } from "#common/normalise.ts";
import { isKeyVendorId, KEY_VENDOR_IDS } from "#common/vendors.ts";
import { CodedError } from "#node/errors.ts";
import type { Payload } from "../../bridge/contract.ts";
import type { Provider } from "../../bridge/providers.ts";
import { createDriftwellIpcClient, DaemonCommandError, type IpcClient } from "../driftwellIpcClient.ts";
import { readReply } from "../readReply.ts";

export const MAX_CREDENTIAL_BYTES = 4_096;
/** The daemon asks the vendor whether it takes the key before it answers. */
const VALIDATION_TIMEOUT_MS = 15_000;

function checkVendor(vendor: unknown): void {
  if (!isKeyVendorId(vendor))
    throw new CodedError("CONNECTION_VENDOR_INVALID", "That vendor is not supported.");
}

function azureSettings({ endpoint, deployment, apiVersion }: Payload<"connections.set">) {
  if (!endpoint || !deployment)
    throw new CodedError("AZURE_CONFIGURATION_REQUIRED", "Azure requires an endpoint and a deployment.");
  return {
    endpoint: cutText(endpoint, 2_048),
    deployment: cutText(deployment, 256),
    // Only older interfaces have one.
    ...(apiVersion && { apiVersion: cutText(apiVersion, 64) }),
  };
}

export function createVendorConnectionsProvider(
  client: IpcClient = createDriftwellIpcClient(),
): Provider<"connections"> {
  return {
    async list() {
      const { vendors } = await client.request("LIST_VENDOR_CONNECTIONS");
      const known = capList(vendors, Number.POSITIVE_INFINITY, (entry) =>
        isRecord(entry) ? ([entry.vendor, entry] as const) : undefined,
      );
      const byVendor = new Map(known);
      const connections = KEY_VENDOR_IDS.map((vendor) => ({
        ...byVendor.get(vendor),
        vendor,
        configured: byVendor.has(vendor),
      }));
      return readReply("connections.list", { connections });
    },

    async set(input) {
      const { vendor, credential, label } = input;
      checkVendor(vendor);
      const bytes = typeof credential === "string" ? Buffer.byteLength(credential) : 0;
      if (bytes === 0 || bytes > MAX_CREDENTIAL_BYTES)
        throw new CodedError("CONNECTION_CREDENTIAL_INVALID", "Enter a valid API key.");
      const reply = await client
        .request(
          "SET_VENDOR_CONNECTION",
          {
            vendor,
            credential,
            ...(label && { label: cutText(label, 200) }),
            ...(vendor === "azure" && azureSettings(input)),
          },
          VALIDATION_TIMEOUT_MS,
        )
        .catch((failure) => {
          if (failure instanceof DaemonCommandError && failure.daemonCode === "KEY_REFUSED")
            throw new CodedError("CONNECTION_KEY_REFUSED", failure.message);
          throw failure;
        });
      return readReply("connections.set", { ...reply, vendor });
    },

    async remove({ vendor }) {
      checkVendor(vendor);
      const reply = await client.request("REMOVE_VENDOR_CONNECTION", { vendor });
      return readReply("connections.remove", { ...reply, vendor });
    },
  };
}
