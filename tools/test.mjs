/** `npm test`: every check that CI runs, in one command that works in a fresh clone. */
import { spawnSync } from "node:child_process";
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fail, prepare, root } from "./prepare.mjs";
import { withKeyring } from "./sessionBus.mjs";

prepare({ forTests: true });

const reports = mkdtempSync(join(tmpdir(), "corvane-tests-"));
process.on("exit", () => rmSync(reports, { recursive: true, force: true }));

const unit = join(reports, "unit.json");
const walks = join(reports, "walks.json");

const here = ([command, ...args]) => ({ command, args, stdio: ["ignore", "inherit", "inherit"] });
const CHECKS = {
  "Style and common faults": here(["npx", "biome", "ci", "."]),
  Types: here(["npx", "tsc", "-b"]),
  Build: here(["node", "tools/build.mjs"]),
};
const TESTS = {
  "Unit tests": withKeyring([
    "npx",
    "vitest",
    "run",
    "--reporter=default",
    "--reporter=json",
    `--outputFile=${unit}`,
  ]),
  "Walks through the running application": withKeyring(["npx", "playwright", "test", "--reporter=list,json"]),
};

function passes([title, { command, args, stdio }]) {
  console.log(`\n== ${title}`);
  const started = Date.now();
  const env = { ...process.env, PLAYWRIGHT_JSON_OUTPUT_NAME: walks };
  const { status } = spawnSync(command, args, { cwd: root, env, stdio });
  const outcome = status === 0 ? "passed" : "FAILED";
  console.log(`== ${title}: ${outcome} in ${((Date.now() - started) / 1000).toFixed(0)} s`);
  return status === 0;
}

for (const check of Object.entries(CHECKS)) if (!passes(check)) fail(`${check[0]}: failed.`);
const failed = Object.entries(TESTS)
  .filter((test) => !passes(test))
  .map(([title]) => title);

/** A runner that broke down has left no report. */
const read = (report) => (existsSync(report) ? JSON.parse(readFileSync(report, "utf8")) : {});
const { numPassedTests = 0, numFailedTests = 0, numPendingTests = 0, numTodoTests = 0 } = read(unit);
const { expected = 0, unexpected = 0, flaky = 0, skipped = 0 } = read(walks).stats ?? {};
const passed = numPassedTests + expected + flaky;
const left = numPendingTests + numTodoTests + skipped;
console.log(`\n${passed} passed, ${numFailedTests + unexpected} failed, ${left} skipped`);
if (failed.length > 0) fail(`Failed: ${failed.join(", ")}.`);
