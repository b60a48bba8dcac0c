/** Encrypted vaults and who may open them. */
import { array, boolean, literal, number, object, optional, text } from "../schema.ts";

/**
 * One set for reading and for writing, so a role taken from `listMembers` can be sent back through
 * `setMemberPolicy` unchanged.
 */
const memberRole = literal("read", "contribute", "share");
/**
 * Used for a vault's key holders as well as for a member's devices.
 */
const device = object({ deviceId: text(1), label: text(1) });
/**
 * An entry of `list` and, without a wrapper, the whole answer of `get`. The limit itself already
 * counts as too large: with a `maxSizeBytes` of 1000, a vault of 999 bytes can still be exported
 * and one of 1000 cannot.
 */
const vaultSummary = object({
  vaultId: text(1),
  name: text(1),
  kind: literal("personal", "team", "share"),
  deviceCount: number(),
  sizeBytes: number(),
  /** From that size on this device can neither pair nor export it. */
  maxSizeBytes: number(),
  keyHolders: array(device),
  lastSyncAt: optional(text()),
});
/**
 * The schema bounds the number of days and the length of the two texts, and nothing more. An empty
 * list, empty texts or an end before the start all fit it.
 */
const accessWindow = object({ days: array(number(), { maxLength: 7 }), start: text(0, 5), end: text(0, 5) });

/**
 * To change just the role of a member, a caller must send the `expiresAt` and `accessWindows` it
 * read from `listMembers` along with it; leaving them out lifts the expiry and the time limits.
 * `removeMember` takes the id of a member, not of one of the devices listed beneath it.
 */
export const vault = {
  summary: "Encrypted vaults and who may open them.",
  methods: {
    list: {
      summary: "The vaults on this device that the identity may read.",
      params: null,
      result: object({ vaults: array(vaultSummary) }),
    },
    get: { summary: "One vault.", params: object({ vaultId: text(1) }), result: vaultSummary },
    listMembers: {
      summary: "Who may open a vault, from which devices and when.",
      params: object({ vaultId: text(1) }),
      result: object({
        members: array(
          object({
            memberId: text(1, 128),
            role: memberRole,
            expiresAt: optional(text(0, 64)),
            accessWindows: optional(array(accessWindow, { maxLength: 7 })),
            isYou: boolean(),
            devices: array(device),
          }),
        ),
      }),
    },
    setMemberPolicy: {
      summary: "Replaces a member's whole policy; what is left out no longer holds.",
      params: object({
        vaultId: text(1),
        memberId: text(1, 128),
        role: memberRole,
        expiresAt: optional(text(0, 64)),
        accessWindows: optional(array(accessWindow, { maxLength: 7 })),
      }),
      result: object({ updated: boolean() }),
    },
    removeMember: {
      summary: "Removes a member and changes the vault's key.",
      params: object({ vaultId: text(1), memberId: text(1, 128) }),
      result: object({ removed: boolean() }),
    },
    createTeamVault: {
      summary: "Creates a vault for a team.",
      params: object({ name: text(1) }),
      result: object({ vaultId: text(1) }),
    },
    exportVault: {
      summary: "Writes a vault to a file that the user picks.",
      params: object({ vaultId: text(1), format: literal("encrypted", "plaintext") }),
      result: object({ exportPath: text(1) }),
    },
  },
};
