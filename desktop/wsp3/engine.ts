/** The peer protocol engine as the core process takes it. */
import type { PeerEngine } from "#core/wsp/engineTypes.ts";
import { generateHybridSigningIdentity, issueDeviceCertificate } from "./identity.ts";
import { computeRotatingLanTag, matchRotatingLanTag } from "./lanTag.ts";
import { Wsp3UdpServer, wsp3UdpConnect } from "./udp.ts";

export const peerEngine: PeerEngine = {
  generateHybridSigningIdentity,
  issueDeviceCertificate,
  Wsp3UdpServer,
  wsp3UdpConnect,
  // Passes on the key alone, so the time, an optional second argument of the function, is the
  // current one for users of the engine.
  computeRotatingLanTag: (key) => computeRotatingLanTag(key),
  matchRotatingLanTag,
};
