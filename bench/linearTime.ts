/** Looks for what a hostile text keeps busy, in all that the service and the computer read texts with. */
import { fork } from "node:child_process";
import { once } from "node:events";
import { availableParallelism } from "node:os";
import type { Row } from "./row.ts";
import { importWithVite } from "./service/importWithVite.ts";
import type * as LinearTime from "./service/linearTime.ts";

const SHARE = "--share";
/** Only growth is looked for, which other processes change little: all of it takes one of them ten minutes. */
const PARTS = Math.max(1, Math.floor(availableParallelism() * 0.75));

async function findApart(part: number): Promise<LinearTime.Slow> {
  const child = fork(import.meta.filename, [SHARE, String(part)]);
  const [found] = await Promise.race([
    once(child, "message"),
    once(child, "exit").then(([code]) => Promise.reject(new Error(`A part has ended with ${code}.`))),
  ]);
  child.disconnect();
  return found;
}

export async function run(): Promise<Row[]> {
  const found = await Promise.all(Array.from({ length: PARTS }, (_, part) => findApart(part)));
  return (["regular expressions", "functions"] as const).map((what) => {
    const slow = found.flatMap((part) => part[what]);
    for (const line of slow) console.log(line);
    return {
      what: `${what} that a hostile text keeps busy`,
      ours: slow.length,
      plain: 0,
      ratio: slow.length,
      limit: 0,
      unit: "",
    };
  });
}

if (process.argv[2] === SHARE) {
  process.once("disconnect", () => process.exit());
  const { findSlow } = await importWithVite<typeof LinearTime>("/bench/service/linearTime.ts");
  process.send?.(await findSlow({ part: Number(process.argv[3]), parts: PARTS }));
}
