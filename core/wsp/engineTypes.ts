/**
 * What the core process needs of the peer protocol engine: encrypted UDP sessions that carry named requests,
 * and the tag by which devices of one identity know each other on a local network. The launcher hands the
 * engine in; nothing here loads one.
 */

/** Two keys that sign together. */
export interface HybridSigningIdentity {
  /** 32 bytes; their hex names the node to its peers. */
  readonly edPublicKey: Uint8Array;
  readonly dsaPublicKey: Uint8Array;
  sign(message: Uint8Array): Uint8Array;
}

export interface DeviceCertificate {
  readonly identityEdPk: Uint8Array;
  /** The whole certificate as it travels. */
  readonly bytes: Uint8Array;
}

export interface PeerRequest {
  readonly operation: string;
  readonly body: unknown;
  readonly peerCert: DeviceCertificate;
}

export interface MuxOptions {
  /** Identities nobody has heard of may connect; each still proves that it holds its keys. */
  readonly allowUnauthenticated: true;
  /** What it returns is the reply; the text of its failure is what the requester's call fails with. */
  readonly onRequest: (request: PeerRequest) => unknown;
}

/** One session with one peer. */
export interface PeerMux {
  request(operation: string, body: unknown): Promise<unknown>;
  close(): void;
  /** True once either side has ended the session or the peer has fallen silent. */
  readonly closed: boolean;
}

export interface PeerHandshake {
  readonly deviceCert: DeviceCertificate;
  readonly deviceKeys: HybridSigningIdentity;
}

export interface AcceptedPeer {
  readonly peerCert: DeviceCertificate;
  readonly address: string;
  readonly port: number;
}

export interface PeerServerOptions {
  readonly handshake: PeerHandshake;
  readonly muxOptions: MuxOptions;
  readonly onSession: (mux: PeerMux, peer: AcceptedPeer) => void;
}

export interface PeerServer {
  /** Resolves with the bound port; port 0 takes any free one. */
  listen(port: number, host: string): Promise<number>;
  close(): Promise<void>;
}

export interface PeerDial {
  readonly host: string;
  readonly port: number;
  readonly handshake: PeerHandshake;
  readonly muxOptions: MuxOptions;
  readonly timeoutMs: number;
}

export interface BeaconKey {
  /** 32 bytes. */
  readonly beaconKey: Uint8Array;
}

export interface PeerEngine {
  generateHybridSigningIdentity(seeds: { edSeed: Uint8Array; dsaSeed: Uint8Array }): HybridSigningIdentity;
  issueDeviceCertificate(identity: HybridSigningIdentity, deviceId: Uint8Array): DeviceCertificate;
  readonly Wsp3UdpServer: new (options: PeerServerOptions) => PeerServer;
  wsp3UdpConnect(dial: PeerDial): Promise<{ mux: PeerMux; peerCert: DeviceCertificate }>;
  computeRotatingLanTag(key: BeaconKey): Uint8Array;
  /** Takes any bytes from outside, and never throws. `now` is the time by which the tag would be a present one. */
  matchRotatingLanTag(tag: Uint8Array | undefined, keys: readonly BeaconKey[], now?: number): boolean;
}

/** How the launcher hands the engine in: loaded on first use, so that the application runs without it too. */
export type PeerEngineSource = () => Promise<PeerEngine>;
