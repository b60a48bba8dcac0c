/**
 * For tests: one computer of a user, as the application assembles it, with a data directory and credential store
 * of its own. Each line on its input is a call, `[target, operation, ...parameters]`; each gets one line back.
 */
import { join } from "node:path";
import { createInterface } from "node:readline";
import { createDefaultKeystore } from "#core/identity/keystore.ts";
import { createIdentityStore } from "#core/identity/store.ts";
import { createVaultStore } from "#core/vault/store.ts";
import { createSync } from "#core/wiring/sync.ts";
import type { PeerEngine, PeerMux, PeerServerOptions } from "#core/wsp/engineTypes.ts";
import { messageOf } from "#node/errors.ts";
import { peerEngine } from "../engine.ts";

const [dir = "", beaconPort, otherBeaconPort] = process.argv.slice(2);

let unplugged = false;
const sessions = new Set<PeerMux>();
/** As through a cable that can be pulled: open sessions end, no new one comes about. */
const throughCable: PeerEngine = {
  ...peerEngine,
  Wsp3UdpServer: class extends peerEngine.Wsp3UdpServer {
    constructor(options: PeerServerOptions) {
      super({
        ...options,
        onSession(mux, peer) {
          sessions.add(mux);
          if (unplugged) mux.close();
          else options.onSession(mux, peer);
        },
      });
    }
  },
  async wsp3UdpConnect(dial) {
    if (unplugged) throw new Error("No network.");
    const session = await peerEngine.wsp3UdpConnect(dial);
    sessions.add(session.mux);
    return session;
  },
};
const cable = {
  pull() {
    unplugged = true;
    for (const mux of sessions) mux.close();
  },
  plugIn() {
    unplugged = false;
  },
};

/** The names of what the window would have been told. */
const emitted: string[] = [];
const events = { list: () => emitted };

const keystore = createDefaultKeystore();
const identity = createIdentityStore({ keystore, statePath: join(dir, "identity-state.json") });
const vaults = createVaultStore({ dir: join(dir, "vault"), keystore });
const sync = createSync({
  getVaultStore: () => vaults,
  getIdentity: () => identity,
  emit: (event) => void emitted.push(event),
  loadPeerEngine: async () => throughCable,
  getSharesFile: () => join(dir, "shares.json"),
  getFiles: () => ({ isPathPicked: () => false, isAdded: async () => false }),
  network: {
    host: "127.0.0.1",
    intervalMs: 300,
    discovery: {
      bindHost: "127.0.0.1",
      listenPort: Number(beaconPort),
      targets: [{ host: "127.0.0.1", port: Number(otherBeaconPort) }],
      intervalMs: 100,
    },
  },
});

type Operations = Record<string, (...parameters: unknown[]) => unknown>;
const targets = { identity, vaults, sync: sync.syncProvider, cable, events } as unknown as Record<
  string,
  Operations
>;

for await (const line of createInterface({ input: process.stdin })) {
  const [target = "", operation = "", ...parameters] = JSON.parse(line);
  try {
    console.log(JSON.stringify({ result: await targets[target]?.[operation]?.(...parameters) }));
  } catch (failure) {
    console.log(JSON.stringify({ code: (failure as { code?: string }).code, message: messageOf(failure) }));
  }
}
process.exit();
