/** Dictation as a state machine: what each event makes of the state, and which events count when. */
import type { SettingsChange } from "../sharedSettings.ts";

/**
 * Counted in UTF-16 units, as slice does. A longer text loses its end.
 */
export const TRANSCRIPT_LIMIT = 20_000;
const MOST_DEVICES = 20;

/**
 * The usual path is idle, requesting_permission, ready, recording, reviewing, sending, sent. A
 * detected command adds confirming_command before sending, and a text that was not sent returns to
 * reviewing.
 */
type VoiceStatus =
  | "idle"
  | "requesting_permission"
  | "ready"
  | "recording"
  | "reviewing"
  | "confirming_command"
  | "sending"
  | "sent"
  | "cancelled"
  | "error"
  | "unavailable";

/** A new recording can begin. */
export const canStart = (status: VoiceStatus): boolean =>
  status === "ready" || status === "sent" || status === "cancelled";

/**
 * The keys are also the list of valid error codes: failed looks a code up here, so a new code
 * needs its text in this table to be accepted.
 */
export const VOICE_ERROR_TEXTS = {
  permission_denied:
    "Microphone access is turned off. Allow it in the system privacy settings, then choose Allow microphone again.",
  no_device: "No microphone was found. Connect one, then choose Allow microphone again.",
  network: "The speech service could not be reached. Check the connection and try again.",
  quota: "The speech allowance is used up for now.",
  provider_unavailable: "Dictation is not available because no speech service is built into this app.",
} as const;
type VoiceError = keyof typeof VOICE_ERROR_TEXTS;

export type StartSource = "hotkey" | "click" | "keyboard";
/**
 * The list for the check at run time. The satisfies clause rejects a wrong entry but does not
 * notice a missing one, so a new StartSource must be added here too, or its START is ignored.
 */
const START_SOURCES: readonly string[] = ["hotkey", "click", "keyboard"] satisfies StartSource[];

export interface Microphone {
  id: string;
  label: string;
}

export interface VoiceCommand {
  commandId: "settings.update";
  args: SettingsChange;
}

interface VoiceProcessing {
  location: "local" | "cloud";
  provider: string;
  retention: "session" | "none";
  label: string;
  retentionLabel: string;
}

/**
 * Anything but "local" counts as cloud, so an unknown location is not shown as processed on the
 * device. Without a provider the field reads "unknown", while the label says "Sent to the speech
 * vendor".
 */
export function voiceProcessing(
  input: { location?: string; provider?: string; retention?: string } = {},
): VoiceProcessing {
  const location = input.location === "local" ? "local" : "cloud";
  const retention = input.retention === "session" ? "session" : "none";
  const provider = input.provider?.slice(0, 64);
  return {
    location,
    retention,
    provider: provider ?? "unknown",
    label: location === "local" ? "Processed on this device" : `Sent to ${provider ?? "the speech vendor"}`,
    retentionLabel:
      retention === "none"
        ? "Audio is not kept. Text is kept only if you send it."
        : "Text is kept for this session only.",
  };
}

export interface VoiceState {
  status: VoiceStatus;
  permission: "unknown" | "granted" | "denied";
  processing: VoiceProcessing;
  devices: readonly Microphone[];
  deviceId: string | null;
  /** The text under review. */
  transcript: string;
  /** The live text while recording. */
  partial: string;
  error: VoiceError | null;
  /** The microphone is open. */
  audioActive: boolean;
  /**
   * Set by DETECT_COMMAND during the review. The flag below becomes true only through
   * CONFIRM_COMMAND, so whoever applies the command can tell that the user agreed.
   */
  pendingCommand: VoiceCommand | null;
  commandConfirmed: boolean;
}

interface VoiceOptions {
  processing: VoiceProcessing;
  providerAvailable?: boolean;
  devices?: readonly Microphone[];
}

const NO_COMMAND = { pendingCommand: null, commandConfirmed: false } as const;

/**
 * RESET passes a whole state as the options. That has no providerAvailable, so the default applies
 * and the status becomes idle; the devices stay, and the first of them is selected again.
 */
export function initialVoiceState({
  processing,
  providerAvailable = true,
  devices = [],
}: VoiceOptions): VoiceState {
  return {
    status: providerAvailable ? "idle" : "unavailable",
    permission: "unknown",
    processing,
    devices: devices.slice(0, MOST_DEVICES),
    deviceId: devices[0]?.id ?? null,
    transcript: "",
    partial: "",
    error: null,
    audioActive: false,
    ...NO_COMMAND,
  };
}

export type VoiceEvent =
  | { type: "PERMISSION_REVOKED" | "PROVIDER_AVAILABLE" | "REQUEST_PERMISSION" }
  | { type: "PERMISSION_GRANTED" | "PERMISSION_DENIED" }
  | { type: "FAIL"; code: string }
  | { type: "SELECT_DEVICE"; deviceId: string }
  | { type: "START"; source: StartSource; hasDevice?: boolean }
  | { type: "PARTIAL" | "EDIT" | "STOP"; text?: string }
  | { type: "DETECT_COMMAND"; command?: VoiceCommand | null }
  | { type: "CONFIRM_SEND" | "CONFIRM_COMMAND" | "DECLINE_COMMAND" | "SENT" | "NOT_SENT" }
  | { type: "CANCEL" | "RESET" };

const cut = (text = "") => text.slice(0, TRANSCRIPT_LIMIT);

/**
 * An unknown code such as "xyz" becomes provider_unavailable and so the status unavailable, while
 * "quota" gives error. Only own keys count, so an inherited name like "toString" is unknown as
 * well. The live text is cleared but the transcript stays.
 */
