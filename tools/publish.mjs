/**
 * Puts a finished build in place without disturbing whoever uses the one before: another build in the same checkout,
 * or a running test. Files are renamed into place one by one, and older ones stay for a while.
 */
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, statSync, utimesSync } from "node:fs";
import { dirname, join } from "node:path";

const listFiles = (folder) =>
  readdirSync(folder, { recursive: true }).filter((name) =>
    statSync(join(folder, name), { throwIfNoEntry: false })?.isFile(),
  );

/**
 * Moves the staged files into `folder`, pages last since they name the others. Returns their names. The files of the
 * `earlier` build are new as of now: whoever runs on them needs them for a while yet.
 */
export function publish(staged, folder, earlier = []) {
  const now = new Date();
  for (const path of earlier.map((name) => join(folder, name)))
    if (existsSync(path)) utimesSync(path, now, now);
  const files = listFiles(staged).sort((a, b) => a.endsWith(".html") - b.endsWith(".html"));
  for (const name of files) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    renameSync(join(staged, name), join(folder, name));
  }
  return files;
}

/** Removes the files of earlier builds, `keptMs` after they were replaced. */
export function prune(folder, currentFiles, keptMs) {
  const current = new Set(currentFiles);
  for (const name of listFiles(folder)) {
    const path = join(folder, name);
    const madeAt = statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;
    if (!current.has(name) && Date.now() - madeAt >= keptMs) rmSync(path, { force: true });
  }
}
