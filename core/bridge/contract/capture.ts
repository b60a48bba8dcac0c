/** What is captured into memory, and from where. */
import { array, literal, number, object, optional, text } from "../schema.ts";
import { captureMode, captureStatus } from "./shapes.ts";

/**
 * Declares how capture is read and switched. The results of getStatus and setMode and the payload
 * of "capture.modeChanged" share one schema, so a caller can replace its whole status from
 * whichever arrives. The health of single sources comes apart from that, through listSources.
 * Guidance has exactly four entries, matching the four ids "cli", "ide", "browser" and "folder"; a
 * fifth id needs both length bounds raised as well.
 */
export const capture = {
  summary: "What is captured into memory, and from where.",
  methods: {
    getStatus: { summary: "The mode, and how healthy the sources are.", params: null, result: captureStatus },
    setMode: {
      summary: "Switches the mode; active needs a running daemon.",
      params: object({ mode: captureMode }),
      result: captureStatus,
    },
    listSources: {
      summary: "The sources with their health, never what they captured.",
      params: null,
      result: object({
        sources: array(
          object({
            sourceId: text(1),
            label: text(1),
            state: literal("unknown", "healthy", "degraded", "blocked"),
            lastEventAt: optional(number()),
          }),
        ),
      }),
    },
    getPermissionGuidance: {
      summary: "What the user must allow on this platform, for each kind of source.",
      params: null,
      result: object({
        platform: literal("win32", "darwin", "linux"),
        sources: array(
          object({
            id: literal("cli", "ide", "browser", "folder"),
            name: text(1, 64),
            summary: text(1, 200),
            step: text(1, 240),
          }),
          { minLength: 4, maxLength: 4 },
        ),
      }),
    },
  },
};
