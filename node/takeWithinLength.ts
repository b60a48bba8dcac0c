/** Far above what people write, and read in some 40 ms: a longer list would hold up everybody else. */
const MOST_CHARACTERS = 16_000_000;
/** The shortest rows take time too. */
const MOST_ROWS = 20_000;

/** The first rows whose texts are together no longer than that, and at least one. Of an open statement the rest is not read. */
export function takeWithinLength<Row>(
  rows: Iterable<Row>,
  lengthOf: (row: Row) => number,
  most = MOST_CHARACTERS,
): Row[] {
  const taken: Row[] = [];
  let length = 0;
  for (const row of rows) {
    length += lengthOf(row);
    if (length > most && taken.length > 0) break;
    taken.push(row);
    if (taken.length === MOST_ROWS) break;
  }
  return taken;
}