function failed(state: VoiceState, code: string): VoiceState {
  const error = Object.hasOwn(VOICE_ERROR_TEXTS, code) ? (code as VoiceError) : "provider_unavailable";
  const status = error === "provider_unavailable" ? "unavailable" : "error";
  return { ...state, status, error, audioActive: false, partial: "" };
}

/** The same object comes back when the event means nothing in this state. */
export function voiceReducer(state: VoiceState, event: VoiceEvent): VoiceState {
  const during = (...statuses: VoiceStatus[]) => statuses.includes(state.status);

  // This event and FAIL come ahead of the check for unavailable, because they count in every
  // state.
  if (event.type === "PERMISSION_REVOKED")
    return { ...failed(state, "permission_denied"), permission: "denied" };
  if (event.type === "FAIL") return failed(state, event.code);
  if (during("unavailable"))
    return event.type === "PROVIDER_AVAILABLE" ? { ...state, status: "idle", error: null } : state;

  switch (event.type) {
    case "REQUEST_PERMISSION":
      if (!during("idle", "error", "cancelled", "sent")) return state;
      return { ...state, status: "requesting_permission", error: null };
    case "PERMISSION_GRANTED":
      if (!during("requesting_permission")) return state;
      return { ...state, status: "ready", permission: "granted" };
    case "PERMISSION_DENIED":
      if (!during("requesting_permission")) return state;
      return { ...state, status: "error", permission: "denied", error: "permission_denied" };
    // During a recording the stream of the former microphone is already open, so a change would
    // show a device that is not the one being heard.
    case "SELECT_DEVICE":
      if (during("recording") || !state.devices.some(({ id }) => id === event.deviceId)) return state;
      return { ...state, deviceId: event.deviceId };
    // Starting from the review keeps the transcript, and STOP adds the new words to it. From the
    // other states the text begins empty. A pending command is dropped either way, since the text
    // it was found in is about to change.
    case "START": {
      const possible =
        state.permission === "granted" &&
        START_SOURCES.includes(event.source) &&
        during("ready", "reviewing", "sent", "cancelled", "idle");
      if (!possible) return state;
      // Reached only by a caller that does not vouch for a device. The failure replaces the state,
      // so this START is not simply ignored.
      if (!state.deviceId && state.devices.length === 0 && !event.hasDevice)
        return failed(state, "no_device");
      return {
        ...state,
        status: "recording",
        audioActive: true,
        transcript: during("reviewing") ? state.transcript : "",
        partial: "",
        error: null,
        ...NO_COMMAND,
      };
    }
    case "PARTIAL":
      return during("recording") ? { ...state, partial: cut(event.text) } : state;
    // With "Hello" under review and "world" just spoken the transcript becomes "Hello world". An
    // empty text counts as given and leaves "Hello"; only a missing one falls back to the live
    // text.
    case "STOP": {
      if (!during("recording")) return state;
      const transcript = cut(`${state.transcript} ${event.text ?? state.partial}`.trim());
      return { ...state, status: "reviewing", audioActive: false, partial: "", transcript };
    }
    // A command belongs to the text it was detected in, so an edit drops it and it has to be
    // detected again.
    case "EDIT":
      return during("reviewing") ? { ...state, transcript: cut(event.text), ...NO_COMMAND } : state;
    case "DETECT_COMMAND":
      if (!during("reviewing")) return state;
      return { ...state, pendingCommand: event.command ?? null, commandConfirmed: false };
    // A blank text stays in review. With a command the user is asked once more, and without one
    // the text goes straight to sending.
    case "CONFIRM_SEND":
      if (!during("reviewing") || !state.transcript.trim()) return state;
      return { ...state, status: state.pendingCommand ? "confirming_command" : "sending" };
    case "CONFIRM_COMMAND":
      if (!during("confirming_command") || !state.pendingCommand) return state;
      return { ...state, status: "sending", commandConfirmed: true };
    // The text stays under review without the command, so the next CONFIRM_SEND sends it as an
    // ordinary message.
    case "DECLINE_COMMAND":
      return during("confirming_command") ? { ...state, status: "reviewing", ...NO_COMMAND } : state;
    case "SENT":
      if (!during("sending")) return state;
      return { ...state, status: "sent", transcript: "", partial: "", ...NO_COMMAND };
    // The transcript was kept while sending, so it can be sent again from the review.
    case "NOT_SENT":
      return during("sending") ? { ...state, status: "reviewing", ...NO_COMMAND } : state;
    // Permission and devices are kept, so that a new recording can start at once from cancelled.
    case "CANCEL":
      if (
        !during("recording", "reviewing", "confirming_command", "sending", "requesting_permission", "ready")
      )
        return state;
      return {
        ...state,
        status: "cancelled",
        audioActive: false,
        transcript: "",
        partial: "",
        ...NO_COMMAND,
      };
    // The permission is carried over, because the initial state would say unknown and START
    // requires granted.
    case "RESET":
      return { ...initialVoiceState(state), permission: state.permission };
    default:
      return state;
  }
}

type VoiceListener = (state: VoiceState, event: VoiceEvent) => void;

export function createVoiceStore(options: VoiceOptions) {
  let state = initialVoiceState(options);
  const listeners = new Set<VoiceListener>();
  return {
    get state() {
      return state;
    },
    // The reducer returns the same object for an event without effect, and then no listener is
    // called. The state is replaced before the listeners run, so a listener that reads the store
    // or sends a further event works on the new one. The return value includes the effect of such
    // further events.
    send(event: VoiceEvent): VoiceState {
      const next = voiceReducer(state, event);
      if (next !== state) {
        state = next;
        for (const listener of listeners) listener(next, event);
      }
      return state;
    },
    subscribe(listener: VoiceListener): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}
