/** What goes wrong between the devices of one person. */
import { CodedError } from "#node/errors.ts";

export class PairingError extends CodedError {
  override readonly name = "PairingError";
}

/** Where devices find each other and where they talk. A firewall has to let both in, so they never change. */
export const DISCOVERY_PORT = 47_474;
export const PEER_PORT = 47_475;

const FIREWALL = `that no firewall blocks the UDP ports ${DISCOVERY_PORT} and ${PEER_PORT}`;

export const unreachable = () =>
  new CodedError(
    "TRANSPORT_UNAVAILABLE",
    `Devices cannot find each other yet: no other device of yours could be reached on this network. Check that Corvane is open on both and neither is set to local only, that both have the same recovery phrase and the right time, and ${FIREWALL}.`,
  );

/** For devices that are paired already, of which the others may just be off. */
export const NONE_REACHED = `None of your other devices can be reached now. If one of them is on, check that Corvane is open there and not set to local only, that both are on the same network, and ${FIREWALL}.`;

export const clocksDiffer = () =>
  new CodedError(
    "CLOCKS_DIFFER",
    "Another device of yours is on this network, but the two clocks are too far apart. Set the right time and time zone on both, and show a new pairing code.",
  );
