/** Facts about the application and the computer. */
import { array, boolean, literal, number, object, optional, text } from "../schema.ts";
import { traceFields } from "./shapes.ts";

/**
 * Shape of `getRuntimeStatus`. The state, the daemon's connection, the pending count and the
 * message are required, while the other facts may be left out when they are not known. The sync
 * status can be derived from this one: with the daemon connected, a `pendingCount` of 3 reads as
 * "syncing" and 0 as "synced", and without the daemon the answer is "offline" even with 3 pending.
 * Renaming one of these fields therefore also touches `sync.getStatus`.
 */
const runtimeStatus = object({
  state: literal("ready", "degraded", "unavailable"),
  daemonConnected: boolean(),
  engineReachable: optional(boolean()),
  /** Whether the account's service answered the last sync. The daemon works as well without it. */
  accountReachable: optional(boolean()),
  syncEnabled: optional(boolean()),
  /** The account has conversations that are not on this computer yet. */
  isFetching: optional(boolean()),
  pendingCount: number(),
  lastSyncAt: optional(text()),
  protocolVersion: optional(number()),
  compatibility: optional(literal("compatible", "incompatible", "unknown")),
  message: text(1),
});
/**
 * Shared by the getter and the setter, so a caller can put the setter's answer in place of the
 * state it read before. `enabled` in that answer is what holds afterwards, which need not be what
 * was asked for.
 */
const launchAtLogin = object({ supported: boolean(), enabled: boolean() });

/**
 * Each key under `methods` is the second half of a channel such as "system.getVersion", so
 * renaming one changes the address that windows call. `params: null` means that no payload may
 * come, and even an empty object is refused. The update methods report "unavailable" with a
 * `reason` as an ordinary result, so a caller has to look at `state` even when the call succeeded.
 * In a trace entry `status` is text and comes after the spread, so it wins over a field of that
 * name in `traceFields`; the ledger's number 200 crosses as "200".
 */
export const system = {
  summary: "Facts about the application and the computer.",
  methods: {
    listTraceEntries: {
      summary: "What left this computer, newest first.",
      params: null,
      result: object({
        entries: array(object({ ...traceFields, status: optional(text()) }), { maxLength: 500 }),
      }),
    },
    getVersion: { summary: "The application's version.", params: null, result: object({ version: text(1) }) },
    getPlatform: {
      summary: "The operating system and processor, as Node.js names them.",
      params: null,
      result: object({ platform: text(1), arch: text(1) }),
    },
    getCapabilities: {
      summary: "Every method of the bridge, and whether this build serves it.",
      params: null,
      result: object({ methods: array(object({ channel: text(1), available: boolean() })) }),
    },
    getRuntimeStatus: { summary: "How the runtime daemon is doing.", params: null, result: runtimeStatus },
    checkForUpdate: {
      summary: "Asks whether a newer build is offered.",
      params: null,
      result: object({
        state: literal("available", "current", "unavailable"),
        version: optional(text(0, 32)),
        platform: optional(text(0, 32)),
        arch: optional(text(0, 16)),
        reason: optional(text(0, 64)),
      }),
    },
    downloadUpdate: {
      summary: "Downloads and checks the offered build.",
      params: null,
      result: object({
        state: literal("downloaded", "unavailable"),
        version: optional(text(0, 32)),
        path: optional(text(0, 512)),
        reason: optional(text(0, 64)),
      }),
    },
    installUpdate: {
      summary: "Starts the installer and quits.",
      params: null,
      result: object({
        state: literal("installing", "unavailable"),
        version: optional(text(0, 32)),
        reason: optional(text(0, 64)),
      }),
    },
    notify: {
      summary: "Shows a notification, unless one was shown just before.",
      params: object({ title: text(1, 80), body: text(1, 500) }),
      result: object({ shown: boolean() }),
    },
    getLaunchAtLogin: {
      summary: "Whether the application starts when the user signs in.",
      params: null,
      result: launchAtLogin,
    },
    setLaunchAtLogin: {
      summary: "Switches that on or off and answers with what now holds.",
      params: object({ enabled: boolean() }),
      result: launchAtLogin,
    },
    getUsageDashboard: {
      summary: "This month's model cost, the budget and the spend per vendor.",
      params: null,
      result: object({
        /** Whose figures these are. The account's include what only this computer knows. */
        scope: literal("computer", "account", "account-last-known"),
        usage: object({
          inputTokens: number(),
          outputTokens: number(),
          costUsd: number(),
          averageLatencyMs: optional(number()),
          /** On a scale to 5. */
          averageQuality: optional(number()),
        }),
        budget: object({ mode: text(1, 40), blocked: boolean() }),
        /** Estimated spend with the user's own keys. */
        vendorSpend: array(object({ vendor: text(0, 64), estimatedUsd: number(), calls: number() }), {
          maxLength: 100,
        }),
      }),
    },
  },
};
