/** Finds and reads the files in a repository from which coding tools take their instructions. */
import { readTextFile } from "#common/decodeText.ts";

export interface ContextFile {
  path: string;
  text: string;
}

const CURSOR_RULES = "Cursor rules";

/**
 * `readRepositoryContextFiles` reads these in turn, so their order here is the order of its
 * results.
 */
export const CONTEXT_SYNC_FILES = [
  { path: "CLAUDE.md", label: "CLAUDE.md" },
  { path: "AGENTS.md", label: "AGENTS.md" },
  { path: ".cursorrules", label: CURSOR_RULES },
  { path: ".github/copilot-instructions.md", label: "GitHub Copilot instructions" },
];

const withSlashes = (path: string) => path.replaceAll("\\", "/");
const fileNameOf = (path: string) => withSlashes(path).split("/").at(-1) ?? "";

/**
 * Matches by the end of the path, so `C:\repo\.github\copilot-instructions.md` is labelled "GitHub
 * Copilot instructions". Any other path gets its bare file name, or the whole path where it ends
 * in a slash and the name is empty.
 */
export function contextFileLabel(path: string): string {
  const known = CONTEXT_SYNC_FILES.find((file) => withSlashes(path).endsWith(file.path));
  return known?.label ?? (path.endsWith(".mdc") ? CURSOR_RULES : fileNameOf(path) || path);
}

/**
 * Compares bare file names, so `docs/CLAUDE.md` counts too, in whatever folder it lies.
 */
export const isContextFileName = (path: string): boolean =>
  path.endsWith(".mdc") || CONTEXT_SYNC_FILES.some((file) => fileNameOf(file.path) === fileNameOf(path));

/**
 * Rejects as soon as one folder is missing, since `getDirectoryHandle` creates none unless asked.
 * With no names it returns the root itself.
 */
async function openFolder(root: FileSystemDirectoryHandle, names: string[]) {
  let folder = root;
  for (const name of names) folder = await folder.getDirectoryHandle(name);
  return folder as FileSystemDirectoryHandle & { values(): AsyncIterable<FileSystemHandle> };
}

const readText = async (handle: FileSystemFileHandle) => readTextFile(await handle.getFile());

/** What is missing or can't be read is skipped. */
export async function readRepositoryContextFiles(root: FileSystemDirectoryHandle): Promise<ContextFile[]> {
  const files: ContextFile[] = [];
  for (const { path } of CONTEXT_SYNC_FILES) {
    // `.github/copilot-instructions.md` is split into the folder `.github` and the file name;
    // `CLAUDE.md` leaves no folders and is looked up in the root.
    const text = await openFolder(root, path.split("/").slice(0, -1))
      .then((folder) => folder.getFileHandle(fileNameOf(path)))
      .then(readText)
      .catch(() => undefined);
    // Compared with `undefined`, so that an empty file is still listed.
    if (text !== undefined) files.push({ path, text });
  }
  try {
    for await (const entry of (await openFolder(root, [".cursor", "rules"])).values())
      if (entry.kind === "file" && entry.name.endsWith(".mdc"))
        files.push({
          path: `.cursor/rules/${entry.name}`,
          text: await readText(entry as FileSystemFileHandle),
        });
  } catch {
    // Most repositories have no such folder.
  }
  return files;
}

/**
 * `webkitRelativePath` is empty for files that were picked singly, hence the fallback to the name.
 * The results keep the order of the choice, and one failed read rejects the whole promise.
 */
export const readContextFilesFromList = (chosen: readonly File[]): Promise<ContextFile[]> =>
  Promise.all(
    chosen
      .map((file) => ({ file, path: file.webkitRelativePath || file.name }))
      .filter(({ path }) => isContextFileName(path))
      .map(async ({ file, path }) => ({ path, text: await readTextFile(file) })),
  );
