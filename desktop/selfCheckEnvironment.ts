/** Points a self-check's daemon and service away from the user's own. Runs before any module reads these variables. */
import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { join } from "node:path";
import { selfCheckFolder } from "#node/selfCheckMode.ts";

async function findFreePort(): Promise<number> {
  const probe = createServer().listen(0, "127.0.0.1");
  await once(probe, "listening");
  const { port } = probe.address() as AddressInfo;
  await new Promise((closed) => probe.close(closed));
  return port;
}

export async function isolateSelfCheck({ env } = process): Promise<void> {
  env.DRIFTWELL_IPC_ENDPOINT ||= join(selfCheckFolder(), "daemon.sock");
  env.DRIFTWELL_IPC_TOKEN_FILE ||= join(selfCheckFolder(), "daemon", "ipc-token");
  env.CORVANE_CLOUD_DATA ||= join(selfCheckFolder(), "cloud");
  env.CORVANE_CLOUD_PORT ||= String(await findFreePort());
}
