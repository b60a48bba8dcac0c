/** The devices that share this identity. */
import { array, boolean, literal, object, optional, text } from "../schema.ts";
import { syncStatus } from "./shapes.ts";

export const sync = {
  summary: "The devices that share this identity.",
  methods: {
    getStatus: { summary: "Whether the devices are in step.", params: null, result: syncStatus },
    listDevices: {
      summary: "The devices that hold the personal vault, this one included.",
      params: null,
      result: object({
        devices: array(
          object({
            deviceId: text(1),
            label: text(1),
            lastSeenAt: optional(text()),
            /** It has not answered this device since it joined, or since another one of its name did. */
            doubt: optional(literal("unanswered", "replaced")),
          }),
        ),
        /** What to check where none of the others is connected. */
        unreached: optional(text()),
        /** A device that waits for its code to be typed here. */
        asking: optional(text()),
        /** Its clock and this one's are too far apart for that. */
        clocksDiffer: optional(boolean()),
        /** This computer's disk was copied from another one's, and it has not joined any device since. */
        isCopy: optional(boolean()),
      }),
    },
    requestPairing: {
      summary: "On a new device: asks to join and answers with the code to type on another one.",
      params: null,
      result: object({ pairingCode: text(8, 8), displayCode: text(9, 9), expiresAt: text(1, 64) }),
    },
    pairDevice: {
      summary: "On an existing device: lets the device join that shows this code.",
      params: object({ pairingCode: text(1) }),
      result: object({ deviceId: text(1) }),
    },
    revokeDevice: {
      summary: "Takes a device out of every vault it can open.",
      params: object({ deviceId: text(1) }),
      result: object({ revoked: boolean() }),
    },
  },
};
