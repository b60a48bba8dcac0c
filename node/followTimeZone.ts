/**
 * Node.js reads the computer's time zone once. What runs for weeks travels with its computer, and would tell models another
 * day than the clock shows.
 */
import { watchFile } from "node:fs";

export function followTimeZone(file = "/etc/localtime", everyMs = 30_000): void {
  // Whoever has named one for the program means that one.
  if (process.env.TZ) return;
  watchFile(file, { persistent: false, interval: everyMs }, () => {
    // Node.js looks anew whenever the variable changes, also when there was none.
    delete process.env.TZ;
  });
}
