/**
 * Lets only the newest of several overlapping tasks report back. Each call withdraws the tickets given before it.
 */
export function createLatestOnly(): { begin: () => () => boolean; withdraw: () => void } {
  let current = 0;
  return {
    begin() {
      current += 1;
      const mine = current;
      return () => mine === current;
    },
    withdraw() {
      current += 1;
    },
  };
}
