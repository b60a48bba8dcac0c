/** The computer goes to sleep, and wakes up. */
import type { Bus } from "./bus.ts";

/**
 * Resolves once the bus has accepted the match rule. PrepareForSleep carries one boolean: true
 * before sleeping, false after waking.
 */
export function followPower(bus: Bus, changed: (event: "suspend" | "resume") => void): Promise<void> {
  const login = "org.freedesktop.login1";
  return bus.listen(
    {
      sender: login,
      path: "/org/freedesktop/login1",
      interface: `${login}.Manager`,
      member: "PrepareForSleep",
    },
    ([begins]) => changed(begins ? "suspend" : "resume"),
  );
}
