/**
 * Runs every benchmark of this folder, or those named on the command line, and prints one table. Each has a process of its
 * own, since what one leaves in memory would slow the next.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import { readdirSync } from "node:fs";
import type { Row } from "./row.ts";

const MEASURE = "--measure";

/** In the process of its own, which ends once its figures have arrived: a server left open would keep it alive. */
async function measure(name: string): Promise<void> {
  const { run } = (await import(`./${name}.ts`)) as { run: () => Promise<Row[]> };
  process.once("disconnect", () => process.exit());
  process.send?.(await run());
}

/** Nothing where it has failed and said why. */
async function measureApart(name: string): Promise<Row[] | undefined> {
  const child = fork(import.meta.filename, [MEASURE, name], { serialization: "advanced" });
  let rows: Row[] | undefined;
  child.once("message", (message) => {
    rows = message as Row[];
    child.disconnect();
  });
  await once(child, "exit");
  return rows;
}

const isOver = ({ ratio, limit }: Row) => ratio > limit;

/**
 * A part with a row over its limit is measured twice more, and each row counts with the middle one of its three: a machine
 * that is busy for a moment with something else must not pass for slow code.
 */
async function measureSurely(name: string): Promise<Row[] | undefined> {
  const first = await measureApart(name);
  const over = first?.filter(isOver) ?? [];
  if (!first || over.length === 0) return first;
  console.log(
    `${name}: measured again, ${over.map(({ what, ratio }) => `"${what}" took ${ratio.toFixed(2)}`).join(", ")}`,
  );
  const tries = [first, await measureApart(name), await measureApart(name)];
  return first.map((row) => {
    const same = tries.flatMap((rows) => rows?.find(({ what }) => what === row.what) ?? []);
    return same.toSorted((a, b) => a.ratio - b.ratio)[same.length >> 1] ?? row;
  });
}

async function measureAll(wanted: readonly string[]): Promise<boolean> {
  const names = readdirSync(import.meta.dirname)
    .filter((file) => file.endsWith(".ts") && !["row.ts", "run.ts"].includes(file))
    .map((file) => file.slice(0, -3))
    .filter((name) => wanted.length === 0 || wanted.includes(name));
  const rows: Row[] = [];
  const failed: string[] = [];
  for (const name of names) {
    const started = performance.now();
    const measured = await measureSurely(name);
    // The others take half an hour, and their figures count all the same.
    if (measured) rows.push(...measured);
    else failed.push(name);
    console.log(`${name}: measured in ${((performance.now() - started) / 1_000).toFixed(0)} s`);
  }

  const shown = (value: number) => (value >= 100 ? value.toFixed(0) : value.toPrecision(3));
  console.table(
    rows.map(({ what, ours, plain, ratio, limit, unit }) => ({
      what,
      ours: `${shown(ours)} ${unit}`,
      plain: `${shown(plain)} ${unit}`,
      ratio: ratio.toFixed(2),
      limit: limit.toFixed(2),
      good: ratio <= limit ? "yes" : "NO",
    })),
  );
  if (failed.length > 0) console.log(`Not measured, see above: ${failed.join(", ")}`);
  return failed.length === 0 && !rows.some(isOver);
}

// Otherwise the first server of Vite's sets it to "development", for the builds that are measured later too.
process.env.NODE_ENV = "production";

const [first, name = ""] = process.argv.slice(2);
if (first === MEASURE) await measure(name);
else process.exit((await measureAll(process.argv.slice(2))) ? 0 : 1);
