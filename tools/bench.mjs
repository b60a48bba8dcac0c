/**
 * `npm run bench`: measures ours against the plain thing underneath, both in the same run, and prints one
 * table. A ratio over its limit makes the command fail.
 */
import { spawnSync } from "node:child_process";
import { root } from "./prepare.mjs";

const { status } = spawnSync(
  "dbus-run-session",
  ["--", "tools/withKeyring.sh", "npx", "tsx", "bench/run.ts", ...process.argv.slice(2)],
  { cwd: root, stdio: "inherit" },
);
process.exitCode = status ?? 1;
