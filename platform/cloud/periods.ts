/** Days and months as limits and reports count them: in UTC. Times are milliseconds since 1970. */

export const DAY_MS = 86_400_000;

export const startOfDay = (time: number): number => Math.floor(time / DAY_MS) * DAY_MS;

export function startOfMonth(time: number): number {
  const date = new Date(time);
  return Date.UTC(date.getUTCFullYear(), date.getUTCMonth(), 1);
}
