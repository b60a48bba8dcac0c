/** `npm test`: every check that CI runs, in one command that works in a fresh clone. */
import { spawnSync } from "node:child_process";
import { fail, prepare, root } from "./prepare.mjs";

prepare({ forTests: true });

const keyring = ["dbus-run-session", "--", "tools/withKeyring.sh"];
const steps = [
  ["Style and common faults", ["npx", "biome", "ci", "."]],
  ["Types", ["npx", "tsc", "-b"]],
  ["Build", ["node", "tools/build.mjs"]],
  ["Unit tests", [...keyring, "npx", "vitest", "run"]],
  ["Walks through the running application", [...keyring, "npx", "playwright", "test"]],
];

for (const [title, [command, ...args]] of steps) {
  console.log(`\n== ${title}`);
  const started = Date.now();
  const { status } = spawnSync(command, args, { cwd: root, stdio: "inherit" });
  if (status !== 0) fail(`${title}: failed.`);
  console.log(`== ${title}: passed in ${((Date.now() - started) / 1000).toFixed(1)} s`);
}
