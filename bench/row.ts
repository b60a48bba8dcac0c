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

/** Times both ways in turn, so that a busy machine slows them alike, and compares their medians. */
export async function compare(
  what: string,
  limit: number,
  ours: () => unknown,
  plain: () => unknown,
  rounds = 9,
): Promise<Row> {
  const time = async (task: () => unknown) => {
    const started = performance.now();
    await task();
    return performance.now() - started;
  };
  const median = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1] ?? Number.NaN;
  await ours();
  await plain();
  const a: number[] = [];
  const b: number[] = [];
  for (let round = 0; round < rounds; round++) {
    a.push(await time(ours));
    b.push(await time(plain));
  }
  const [mine, theirs] = [median(a), median(b)];
  return { what, ours: mine, plain: theirs, ratio: mine / theirs, limit, unit: "ms" };
}
