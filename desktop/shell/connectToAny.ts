/** Connects to the first of a host's addresses that answers, as browsers do (RFC 8305). */
import type { Socket } from "node:net";

/** An address that stays silent this long gets company from the next one. */
const ATTEMPT_DELAY_MS = 250;

export function connectToAny(
  addresses: readonly string[],
  connect: (address: string) => Socket,
): Promise<Socket> {
  const untried = [...addresses];
  const attempts = new Set<Socket>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  return new Promise((resolve, reject) => {
    function tryNext(): void {
      clearTimeout(timer);
      const address = untried.shift();
      if (address === undefined) {
        if (attempts.size === 0) reject(new Error("No address of the host answered."));
        return;
      }
      const socket = connect(address);
      attempts.add(socket);
      timer = setTimeout(tryNext, ATTEMPT_DELAY_MS);
      socket.on("error", () => attempts.delete(socket) && tryNext());
      socket.once("connect", () => {
        clearTimeout(timer);
        for (const other of attempts) if (other !== socket) other.destroy();
        attempts.clear();
        resolve(socket);
      });
    }
    tryNext();
  });
}
