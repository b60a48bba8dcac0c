/**
 * This process's one endpoint among its peers. It learns from the engine who a peer is and grants nothing on
 * that account: each handler applies its own rule.
 */
import { randomBytes } from "node:crypto";
import { setTimeout as delay } from "node:timers/promises";
import { toHex } from "#node/sodium.ts";
import type { MuxOptions, PeerMux } from "./engineTypes.ts";
import type { LoadWsp3 } from "./loader.ts";

export interface PeerSession {
  /** Lower-case hex of the other node's public key, proved by the handshake. */
  readonly peerId: string;
  readonly mux: PeerMux;
  /** Whether this node dialled. */
  readonly initiator: boolean;
  readonly address: string;
  readonly port: number;
}

export interface PeerCall {
  readonly body: unknown;
  readonly peerId: string;
  readonly session: PeerSession | undefined;
}

export type PeerHandler = (call: PeerCall) => unknown;
export type PeerHandlers = Readonly<Record<string, PeerHandler>>;

export interface Endpoint {
  readonly host: string;
  readonly port: number;
}

export interface Wsp3Node {
  readonly identityId: string;
  readonly port: number;
  connect(endpoint: Endpoint & { timeoutMs?: number }): Promise<PeerSession>;
  session(peerId: string): PeerSession | undefined;
  liveSessions(): PeerSession[];
  request(session: PeerSession, operation: string, body: unknown): Promise<unknown>;
  close(): Promise<void>;
}

export interface Wsp3NodeOptions {
  readonly loadWsp3: LoadWsp3;
  /** 32 bytes each, hex. */
  readonly edSeed: string;
  readonly dsaSeed: string;
  readonly host?: string;
  /** Any free one without it, or where it is taken. */
  readonly port?: number;
  readonly handlers: PeerHandlers;
  readonly onSessionClosed?: (session: PeerSession) => void;
  readonly pollMs?: number;
}

const REGISTRATION_MS = 1_000;

export async function createWsp3Node({
  loadWsp3,
  edSeed,
  dsaSeed,
  host = "0.0.0.0",
  port = 0,
  handlers,
  onSessionClosed = () => undefined,
  pollMs = 5,
}: Wsp3NodeOptions): Promise<Wsp3Node> {
  const engine = await loadWsp3();
  const deviceKeys = engine.generateHybridSigningIdentity({
    edSeed: Buffer.from(edSeed, "hex"),
    dsaSeed: Buffer.from(dsaSeed, "hex"),
  });
  const handshake = { deviceKeys, deviceCert: engine.issueDeviceCertificate(deviceKeys, randomBytes(16)) };
  const operations = new Map(Object.entries(handlers));
  const sessions = new Map<string, PeerSession>();
  /** When both sides dial at once, each replaces the other's session: neither may be closed while in use. */
  let replaced: PeerSession[] = [];
  let closed = false;

  function register(session: PeerSession): PeerSession {
    const earlier = sessions.get(session.peerId);
    replaced = [...replaced, ...(earlier ? [earlier] : [])].filter(({ mux }) => !mux.closed);
    sessions.set(session.peerId, session);
    return session;
  }

  /** A request may arrive before its session was registered. */
  async function sessionOf(peerId: string): Promise<PeerSession | undefined> {
    const until = performance.now() + REGISTRATION_MS;
    while (!sessions.has(peerId) && performance.now() < until) await delay(pollMs);
    return sessions.get(peerId);
  }

  const muxOptions: MuxOptions = {
    allowUnauthenticated: true,
    async onRequest({ operation, body, peerCert }) {
      const handler = operations.get(operation);
      if (!handler) throw new Error(`E_WSP3_UNSUPPORTED_OP: ${operation}`);
      const peerId = toHex(peerCert.identityEdPk);
      return handler({ body, peerId, session: await sessionOf(peerId) });
    },
  };

  const server = new engine.Wsp3UdpServer({
    handshake,
    muxOptions,
    onSession: (mux, { peerCert, address, port: from }) =>
      register({ peerId: toHex(peerCert.identityEdPk), mux, initiator: false, address, port: from }),
  });
  // Another user of this computer may have the port already.
  const boundPort = await server.listen(port, host).catch((failure) => {
    if (port === 0) throw failure;
    return server.listen(0, host);
  });

  return {
    identityId: toHex(deviceKeys.edPublicKey),
    port: boundPort,
    async connect({ timeoutMs = 5_000, ...to }) {
      const shutDown = () => new Error("The connection layer is shut down.");
      if (closed) throw shutDown();
      const { mux, peerCert } = await engine.wsp3UdpConnect({ ...to, handshake, muxOptions, timeoutMs });
      if (closed) {
        mux.close();
        throw shutDown();
      }
      return register({
        peerId: toHex(peerCert.identityEdPk),
        mux,
        initiator: true,
        address: to.host,
        port: to.port,
      });
    },
    session(peerId) {
      const session = sessions.get(peerId);
      return session && !session.mux.closed ? session : undefined;
    },
    liveSessions: () => [...sessions.values()].filter(({ mux }) => !mux.closed),
    request: (session, operation, body) => session.mux.request(operation, body),
    async close() {
      closed = true;
      const known = [...sessions.values()];
      sessions.clear();
      for (const { mux } of [...replaced, ...known]) {
        try {
          mux.close();
        } catch {
          // It is on its way out either way.
        }
      }
      for (const session of known) onSessionClosed(session);
      await server.close();
    },
  };
}
