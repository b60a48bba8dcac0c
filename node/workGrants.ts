/**
 * The folders that local work may touch. Each was chosen by the user in the system's own dialog, is kept under
 * its real path, and is looked at again at every use: a link put in its place leads nowhere.
 */

import { randomUUID } from "node:crypto";
import { realpath as resolveLinks, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { posix, win32 } from "node:path";
import { isRecord } from "#common/normalise.ts";
import { CodedError } from "./errors.ts";
import { isMissing } from "./ownerFiles.ts";
import { createKeyedQueue } from "./queue.ts";
import { relativePathWithin } from "./relativePathWithin.ts";

export interface WorkGrant {
  readonly id: string;
  readonly path: string;
  readonly label: string;
  readonly createdAt: string;
  /** The account that was signed in. */
  readonly owner?: string | undefined;
}
export type WorkGrantView = Pick<WorkGrant, "id" | "label" | "createdAt">;

export interface GrantStoreOptions {
  readonly load?: () => unknown;
  readonly save?: (grants: readonly WorkGrant[]) => unknown;
  readonly realpath?: (path: string) => Promise<string>;
  readonly platform?: string;
  readonly home?: string;
  readonly id?: () => string;
  /** Whose account is signed in. */
  readonly findOwner?: () => string | undefined;
}

export type GrantStore = ReturnType<typeof createGrantStore>;

const isGrant = (value: unknown): value is WorkGrant =>
  isRecord(value) && typeof value.id === "string" && typeof value.path === "string";

const viewOf = ({ id, label, createdAt }: WorkGrant): WorkGrantView => ({ id, label, createdAt });

/**
 * By its path, the name of each folder. Many keep a "Papers" for each client: what would be taken for another one bears the
 * folder above it in which it differs.
 */
export function nameFolders(paths: readonly string[]): ReadonlyMap<string, string> {
  const partsOf = (path: string) => path.split(/[/\\]/).filter(Boolean).reverse();
  return new Map(
    paths.map((path) => {
      const [name = "Repository", ...above] = partsOf(path);
      const alike = paths.filter((other) => other !== path && partsOf(other)[0] === name);
      const telling = above.find((folder, at) => alike.every((other) => partsOf(other)[at + 1] !== folder));
      const isTold = alike.length > 0 && telling;
      return [path, isTold ? `${name.slice(0, 40)} (${telling.slice(0, 37)})` : name.slice(0, 80)];
    }),
  );
}

export function createGrantStore({
  load = () => [],
  save = () => undefined,
  realpath = resolveLinks,
  platform = process.platform,
  home = homedir(),
  id = randomUUID,
  findOwner = () => undefined,
}: GrantStoreOptions = {}) {
  const paths = platform === "win32" ? win32 : posix;
  const { resolve, isAbsolute, parse, basename, dirname, join } = paths;
  const stored = load();
  let grants: readonly WorkGrant[] = Array.isArray(stored) ? stored.filter(isGrant) : [];
  const queue = createKeyedQueue();
  const inOrder = <T>(change: () => Promise<T>) => queue.run("grants", change);

  const compared = (path: string) => (platform === "win32" ? path.toLowerCase() : path);
  const same = (a: string, b: string) => compared(a) === compared(b);
  const contains = (root: string, path: string) =>
    relativePathWithin(compared(root), compared(path), paths) !== undefined;

  /** Two people may use one computer: the folders of one are nothing for the other's agents. */
  function isOpen({ owner }: WorkGrant): boolean {
    const present = findOwner();
    return !present || !owner || owner === present;
  }

  async function checkedFolder(selected: string): Promise<string> {
    const path = await realpath(selected);
    if (!(await stat(path)).isDirectory())
      throw new CodedError("GRANT_REFUSED", "The selected path is not a folder.");
    if (!isAbsolute(path) || path.startsWith("\\\\") || same(path, parse(path).root))
      throw new CodedError("GRANT_REFUSED", "Choose a repository folder, not a drive root or network share.");
    const homes = [resolve(home), await realpath(home).catch(() => home)];
    if (homes.some((one) => contains(path, one)))
      throw new CodedError("GRANT_REFUSED", "Choose a repository folder, not your whole home folder.");
    return path;
  }

  /** The real place of a path whose end may not exist yet. */
  async function realPlace(path: string): Promise<string> {
    const missing: string[] = [];
    for (let at = path; ; at = dirname(at)) {
      try {
        return join(await realpath(at), ...missing);
      } catch (failure) {
        if (!isMissing(failure) || dirname(at) === at)
          throw new Error("Path could not be verified inside the authorized repository.");
        missing.unshift(basename(at));
      }
    }
  }

  return {
    list(): WorkGrantView[] {
      const open = grants.filter(isOpen);
      const names = nameFolders(open.map(({ path }) => path));
      return open.map((grant) => ({ ...viewOf(grant), label: names.get(grant.path) ?? grant.label }));
    },

    /** Only for a path that the user has chosen in this process's own dialog. */
    add: (selected: string): Promise<WorkGrantView> =>
      inOrder(async () => {
        const path = await checkedFolder(selected);
        const known = grants.find((grant) => same(grant.path, path));
        if (known && isOpen(known)) return viewOf(known);
        const label = basename(path).slice(0, 80) || "Repository";
        const grant = known
          ? // What a second account grants too is for both.
            { ...known, owner: undefined }
          : { id: id(), path, label, createdAt: new Date().toISOString(), owner: findOwner() };
        const next = [...grants.filter((one) => one !== known), grant];
        // In force only once it is stored.
        await save(next);
        grants = next;
        return viewOf(grant);
      }),

    /** Withdrawn at once, even when that cannot be stored. */
    revoke: (grantId: string): Promise<{ revoked: boolean }> =>
      inOrder(async () => {
        const kept = grants.filter((grant) => grant.id !== grantId || !isOpen(grant));
        if (kept.length === grants.length) return { revoked: false };
        grants = kept;
        await save(grants);
        return { revoked: true };
      }),

    async resolveWithinGrant(grantId: string, inner = ""): Promise<string> {
      const grant = grants.find((one) => one.id === grantId);
      if (!grant) throw new Error("This repository is not authorized.");
      const escapes = () => new Error("Path escapes the authorized repository.");
      if (typeof inner !== "string" || isAbsolute(inner)) throw escapes();
      const root = await realpath(grant.path).catch(() => {
        throw new Error("The authorized repository is no longer available.");
      });
      if (!same(root, grant.path)) throw new Error("The authorized repository moved; authorize it again.");
      const wanted = resolve(root, inner);
      if (!contains(root, wanted)) throw escapes();
      const place = await realPlace(wanted);
      if (!contains(root, place)) throw escapes();
      return place;
    },
  };
}

/** The folders of all grants that still hold, by grant id. */
export async function grantedRepos(grants: GrantStore): Promise<Record<string, string>> {
  const repos: Record<string, string> = {};
  for (const { id } of grants.list()) {
    const folder = await grants.resolveWithinGrant(id).catch(() => undefined);
    if (folder) repos[id] = folder;
  }
  return repos;
}
