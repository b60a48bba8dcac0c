/** The browser says nothing when its graphics process is lost, so that process is looked for now and then. */
import type { Connection } from "./client.ts";
import { isAlive } from "./profile.ts";

export function watchGraphics(connection: Connection, lost: () => void, every = 30_000): void {
  let known: number | undefined;
  const look = async () => {
    if (known !== undefined && isAlive(known)) return;
    const { processInfo } = await connection.browser.send("SystemInfo.getProcessInfo");
    const current = processInfo.find(({ type }) => type === "GPU")?.id;
    if (known !== undefined && current !== known) lost();
    known = current;
  };
  const timer = setInterval(() => look().catch(() => {}), every);
  timer.unref();
  connection.onClosed(() => clearInterval(timer));
}
