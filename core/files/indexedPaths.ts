/** The list of what the user has added to the local memory. */
import { join } from "node:path";
import { capList, isRecord } from "#common/normalise.ts";
import { readJsonFile, writeOwnerFile } from "#node/ownerFiles.ts";

export const MAX_INDEXED_PATHS = 100;

export interface IndexedPathEntry {
  readonly path: string;
  readonly sourceType: "file" | "folder";
  readonly indexedAt: string;
  readonly fileCount: number;
  readonly symbolCount: number;
  /** The folder's files of other kinds, and those that can't be read. */
  readonly leftOutCount: number;
  /** Texts of the folder for which there was no room. */
  readonly tooManyCount: number;
  /** It is a single file of which questions draw on the beginning only. */
  readonly isCut?: boolean;
  /** Whose account was signed in. Without one it is for everybody who uses the window. */
  readonly owner?: string;
}

const text = (value: unknown) => (typeof value === "string" ? value : "");
const number = (value: unknown) => (typeof value === "number" && Number.isFinite(value) ? value : 0);

export interface IndexedPaths {
  /** A list that cannot be read at the moment fails: taken for empty, the next change would lose it. */
  load(): Promise<IndexedPathEntry[]>;
  save(entries: readonly IndexedPathEntry[]): Promise<void>;
}

export function createIndexedPaths(userDataPath: string): IndexedPaths {
  const file = join(userDataPath, "indexed-paths.json");
  return {
    load: async () =>
      capList(await readJsonFile(file), MAX_INDEXED_PATHS, (value) => {
        if (!isRecord(value)) return undefined;
        const entry: IndexedPathEntry = {
          path: text(value.path),
          sourceType: value.sourceType === "folder" ? "folder" : "file",
          indexedAt: text(value.indexedAt),
          fileCount: number(value.fileCount),
          symbolCount: number(value.symbolCount),
          leftOutCount: number(value.leftOutCount),
          tooManyCount: number(value.tooManyCount),
          ...(value.isCut === true && { isCut: true }),
          ...(text(value.owner) && { owner: text(value.owner) }),
        };
        return entry.path && entry.indexedAt ? entry : undefined;
      }),
    save: (entries) => writeOwnerFile(file, JSON.stringify(entries.slice(0, MAX_INDEXED_PATHS), null, 2)),
  };
}
