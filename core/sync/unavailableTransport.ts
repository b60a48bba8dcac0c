/** Stands in when no connection between devices could be started: everything else goes on working. */
import { CodedError } from "../shared/errors.ts";
import type { DeviceTransport } from "./types.ts";

export function createUnavailableTransport(deviceId: string): DeviceTransport {
  const fail = async () => {
    throw new CodedError(
      "TRANSPORT_UNAVAILABLE",
      "Devices cannot find each other yet: the encrypted device-to-device connection is not available in this build.",
    );
  };
  return {
    deviceId,
    kind: () => "none",
    peers: () => [],
    send: fail,
    broadcast: fail,
    onMessage: () => () => undefined,
  };
}
