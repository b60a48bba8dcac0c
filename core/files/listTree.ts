/** What a share shows of itself: a bounded listing without links and without what holds credentials. */
import type { Dirent, Stats } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import { isCredentialFile, isCredentialFolder } from "#node/sensitivePaths.ts";

export const MAX_TREE_ENTRIES = 200;
export const MAX_TREE_DEPTH = 4;
/** How much of a folder is listed, page by page, for a device that copies it. */
export const COPY_LIMITS = { maxEntries: 10_000, maxDepth: 32 };
const TOOL_FOLDERS = [".git", "node_modules"];
/** What systems put at the top of a disk: its own trash, which holds what was deleted, and what only they may read. */
const DISK_FOLDER = /^(?:\.trash(?:-\d+|es)?|lost\+found|\$recycle\.bin|system volume information)$/i;
/** Packages are fetched again on the other device. */
const MISSED_BY_NOBODY = new RegExp(`${DISK_FOLDER.source}|^node_modules$`, "i");

export const isDiskFolder = (name: string): boolean => DISK_FOLDER.test(name);
export const isHiddenFolder = (name: string): boolean =>
  TOOL_FOLDERS.includes(name.toLowerCase()) || isDiskFolder(name) || isCredentialFolder(name);
/** What another device sends lies beside its place until all of it has come. */
export const ARRIVING = ".corvane.";
const isArriving = (name: string) => name.startsWith(ARRIVING) && name.endsWith(".tmp");
export const isHiddenFile = (name: string): boolean => isCredentialFile(name) || isArriving(name);

export interface TreeEntry {
  /** Relative to the share, with "/" between its parts. */
  readonly path: string;
  readonly type: "folder" | "file";
  readonly sizeBytes?: number;
  /** Milliseconds since 1970. */
  readonly modifiedAt?: number;
}

export interface Tree {
  readonly entries: TreeEntry[];
  /** What its user may miss elsewhere: links, and what bears the name of credentials or of a tool's folder. */
  readonly leftOut: TreeEntry[];
  readonly truncated: boolean;
  readonly totalBytes: number;
}

/** The file system as far as shares look at it. */
export interface ShareFiles {
  stat(path: string): Promise<Pick<Stats, "isDirectory" | "isFile" | "size" | "mtimeMs">>;
  readdir(path: string): Promise<Dirent[]>;
}

export const shareFiles: ShareFiles = {
  stat,
  readdir: (path) => readdir(path, { withFileTypes: true }),
};

export async function listTree(
  root: string,
  { maxEntries = MAX_TREE_ENTRIES, maxDepth = MAX_TREE_DEPTH, files = shareFiles } = {},
): Promise<Tree> {
  const info = await files.stat(root);
  if (!info.isDirectory()) {
    const only: TreeEntry = {
      path: basename(root),
      type: "file",
      sizeBytes: info.size,
      modifiedAt: info.mtimeMs,
    };
    return { entries: [only], leftOut: [], truncated: false, totalBytes: info.size };
  }

  // One collator for all: comparing each pair by itself takes minutes in a very large folder.
  const { compare } = new Intl.Collator();
  const entries: TreeEntry[] = [];
  const leftOut: TreeEntry[] = [];
  const leaveOut = (entry: TreeEntry) => {
    if (leftOut.length < maxEntries) leftOut.push(entry);
  };
  let truncated = false;
  let totalBytes = 0;

  async function visit(folder: string, parent: string, depth: number): Promise<void> {
    const found = await files.readdir(folder).catch(() => {
      truncated = true;
      return [];
    });
    found.sort((a, b) => compare(a.name, b.name));
    for (const item of found) {
      const { name } = item;
      const path = parent === "" ? name : `${parent}/${name}`;
      const full = () => entries.length >= maxEntries;
      if (item.isDirectory()) {
        if (isHiddenFolder(name)) {
          if (!MISSED_BY_NOBODY.test(name)) leaveOut({ path, type: "folder" });
          continue;
        }
        if (full()) {
          truncated = true;
          return;
        }
        entries.push({ path, type: "folder" });
        if (depth < maxDepth) await visit(join(folder, name), path, depth + 1);
        else truncated = true;
      } else if (item.isSymbolicLink()) leaveOut({ path, type: "file" });
      else if (item.isFile() && !isArriving(name)) {
        const { size: sizeBytes, mtimeMs: modifiedAt } = await files
          .stat(join(folder, name))
          .catch(() => ({ size: 0, mtimeMs: 0 }));
        if (isHiddenFile(name)) {
          leaveOut({ path, type: "file", sizeBytes, modifiedAt });
          continue;
        }
        totalBytes += sizeBytes;
        if (full()) {
          truncated = true;
          return;
        }
        entries.push({ path, type: "file", sizeBytes, modifiedAt });
      }
    }
  }
  await visit(root, "", 1);
  return { entries, leftOut, truncated, totalBytes };
}
