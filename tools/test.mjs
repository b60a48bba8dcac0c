/** `npm test`: every check that CI runs, in one command that works in a fresh clone. */
import { spawn, spawnSync } from "node:child_process";
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, relative } from "node:path";
import { fail, prepare, root } from "./prepare.mjs";
import { withKeyring } from "./sessionBus.mjs";

const { meanwhile } = await prepare({ forTests: true });

const reports = mkdtempSync(join(tmpdir(), "corvane-tests-"));
process.on("exit", () => rmSync(reports, { recursive: true, force: true }));

const unit = join(reports, "unit.json");
const walks = join(reports, "walks.json");

/** Need no database, and each only one or two processors. */
const CHECKS = {
  "Style and common faults": ["npx", "biome", "ci", "."],
  Types: ["npx", "tsc", "-b"],
  Build: ["node", "tools/build.mjs"],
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

function report(title, started, hasPassed) {
  const seconds = ((Date.now() - started) / 1000).toFixed(0);
  console.log(`== ${title}: ${hasPassed ? "passed" : "FAILED"} in ${seconds} s`);
  return hasPassed;
}

/** What a check says comes in one piece, since others run beside it. */
const check = ([title, [command, ...args]]) =>
  new Promise((resolve) => {
    const started = Date.now();
    const child = spawn(command, args, { cwd: root, stdio: ["ignore", "pipe", "pipe"] });
    const said = [];
    for (const output of [child.stdout, child.stderr]) output.on("data", (piece) => said.push(piece));
    child.on("close", (code) => {
      process.stdout.write(`\n== ${title}\n${Buffer.concat(said)}`);
      resolve(report(title, started, code === 0) ? [] : [title]);
    });
  });

function test([title, { command, args, stdio }]) {
  console.log(`\n== ${title}`);
  const started = Date.now();
  const env = { ...process.env, PLAYWRIGHT_JSON_OUTPUT_NAME: walks };
  const { status } = spawnSync(command, args, { cwd: root, env, stdio });
  return report(title, started, status === 0) ? [] : [title];
}

const faults = (await meanwhile(() => Promise.all(Object.entries(CHECKS).map(check)))).flat();
if (faults.length > 0) fail(`Failed: ${faults.join(", ")}.`);
const failed = Object.entries(TESTS).flatMap(test);

/** A runner that broke down has left no report. */
const read = (report) => (existsSync(report) ? JSON.parse(readFileSync(report, "utf8")) : {});
const {
  testResults = [],
  numPassedTests = 0,
  numFailedTests = 0,
  numPendingTests = 0,
  numTodoTests = 0,
} = read(unit);
const { expected = 0, unexpected = 0, flaky = 0, skipped = 0 } = read(walks).stats ?? {};
const passed = numPassedTests + expected + flaky;
const left = numPendingTests + numTodoTests + skipped;

/** Some messages hold a whole page. */
const MOST_OF_MESSAGE = 1_000;
/** Failed unit tests are named again at the end, where the walks' long output doesn't hide them. */
for (const { name, message, assertionResults } of testResults) {
  const file = relative(root, name);
  if (message) console.log(`\n${file}\n${message}`);
  for (const { status, fullName, failureMessages } of assertionResults) {
    if (status === "failed")
      console.log(`\n${file} › ${fullName}\n${failureMessages.join("\n").slice(0, MOST_OF_MESSAGE)}`);
  }
}
console.log(`\n${passed} passed, ${numFailedTests + unexpected} failed, ${left} skipped`);
if (failed.length > 0) fail(`Failed: ${failed.join(", ")}.`);
