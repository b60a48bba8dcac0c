/** Quiet hours that hold at the moment: a whole day from 00:00 to 23:59 would end a minute before midnight. */
export function quietHoursAroundNow() {
  const [start, end] = [-1, 1].map((hours) =>
    new Date(Date.now() + hours * 3_600_000).toISOString().slice(11, 16),
  );
  return { enabled: true, start, end, tz: "UTC" };
}
