/** The user's shares as they are kept on disk. */
import { isRecord } from "#common/normalise.ts";
import { readJsonFile, setAside, writeOwnerFile } from "#node/ownerFiles.ts";
import { createKeyedQueue } from "#node/queue.ts";
import type { FileShareRecord } from "./types.ts";

type Shares = readonly FileShareRecord[];

const VERSION = 1;

const isShare = (value: unknown): value is FileShareRecord =>
  isRecord(value) &&
  typeof value.id === "string" &&
  typeof value.path === "string" &&
  Array.isArray(value.members) &&
  Array.isArray(value.activity);

export function createSharesFile(path: string) {
  const queue = createKeyedQueue();
  let loaded: Shares | undefined;

  async function load(): Promise<Shares> {
    if (loaded) return loaded;
    const file = await readJsonFile(path);
    const usable = isRecord(file) && file.version === VERSION && Array.isArray(file.shares);
    if (file !== undefined && !usable) setAside(path);
    // A change may have come in between.
    loaded ??= usable ? (file.shares as unknown[]).filter(isShare) : [];
    return loaded;
  }

  return {
    load,
    /** One change after another, each kept only once it is on disk. */
    change: <T>(edit: (shares: Shares) => [Shares, T]): Promise<T> =>
      queue.run("shares", async () => {
        const earlier = await load();
        const [shares, result] = edit(earlier);
        if (shares !== earlier) await writeOwnerFile(path, JSON.stringify({ version: VERSION, shares }));
        loaded = shares;
        return result;
      }),
  };
}
