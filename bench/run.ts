/** Runs every benchmark of this folder, or those named on the command line, and prints one table. */
import { readdirSync } from "node:fs";
import type { Row } from "./row.ts";

// Otherwise the first server of Vite's sets it to "development", for the builds that are measured later too.
process.env.NODE_ENV = "production";

const wanted = process.argv.slice(2);
const names = readdirSync(import.meta.dirname)
  .filter((file) => file.endsWith(".ts") && !["row.ts", "run.ts"].includes(file))
  .map((file) => file.slice(0, -3))
  .filter((name) => wanted.length === 0 || wanted.includes(name));

const rows: Row[] = [];
const failed: string[] = [];
for (const name of names) {
  const { run } = (await import(`./${name}.ts`)) as { run: () => Promise<Row[]> };
  const started = performance.now();
  try {
    rows.push(...(await run()));
  } catch (failure) {
    // The others take half an hour, and their figures count all the same.
    failed.push(name);
    console.error(failure);
  }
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
process.exit(failed.length === 0 && rows.every((row) => row.ratio <= row.limit) ? 0 : 1);
