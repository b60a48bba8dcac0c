/** The vendor keys that a turn may use: the request's, else the remembered ones, then a team's, then the operator's shared ones. */

import { VENDOR_IDS } from "#common/vendors.ts";
import type { VendorConnection } from "#node/vendors/call.ts";
import type { ServiceContext } from "../../context.ts";
import type { NewCall } from "../ledger/calls.ts";
import { createTeamSettings } from "../teams/teamSettings.ts";
import type { TurnRequest } from "./types.ts";

export interface VendorKey extends VendorConnection {
  readonly source: NewCall["keySource"];
  /** Of a team's key. */
  readonly teamId?: string;
}

export type KeyRequest = Pick<TurnRequest, "accountId" | "teamId" | "keys">;

/** Requests that follow a chat turn, such as a second look at its answer, bring no keys of their own. */
const REMEMBERED_MS = 30 * 60_000;

export function createKeys({ now, config, use, onClose }: ServiceContext) {
  const teamSettings = use(createTeamSettings);
  /** In memory only: an account's own key is never written anywhere. */
  const remembered = new Map<string, { keys: VendorKey[]; until: number }>();

  // Azure needs an endpoint and a deployment besides its key.
  const shared = VENDOR_IDS.filter((vendor) => vendor !== "azure").flatMap((vendor): VendorKey[] => {
    const credential = config.env[`CORVANE_VENDOR_KEY_${vendor.toUpperCase()}`]?.trim();
    return credential ? [{ vendor, credential, source: "shared" }] : [];
  });

  function dropExpired(): void {
    for (const [id, { until }] of remembered) if (until < now()) remembered.delete(id);
  }
  // Keys also leave the memory when no further request comes.
  const sweeper = setInterval(dropExpired, 60_000).unref();
  onClose(() => clearInterval(sweeper));

  /** A request's keys replace the remembered ones, so a key that the user has removed is not used again. */
  function takeOwnKeys({ accountId, keys }: KeyRequest): VendorKey[] {
    dropExpired();
    if (keys) {
      const own = keys.map((key): VendorKey => ({ ...key, source: "own" }));
      remembered.set(accountId, { keys: own, until: now() + REMEMBERED_MS });
    }
    return remembered.get(accountId)?.keys ?? [];
  }

  /** In a team's context only that team's keys; elsewhere those of all the account's teams. */
  const listTeamKeys = ({ accountId, teamId }: KeyRequest): VendorKey[] =>
    teamSettings
      .openKeysOfMember(accountId)
      .flatMap((key) => (teamId && key.teamId !== teamId ? [] : [{ ...key, source: "team" as const }]));

  return {
    listTeamKeys,
    sharedVendors: shared.map(({ vendor }) => vendor),

    /** One key for each vendor: the first in the order of precedence. */
    resolve(request: KeyRequest): VendorKey[] {
      const all = [...takeOwnKeys(request), ...listTeamKeys(request), ...shared];
      return all.filter((key, at) => all.findIndex(({ vendor }) => vendor === key.vendor) === at);
    },

    /** Drops the remembered key of one vendor, or all of them. */
    forget(accountId: string, vendor?: string): void {
      const held = remembered.get(accountId);
      if (held && vendor) held.keys = held.keys.filter((key) => key.vendor !== vendor);
      else remembered.delete(accountId);
    },
  };
}
