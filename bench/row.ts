/** One line of the benchmark table: our way beside the plain library's, both measured in the same run. */
export interface Row {
  readonly what: string;
  readonly ours: number;
  readonly plain: number;
  readonly ratio: number;
  /** The highest ratio that is still good. */
  readonly limit: number;
  readonly unit: string;
}

export const median = (times: readonly number[]): number =>
  times.toSorted((a, b) => a - b)[times.length >> 1] ?? Number.NaN;

/** What `timeUsualWork` takes on the machine for which the fixed allowances were chosen, while nobody shares it. */
const REFERENCE_MS = 13;
/** More tells that something else is wrong with the machine. */
const MOST_SLOWED = 2;

/** JSON, a search and much new memory, as in most of what is measured here. */
function timeUsualWork(): number {
  const times = Array.from({ length: 15 }, () => {
    const started = performance.now();
    const text = JSON.stringify(Array.from({ length: 20_000 }, (_, id) => ({ id, name: `name ${id}` })));
    JSON.parse(text.replace(/name (\d+)/g, "$1 name"));
    return performance.now() - started;
  });
  return median(times);
}
const atStart = timeUsualWork();

/**
 * So many milliseconds of a quick machine, for whatever is measured between this process's start and now. A rented one may
 * take half as long again from one minute to the next, and a limit must find slow code, not slow minutes.
 */
export const allow = (ms: number): number =>
  ms * Math.min(MOST_SLOWED, Math.max(1, atStart / REFERENCE_MS, timeUsualWork() / REFERENCE_MS));

/** A row whose figure has a fixed allowance in place of a plain way to compare with. */
export function within(what: string, ours: number, allowance: number, unit = "ms"): Row {
  const plain = unit === "ms" ? allow(allowance) : allowance;
  return { what, ours, plain, ratio: ours / plain, limit: 1, unit };
}

/** Takes the times that both ways report in turn, so that a busy machine slows them alike, and compares their medians. */
export async function compareReported(
  what: string,
  limit: number,
  ours: () => Promise<number>,
  plain: () => Promise<number>,
  rounds = 9,
): Promise<Row> {
  await ours();
  await plain();
  const a: number[] = [];
  const b: number[] = [];
  for (let round = 0; round < rounds; round++) {
    a.push(await ours());
    b.push(await plain());
  }
  const [mine, theirs] = [median(a), median(b)];
  return { what, ours: mine, plain: theirs, ratio: mine / theirs, limit, unit: "ms" };
}

const timed = (task: () => unknown) => async () => {
  const started = performance.now();
  await task();
  return performance.now() - started;
};

export const compare = (
  what: string,
  limit: number,
  ours: () => unknown,
  plain: () => unknown,
  rounds?: number,
) => compareReported(what, limit, timed(ours), timed(plain), rounds);
