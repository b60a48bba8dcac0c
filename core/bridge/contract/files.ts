/** Files shared with people and devices, and the on-device index. */
import { array, boolean, literal, number, object, optional, text } from "../schema.ts";
import { fileOrFolder, shareState, transferDirection, transferRoute } from "./shapes.ts";

const planeBadge = literal("private-device", "private-synced", "cloud", "session-only");
/** The files that a device lacks all of a sudden: they are deleted here only when the user says so. */
const missing = optional(object({ count: number(), device: text(0, 200) }));
const share = object({
  missing,
  shareId: text(1),
  name: text(1),
  memberCount: number(),
  planeBadge,
  syncState: optional(shareState),
  folderSync: optional(boolean()),
  kind: optional(fileOrFolder),
  askable: optional(boolean()),
  /** The device that shares it, where this one has a copy. */
  from: optional(text(1, 200)),
});

export const files = {
  summary: "Files shared with people and devices, and the on-device index.",
  methods: {
    listShares: {
      summary: "Every share of this identity.",
      params: null,
      result: object({ shares: array(share) }),
    },
    getShare: {
      summary: "One share with its members, file tree and recent activity.",
      params: object({ shareId: text(1) }),
      result: object({
        shareId: text(1),
        name: text(1),
        memberCount: number(),
        planeBadge,
        syncState: shareState,
        folderSync: boolean(),
        kind: fileOrFolder,
        askable: boolean(),
        from: optional(text(1, 200)),
        missing,
        path: text(1),
        sizeBytes: number(),
        members: array(
          object({
            memberId: text(1, 128),
            handle: text(1, 128),
            permission: literal("read", "contribute"),
            expiresAt: optional(text(0, 64)),
          }),
          { maxLength: 500 },
        ),
        tree: array(object({ path: text(1, 1024), type: fileOrFolder, sizeBytes: optional(number()) }), {
          maxLength: 200,
        }),
        treeTruncated: boolean(),
        /** What lies in it and is never shared, with the names of some. */
        leftOut: optional(object({ count: number(), names: array(text(1)) })),
        activity: array(object({ at: text(1, 64), text: text(1, 300) }), { maxLength: 50 }),
      }),
    },
    updateShareMember: {
      summary: "Changes what a member may do, and until when.",
      params: object({
        shareId: text(1),
        memberId: text(1, 128),
        readOnly: optional(boolean()),
        expiresAt: optional(text(0, 64)),
        clearExpiry: optional(boolean()),
      }),
      result: object({ updated: boolean() }),
    },
    removeShareMember: {
      summary: "Stops sharing with one member.",
      params: object({ shareId: text(1), memberId: text(1, 128) }),
      result: object({ removed: boolean() }),
    },
    removeShare: {
      summary: "Ends a share; the files stay where they are.",
      params: object({ shareId: text(1) }),
      result: object({ removed: boolean() }),
    },
    answerMissing: {
      summary:
        "Says whether the files that are missing on another device are deleted here too, or come back there.",
      params: object({ shareId: text(1), remove: boolean() }),
      result: object({ answered: boolean() }),
    },
    listTransfers: {
      summary: "The transfers under way.",
      params: null,
      result: object({
        transfers: array(
          object({
            transferId: text(1, 128),
            shareId: optional(text(1, 128)),
            name: text(1, 240),
            direction: transferDirection,
            bytesTransferred: number(),
            bytesTotal: number(),
            route: transferRoute,
            peerLabel: text(1, 120),
          }),
          { maxLength: 100 },
        ),
      }),
    },
    createShare: {
      summary: "Shares a picked path with a person, or with the user's own devices.",
      params: object({
        path: text(1),
        withHandle: text(1),
        expiresAt: optional(text()),
        readOnly: optional(boolean()),
      }),
      result: object({ shareId: text(1) }),
    },
    getShareStatus: {
      summary: "Whether a share is in step.",
      params: object({ shareId: text(1) }),
      result: object({ shareId: text(1), syncState: shareState }),
    },
    choosePath: {
      summary: "Lets the user pick the path that may be indexed or shared next.",
      params: object({ sourceType: fileOrFolder }),
      result: object({ canceled: boolean(), path: optional(text()), sourceType: fileOrFolder }),
    },
    addToIndex: {
      summary: "Adds a picked path to the index.",
      params: object({ path: text(1) }),
      result: object({
        indexed: boolean(),
        fileCount: number(),
        /** The folder's files of other kinds, and those that can't be read. */
        leftOutCount: number(),
        /** Texts of the folder for which there was no room. */
        tooManyCount: number(),
      }),
    },
    removeFromIndex: {
      summary: "Takes a path out of the index; indexed is then false.",
      params: object({ path: text(1) }),
      result: object({ indexed: boolean() }),
    },
    listIndexed: {
      summary: "What the user has added to the index.",
      params: null,
      result: object({
        entries: array(
          object({
            path: text(1),
            sourceType: fileOrFolder,
            indexedAt: text(1),
            fileCount: number(),
            symbolCount: number(),
            leftOutCount: number(),
            tooManyCount: number(),
            /** It is a single file of which questions draw on the beginning only. */
            isCut: optional(boolean()),
            /** It was moved or deleted, or lies on a disk that is not connected. */
            isMissing: optional(boolean()),
            /** Another account has added it, and the chats of the present one do not draw on it. */
            isOthers: optional(boolean()),
          }),
        ),
      }),
    },
  },
};
