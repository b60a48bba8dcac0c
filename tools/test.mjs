/** `npm test`: every check that CI runs, in one command that works in a fresh clone. */
import { spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fail, prepare, root } from "./prepare.mjs";

prepare({ forTests: true });

const reports = mkdtempSync(join(tmpdir(), "corvane-tests-"));
process.on("exit", () => rmSync(reports, { recursive: true, force: true }));

const keyring = ["dbus-run-session", "--", "tools/withKeyring.sh"];
const unit = join(reports, "unit.json");
const walks = join(reports, "walks.json");

const CHECKS = [
  ["Style and common faults", ["npx", "biome", "ci", "."]],
  ["Types", ["npx", "tsc", "-b"]],
  ["Build", ["node", "tools/build.mjs"]],
];
const TESTS = [
  [
    "Unit tests",
    [...keyring, "npx", "vitest", "run", "--reporter=default", "--reporter=json", `--outputFile=${unit}`],
  ],
  [
    "Walks through the running application",
    [...keyring, "npx", "playwright", "test", "--reporter=list,json"],
  ],
];

function passes([title, [command, ...args]]) {
  console.log(`\n== ${title}`);
  const started = Date.now();
  const env = { ...process.env, PLAYWRIGHT_JSON_OUTPUT_NAME: walks };
  const { status } = spawnSync(command, args, { cwd: root, env, stdio: ["ignore", "inherit", "inherit"] });
  const outcome = status === 0 ? "passed" : "FAILED";
  console.log(`== ${title}: ${outcome} in ${((Date.now() - started) / 1000).toFixed(0)} s`);
  return status === 0;
}

for (const check of CHECKS) if (!passes(check)) fail(`${check[0]}: failed.`);
const failed = TESTS.filter((test) => !passes(test)).map(([title]) => title);

const read = (report) => JSON.parse(readFileSync(report, "utf8"));
const { numPassedTests, numFailedTests, numPendingTests, numTodoTests } = read(unit);
const { expected, unexpected, flaky, skipped } = read(walks).stats;
console.log(
  `\n${numPassedTests + expected + flaky} passed, ${numFailedTests + unexpected} failed, ${numPendingTests + numTodoTests + skipped} skipped`,
);
if (failed.length > 0) fail(`Failed: ${failed.join(", ")}.`);
