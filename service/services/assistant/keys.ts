/**
 * The vendor keys that a turn may use, in the order of precedence: the request's, else those that the account's browser
 * has lent a while ago; those that the account has left with the service; a team's; the operator's shared ones.
 */

import { setTimeout as delay } from "node:timers/promises";
import { VENDOR_IDS } from "#common/vendors.ts";
import { type CatalogueModel, listModelsOf } from "#node/vendors/catalogue.ts";
import type { VendorConnection } from "#node/vendors/vendors.ts";
import type { ServiceContext } from "../../context.ts";
import { isPublicOrigin } from "../../deployment.ts";
import { createAccounts } from "../accounts.ts";
import { callingProgram } from "../auth/callingProgram.ts";
import { LOCAL_VENDOR } from "../conversations/localConversations.ts";
import type { NewCall } from "../ledger/calls.ts";
import { createRecords } from "../records.ts";
import { createTeamSettings } from "../teams/teamSettings.ts";
import { createKeptKeys } from "./keptKeys.ts";
import type { Audience, TurnRequest } from "./types.ts";
import { createServersModels, createVendorLists } from "./vendorModels.ts";

export interface VendorKey extends VendorConnection {
  readonly source: NewCall["keySource"];
  /** Of a team's key. */
  readonly teamId?: string;
}

/**
 * The team whose costs and budgets a call on this key counts in. A member's own key pays for itself, also in a team's
 * project; the operator's serves whom the question belongs to.
 */
export const findPayingTeam = (
  turn: Pick<TurnRequest, "teamId">,
  { source, teamId }: Pick<VendorKey, "source" | "teamId">,
): string | undefined => (source === "own" ? undefined : (teamId ?? turn.teamId));

export type KeyRequest = Pick<TurnRequest, "accountId" | "teamId" | "keys" | "paidBy" | "wantsVectors"> &
  Partial<Audience>;

/** The kind of the records that name the vendors whose keys were removed, until one is stored again. */
export const REMOVED_VENDOR_KEY = "removed-vendor-key";

/** Most requests bring no keys of their own: they follow a chat turn, or a page that has lent them. */
const REMEMBERED_MS = 30 * 60_000;
/** So long a page waits for a vendor to say which models it has. */
export const VENDOR_PATIENCE_MS = 2_000;

/** The operator's setting. */
export const nameSharedKey = (vendor: string): string => `CORVANE_VENDOR_KEY_${vendor.toUpperCase()}`;

