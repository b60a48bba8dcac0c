/** Stands in when no connection between devices could be started: everything else goes on working. */
import { CodedError } from "#node/errors.ts";
import type { DeviceTransport } from "./types.ts";

const notInThisBuild = () =>
  new CodedError(
    "TRANSPORT_UNAVAILABLE",
    "Devices cannot find each other yet: the encrypted device-to-device connection is not available in this build.",
  );

export function createUnavailableTransport(deviceId: string, reason = notInThisBuild): DeviceTransport {
  const fail = async () => {
    throw reason();
  };
  return {
    deviceId,
    unavailable: reason().message,
    kind: () => "none",
    peers: () => [],
    send: fail,
    broadcast: fail,
    onMessage: () => () => undefined,
  };
}
