/** The places of the largest values, the first ones where many are equal. */
export function listLargest(values: Float64Array, count: number): number[] {
  /** In rising order. To sort ten thousand values takes longer than to compare most of them with one. */
  const largest = new Float64Array(count).fill(Number.NEGATIVE_INFINITY);
  for (const value of values) {
    if (value <= (largest[0] as number)) continue;
    let at = 1;
    for (; at < count && (largest[at] as number) < value; at++) largest[at - 1] = largest[at] as number;
    largest[at - 1] = value;
  }
  const least = largest[0] as number;
  const [larger, equal]: [number[], number[]] = [[], []];
  for (let at = 0; at < values.length; at++) {
    if ((values[at] as number) > least) larger.push(at);
    else if (values[at] === least) equal.push(at);
  }
  return [...larger, ...equal.slice(0, count - larger.length)];
}
