/** What goes wrong between the devices of one person. */
import { CodedError } from "#node/errors.ts";

export class PairingError extends CodedError {
  override readonly name = "PairingError";
}

export const unreachable = () =>
  new CodedError(
    "TRANSPORT_UNAVAILABLE",
    "Devices cannot find each other yet: no other device of yours could be reached on this network.",
  );
