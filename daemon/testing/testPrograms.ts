/** For tests: the daemon and its tool as the executables that users get, in a folder of the test's own. */
import { execFileSync } from "node:child_process";
import { join } from "node:path";

export function buildPrograms(folder: string) {
  execFileSync(process.execPath, [join(import.meta.dirname, "../build.mjs"), folder]);
  // Outside the source tree the packages with native parts have to be pointed at.
  return { folder, env: { ...process.env, NODE_PATH: join(import.meta.dirname, "../../node_modules") } };
}