export function createKeys({ steadyNow: now, config, use, onClose }: ServiceContext) {
  const [accounts, records] = [use(createAccounts), use(createRecords)];
  const [teamSettings, keptKeys] = [use(createTeamSettings), use(createKeptKeys)];
  const [lists, localModels] = [use(createVendorLists), use(createServersModels)];
  /** In memory only: what a browser lends is never written anywhere. */
  const remembered = new Map<string, { keys: VendorKey[]; until: number }>();

  // Azure needs an endpoint and a deployment besides its key.
  const shared = VENDOR_IDS.filter((vendor) => vendor !== "azure").flatMap((vendor): VendorKey[] => {
    const credential = config.env[nameSharedKey(vendor)]?.trim();
    return credential ? [{ vendor, credential, source: "shared" }] : [];
  });

  function dropExpired(): void {
    for (const [id, { until }] of remembered) if (until < now()) remembered.delete(id);
  }
  // Keys also leave the memory when no further request comes.
  const sweeper = setInterval(dropExpired, 60_000).unref();
  onClose(() => clearInterval(sweeper));

  /** An open page of another device still holds a key that its user has removed. */
  function lend(accountId: string, keys: readonly VendorConnection[]): void {
    const removed = records
      .list<{ vendor: string }>(accountId, REMOVED_VENDOR_KEY)
      .map(({ vendor }) => vendor);
    const own = keys
      .filter(({ vendor }) => !removed.includes(vendor))
      .map((key): VendorKey => ({ ...key, source: "own" }));
    remembered.set(accountId, { keys: own, until: now() + REMEMBERED_MS });
  }

  /** A request's keys replace the remembered ones, so a key that the user has removed is not used again. */
  function takeOwnKeys({ accountId, keys }: KeyRequest): VendorKey[] {
    dropExpired();
    // A program's keys serve its own request: the account's others must not follow it to another address.
    if (keys && callingProgram() !== undefined) return keys.map((key) => ({ ...key, source: "own" }));
    if (keys) lend(accountId, keys);
    return remembered.get(accountId)?.keys ?? [];
  }

  const listKeptKeys = (accountId: string) =>
    keptKeys.open(accountId).map((key): VendorKey => ({ ...key, source: "own" }));

  /** In a team's context only that team's keys; elsewhere those of all the account's teams. */
  const listTeamKeys = ({ accountId, teamId }: KeyRequest): VendorKey[] =>
    teamSettings
      .openKeysOfMember(accountId)
      .flatMap((key) => (teamId && key.teamId !== teamId ? [] : [{ ...key, source: "team" as const }]));

  /**
   * The model server on the service's own computer is its users' own only where nobody else reaches the service. Else
   * its operator offers it, by naming its address.
   */
  const { ollama: origin } = config.vendorOrigins;
  const isPublic = isPublicOrigin(config.webOrigin);
  const offersLocalModels = origin !== undefined || !isPublic;
  function localServer(wantsVectors = false): VendorKey[] {
    if (!offersLocalModels) return [];
    const server = localModels.connection();
    if (server) return [{ ...server, source: "own" }];
    // No list names the models that make vectors, and the server may have no other.
    return wantsVectors ? [{ vendor: LOCAL_VENDOR, credential: "", source: "own" }] : [];
  }

  /** An invitation is for an address, and only its mail shows that it is theirs who registered with it. */
  function mayUseOperators(accountId: string): boolean {
    if (!isPublic) return true;
    const account = accounts.get(accountId);
    return account.email_verified_at !== null || accounts.isOperator(account);
  }

  const listOperators = (accountId: string, wantsVectors?: boolean): VendorKey[] =>
    mayUseOperators(accountId) ? [...localServer(wantsVectors), ...shared] : [];

  /** One key for each vendor, with the models that it reaches: the first in the order of precedence. */
  function resolve(request: KeyRequest): VendorKey[] {
    const all = [
      ...takeOwnKeys(request),
      ...listKeptKeys(request.accountId),
      ...listTeamKeys(request),
      ...listOperators(request.accountId, request.wantsVectors),
    ].filter(({ source }) => !request.paidBy || source === request.paidBy);
    const first = all.filter((key, at) => all.findIndex(({ vendor }) => vendor === key.vendor) === at);
    void lists.refresh(first);
    return first.filter(({ vendor }) => !request.staysHere || vendor === LOCAL_VENDOR).map(lists.describe);
  }

  return {
    listTeamKeys,
    offersLocalModels,
    /** Before `resolve`, which counts with the models that are there now. */
    findLocalModels: async () => (offersLocalModels ? localModels.refresh() : []),
    sharedVendors: shared.map(({ vendor }) => vendor),

    lend,

    /** For work of hours that the account's owner has begun: by now, no page may be open that would lend them again. */
    extendLoan(accountId: string): void {
      dropExpired();
      const lent = remembered.get(accountId);
      if (lent) lent.until = now() + REMEMBERED_MS;
    },

    /** The vendors that answer while the account's owner is away, with the local models of the last `findLocalModels`. */
    listUnattended: (accountId: string): string[] => [
      ...new Set(
        [...keptKeys.list(accountId), ...listTeamKeys({ accountId }), ...listOperators(accountId)].map(
          (key) => (typeof key === "string" ? key : key.vendor),
        ),
      ),
    ],

    /** Whether what is asked with the key is the account's own money. */
    paysFor(accountId: string, { source, teamId = "", vendor }: VendorKey): boolean {
      if (source === "team") return teamSettings.listKeysEnteredBy(teamId, accountId).includes(vendor);
      return source === "own" || accounts.isOperator(accounts.get(accountId));
    },

    /** Whether the account would have the operator's keys if its address were confirmed. */
    awaitsConfirmation: (accountId: string): boolean => shared.length > 0 && !mayUseOperators(accountId),

    resolve,

    /** The same after a moment in which vendors that have not been asked yet can say what they have. */
    async askVendors(request: KeyRequest): Promise<VendorKey[]> {
      await Promise.race([
        lists.refresh(resolve(request)),
        delay(VENDOR_PATIENCE_MS, undefined, { ref: false }),
      ]);
      return resolve(request);
    },

    /** What the vendors of the account's keys offer today; of all others, what the application knows. */
    listModels(request: KeyRequest): CatalogueModel[] {
      const reached = resolve(request);
      return VENDOR_IDS.flatMap((vendor) =>
        listModelsOf(reached.find((key) => key.vendor === vendor) ?? { vendor }),
      );
    },

    /** Drops the remembered key of one vendor, or all of them. */
    forget(accountId: string, vendor?: string): void {
      const held = remembered.get(accountId);
      if (held && vendor) held.keys = held.keys.filter((key) => key.vendor !== vendor);
      else remembered.delete(accountId);
    },
  };
}
