/**
 * Whether conversations are captured, as the user has chosen and as far as the daemon runs. It begins anew,
 * and paused, with every start.
 */

import { isRecord, trimText } from "#common/normalise.ts";
import { CodedError } from "#node/errors.ts";
import type { Payload, Result } from "../bridge/contract.ts";
import type { RuntimeStatus } from "../runtime/driftwellIpcClient.ts";

export type CaptureStatus = Result<"capture.getStatus">;
export type CaptureSource = Result<"capture.listSources">["sources"][number];
type Mode = Payload<"capture.setMode">["mode"];
type DaemonState = CaptureStatus["daemonState"];

/**
 * The types do not hold at run time, so the setters check what they are given against these lists.
 */
const MODES: readonly Mode[] = ["active", "paused", "incognito"];
const DAEMON_STATES: readonly DaemonState[] = ["unavailable", "stopped", "running", "degraded"];
const SOURCE_STATES: readonly CaptureSource["state"][] = ["unknown", "healthy", "degraded", "blocked"];

export type PersistOutcome =
  { persisted: true } | { persisted: false; reason: "incognito" | "paused" | "daemon_unavailable" };

export type CaptureControlPlane = ReturnType<typeof createCaptureControlPlane>;

/**
 * Keeps the mode, the daemon's state and the sources in memory, and tells the listeners after each
 * accepted change. The mode can be active only while the daemon runs: `setMode` refuses it
 * otherwise, and `setDaemonState` takes it back.
 */
export function createCaptureControlPlane(options: { daemonState?: DaemonState } = {}) {
  let daemonState = checkedState(options.daemonState ?? "unavailable");
  let mode: Mode = "paused";
  const sources = new Map<string, CaptureSource>();
  const listeners = new Set<(status: CaptureStatus) => void>();

  function checkedState(state: DaemonState): DaemonState {
    if (!DAEMON_STATES.includes(state)) throw new Error("invalid daemon state");
    return state;
  }

  const getStatus = (): CaptureStatus => ({
    mode,
    daemonState,
    sourceCount: sources.size,
    healthySourceCount: [...sources.values()].filter(({ state }) => state === "healthy").length,
  });
  // Copies, so that a caller who changes one does not change the stored source.
  const listSources = () => [...sources.values()].map((source) => ({ ...source }));

  function notify(): CaptureStatus {
    const status = getStatus();
    // Goes through a copy, so a listener that subscribes or unsubscribes another does not alter
    // the current round.
    for (const listener of [...listeners]) listener(status);
    return status;
  }

  return {
    getStatus,
    listSources,

    setDaemonState(state: DaemonState): CaptureStatus {
      daemonState = checkedState(state);
      // Incognito is also reset to paused here. A return to "running" leaves the mode alone, so
      // capture does not start again by itself. Listeners are told even when the state is the same
      // as before.
      if (daemonState !== "running") mode = "paused";
      return notify();
    },

    setMode(wanted: Mode): CaptureStatus {
      if (!MODES.includes(wanted)) throw new Error("invalid capture mode");
      // Checked before `mode` is assigned, so a refusal leaves the old mode in force and tells
      // nobody.
      if (wanted === "active" && daemonState !== "running")
        throw new CodedError("CAPTURE_UNAVAILABLE", "capture daemon is not running");
      mode = wanted;
      return notify();
    },

    upsertSource(source: {
      sourceId: string;
      label?: string;
      state?: CaptureSource["state"];
      lastEventAt?: number;
    }): CaptureSource[] {
      const { sourceId, label, state = "unknown", lastEventAt } = source;
      if (typeof sourceId !== "string" || sourceId === "") throw new Error("sourceId is required");
      if (!SOURCE_STATES.includes(state)) throw new Error("invalid source state");
      // Stored under the id as given, while the id shown is trimmed and cut to 120 characters. The
      // entry is replaced, not merged: a call without a label turns an earlier one into "Unnamed
      // source", and one without a state gives "unknown".
      sources.set(sourceId, {
        sourceId: trimText(sourceId, 120) || "unknown",
        label: trimText(label, 120) || "Unnamed source",
        state,
        ...(Number.isFinite(lastEventAt) && { lastEventAt }),
      });
      notify();
      return listSources();
    },

    // The same function added twice is called once for each change, and either of the returned
    // functions removes it.
    subscribe(listener: (status: CaptureStatus) => void): () => void {
      if (typeof listener !== "function") throw new Error("listener is required");
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },

    /** The gate in front of whatever stores a captured conversation. */
    async persistEnvelope<E extends object>(
      envelope: E,
      persist: (envelope: E) => unknown,
    ): Promise<PersistOutcome> {
      // Comes before the look at the mode, so a wrong call fails even while capture is paused.
      if (!isRecord(envelope) || typeof persist !== "function")
        throw new Error("envelope and persistence function are required");
      // What is left here is "paused" or "incognito", and both serve as the reason.
      if (mode !== "active") return { persisted: false, reason: mode };
      // The setters already keep an active mode from outliving a running daemon. This holds the
      // rule at the gate as well.
      if (daemonState !== "running") return { persisted: false, reason: "daemon_unavailable" };
      // Awaited, so success is reported once storing has finished, and a failure goes on to the
      // caller. A change of mode during the wait does not call it back.
      await persist(envelope);
      return { persisted: true };
    },
  };
}

type StatusProvider = () => Promise<RuntimeStatus>;

/** Every look at the daemon's state, whoever takes it, also keeps the plane current. */
export function createRuntimeCaptureStatusProvider(
  runtimeStatusProvider: StatusProvider,
  plane: Pick<CaptureControlPlane, "setDaemonState">,
): StatusProvider {
  // If the status cannot be read, the error goes to the caller and the plane keeps its last state.
  return async () => {
    const status = await runtimeStatusProvider();
    const running = status.state === "ready" ? "running" : "degraded";
    // The connection decides first: a "ready" status without a connected daemon still makes the
    // plane "unavailable". With one, any state but "ready" counts as degraded.
    plane.setDaemonState(status.daemonConnected === true ? running : "unavailable");
    return status;
  };
}

/**
 * The status itself is thrown away, so this has an effect only with a provider that updates the
 * plane as it reads. The first look comes after `intervalMs`, not at once. The returned function
 * ends the looks.
 */
export function startRuntimeCaptureMonitor(
  statusProvider: StatusProvider,
  { intervalMs = 5_000 }: { intervalMs?: number } = {},
): () => void {
  // A failed look is swallowed so that it does not become an unhandled rejection, and the next one
  // comes as planned.
  const timer = setInterval(() => void statusProvider().catch(() => undefined), intervalMs);
  return () => clearInterval(timer);
}
