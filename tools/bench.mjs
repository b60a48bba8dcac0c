/**
 * `npm run bench`: measures ours against the plain thing underneath, both in the same run, and prints one
 * table. A ratio over its limit makes the command fail.
 */
import { spawnSync } from "node:child_process";
import { build } from "./build.mjs";
import { prepare, root } from "./prepare.mjs";
import { withKeyring } from "./sessionBus.mjs";

const { meanwhile } = await prepare({ forTests: true });
await meanwhile(build);
const { command, args, stdio } = withKeyring(["npx", "tsx", "bench/run.ts", ...process.argv.slice(2)]);
const { status } = spawnSync(command, args, { cwd: root, stdio });
process.exitCode = status ?? 1;
