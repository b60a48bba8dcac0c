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

/** A row whose figure has a fixed allowance in place of a plain way to compare with. */
export const within = (what: string, ours: number, allowance: number, unit = "ms"): Row => ({
  what,
  ours,
  plain: allowance,
  ratio: ours / allowance,
  limit: 1,
  unit,
});

export const median = (times: readonly number[]): number =>
  times.toSorted((a, b) => a - b)[times.length >> 1] ?? Number.NaN;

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
