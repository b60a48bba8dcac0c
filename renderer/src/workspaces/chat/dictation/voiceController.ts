/**
 * Drives the microphone and the speech recognition, and turns what they report into events of the state machine.
 * The microphone is open exactly while the state says so.
 */
import type { Recognition, RecognitionConstructor } from "#ui/helpers/speechRecognition.ts";
import { speechErrorCode } from "./speech.ts";
import {
  createVoiceStore,
  type Microphone,
  type StartSource,
  type VoiceCommand,
  type VoiceEvent,
  type VoiceState,
  voiceProcessing,
} from "./voiceState.ts";

type MediaFacility = Pick<MediaDevices, "getUserMedia" | "enumerateDevices" | "addEventListener"> &
  Pick<MediaDevices, "removeEventListener">;

export interface VoiceControllerOptions {
  mediaDevices?: MediaFacility | undefined;
  /** The web view's own is never taken: it needs a service on the internet that the window cannot reach. */
  SpeechRecognition?: RecognitionConstructor | undefined;
  permissions?: Pick<Permissions, "query"> | undefined;
  processing?: Parameters<typeof voiceProcessing>[0];
  language?: string;
  /** Takes the words of a recording or review that a failure or the end of the screen cuts off. */
  onWordsLeft?: (text: string) => void;
}

export type VoiceController = ReturnType<typeof createVoiceController>;

const nameOf = (error: unknown) => (error as { name?: string } | undefined)?.name ?? "";
const closeStream = (stream: MediaStream | undefined) => {
  for (const track of stream?.getTracks() ?? []) track.stop();
};

export function createVoiceController({
  mediaDevices = navigator.mediaDevices,
  SpeechRecognition,
  permissions = navigator.permissions,
  processing: processingInput = {
    location: "cloud",
    provider: "the system speech service",
    retention: "none",
  },
  language = navigator.language || "en-US",
  onWordsLeft = () => {},
}: VoiceControllerOptions = {}) {
  const processing = voiceProcessing(processingInput);
  // Without both a recognition class and getUserMedia the store begins as unavailable, where START
  // and REQUEST_PERMISSION change nothing.
  const providerAvailable = Boolean(SpeechRecognition && mediaDevices?.getUserMedia);
  const listeners = new Set<(state: VoiceState) => void>();
  // The store is replaced whenever adopt brings a new list of microphones. Outside listeners are
  // therefore held in the set above, and only heard is subscribed to the store itself.
  let store = createVoiceStore({ processing, providerAvailable });
  let leaveStore = store.subscribe(heard);
  // The state before the latest change. A failure clears the live text, so leaveWords has to read
  // it from here.
  let before = store.state;
  let recognition: Recognition | undefined;
  let stream: MediaStream | undefined;
  let finalWords = "";
  // Counts the recordings, so that a microphone that opens late can be told from one that belongs
  // to the present recording.
  let recordings = 0;
  let disposed = false;
  let permissionWatch: PermissionStatus | undefined;

  const send = (event: VoiceEvent) => store.send(event);

  // Runs after every change of the store. The words are taken from the former state before that is
  // overwritten, and the outside listeners come last, when the audio is already released.
  function heard(state: VoiceState): void {
    if (!state.audioActive) releaseAudio();
    if (state.status === "error" || state.status === "unavailable") leaveWords(before);
    before = state;
    for (const listener of listeners) listener(state);
  }

  // Review text and live text are joined: "Buy milk" and "and eggs" leave as "Buy milk and eggs".
  // Other states leave nothing, so a cancelled recording is dropped and a text being sent is not
  // handed over a second time.
  function leaveWords({ status, transcript, partial }: VoiceState): void {
    if (status !== "recording" && status !== "reviewing" && status !== "confirming_command") return;
    const words = `${transcript} ${partial}`.trim();
    if (words) onWordsLeft(words);
  }

  function releaseAudio(): void {
    // The handlers go before the abort, so that the events it causes cannot reach the state
    // machine as a failure or a second stop.
    if (recognition) {
      recognition.onresult = null;
      recognition.onerror = null;
      recognition.onend = null;
      try {
        recognition.abort();
      } catch {
        // It had not begun.
      }
      recognition = undefined;
    }
    closeStream(stream);
    stream = undefined;
  }

  // Entries with an empty id are left out, as browsers list devices that way before access is
  // granted, and they could not be selected. A missing label is numbered by its place among the
  // remaining ones, so the second becomes "Microphone 2".
  async function listMicrophones(): Promise<Microphone[]> {
    const all = (await mediaDevices?.enumerateDevices()) ?? [];
    return all
      .filter(({ kind, deviceId }) => kind === "audioinput" && deviceId !== "")
      .map(({ deviceId, label }, index) => ({ id: deviceId, label: label || `Microphone ${index + 1}` }));
  }

  /** Starts over with a new list of microphones. */
  function adopt(devices: Microphone[], deviceId: string | null): void {
    // The old store is left first, so that nothing more is heard from it. The new one starts idle
    // and is led to ready by the two permission events without asking the user; listeners see the
    // step between as well. An id that is no longer listed is ignored by the reducer, and the
    // first microphone stays selected.
    leaveStore();
    store = createVoiceStore({ processing, providerAvailable, devices });
    leaveStore = store.subscribe(heard);
    before = store.state;
    send({ type: "REQUEST_PERMISSION" });
    send({ type: "PERMISSION_GRANTED" });
    if (deviceId) send({ type: "SELECT_DEVICE", deviceId });
  }

  async function refreshMicrophones(): Promise<void> {
    if (store.state.status !== "ready") return;
    // A list that cannot be read leaves the present one standing, whereas an empty list is an
    // error.
    const devices = await listMicrophones().catch(() => undefined);
    // Meanwhile a recording may have begun, and it must not be thrown away.
    if (!devices || disposed || store.state.status !== "ready") return;
    if (devices.length === 0) send({ type: "FAIL", code: "no_device" });
    else adopt(devices, store.state.deviceId);
  }
  mediaDevices?.addEventListener?.("devicechange", refreshMicrophones);

  async function watchPermission(): Promise<void> {
    const watch = await permissions?.query({ name: "microphone" as PermissionName }).catch(() => undefined);
    if (!watch || disposed) return;
    if (permissionWatch) permissionWatch.onchange = null;
    permissionWatch = watch;
    // A withdrawn permission counts in every state, so a running recording ends here too, and its
    // words are handed over.
    watch.onchange = () => {
      if (watch.state === "denied") send({ type: "PERMISSION_REVOKED" });
    };
  }

  async function requestPermission(): Promise<VoiceState> {
    if (send({ type: "REQUEST_PERMISSION" }).status !== "requesting_permission") return store.state;
    try {
      // The stream only proves the permission.
      closeStream(await mediaDevices?.getUserMedia({ audio: true }));
    } catch (error) {
      // Only a missing device is told apart; any other failure to open the microphone counts as a
      // refusal.
      const missing = ["NotFoundError", "DevicesNotFoundError"].includes(nameOf(error));
      return send(missing ? { type: "FAIL", code: "no_device" } : { type: "PERMISSION_DENIED" });
    }
    const devices = await listMicrophones().catch(() => []);
    // The user may have cancelled while the system was asking, and adopting the devices now would
    // bring the state back to ready.
    if (disposed || store.state.status !== "requesting_permission") return store.state;
    if (devices.length === 0) return send({ type: "FAIL", code: "no_device" });
    adopt(devices, null);
    void watchPermission();
    return store.state;
  }

  async function start(source: StartSource): Promise<VoiceState> {
    // With hasDevice the reducer does not reject an empty device list; whether a microphone is
    // there shows when it is opened below. The state is already recording while that is awaited.
    if (send({ type: "START", source, hasDevice: true }).status !== "recording") return store.state;
    recordings += 1;
    const mine = recordings;
    finalWords = "";
    const { deviceId } = store.state;
    let opened: MediaStream | undefined;
    // The exact id keeps the browser from quietly taking another microphone. If the chosen one is
    // gone, the call fails and is reported as no_device.
    try {
      opened = await mediaDevices?.getUserMedia({
        audio: deviceId ? { deviceId: { exact: deviceId } } : true,
      });
    } catch (error) {
      if (mine !== recordings || store.state.status !== "recording") return store.state;
      const refused = ["NotAllowedError", "SecurityError"].includes(nameOf(error));
      return send(refused ? { type: "PERMISSION_REVOKED" } : { type: "FAIL", code: "no_device" });
    }
    // While the microphone opened, the recording may have ended or a second one begun: then mine
    // is 1 and recordings is 2. This stream is not yet in the shared variable, so releaseAudio
    // could not close it.
    if (disposed || mine !== recordings || store.state.status !== "recording") {
      closeStream(opened);
      return store.state;
    }
    stream = opened;
    listen(opened?.getAudioTracks()[0]);
    return store.state;
  }

  function listen(track: MediaStreamTrack | undefined): void {
    if (!SpeechRecognition) return;
    const listening = new SpeechRecognition();
    recognition = listening;
    Object.assign(listening, {
      lang: language,
      continuous: true,
      interimResults: true,
      maxAlternatives: 1,
    });
    // Results before resultIndex have not changed. Final words are added once to finalWords, while
    // interim ones are built anew each time: "send it" and " to Ada" give the live text "send it
    // to Ada".
    listening.onresult = ({ resultIndex, results }) => {
      let interim = "";
      for (const result of Array.from(results).slice(resultIndex)) {
        const words = result[0]?.transcript ?? "";
        if (result.isFinal) finalWords = `${finalWords} ${words}`.trim();
        else interim += words;
      }
      send({ type: "PARTIAL", text: `${finalWords} ${interim.trim()}`.trim() });
    };
    listening.onerror = ({ error }) => {
      const code = speechErrorCode(error);
      if (code) send({ type: "FAIL", code });
    };
    // Recognition can end by itself, for instance after a silence. What was heard then goes to
    // review, unless this recognition has already been released or replaced.
    listening.onend = () => {
      if (recognition === listening && store.state.status === "recording") stop();
    };
    // A recognition that does not accept a track gets a second try without one, and only when that
    // fails too does dictation become unavailable.
    try {
      if (track) listening.start(track);
      else listening.start();
    } catch {
      try {
        listening.start();
      } catch {
        send({ type: "FAIL", code: "provider_unavailable" });
      }
    }
  }

  // The live text already contains the final words, so finalWords only steps in when it is empty.
  const stop = () => send({ type: "STOP", text: store.state.partial || finalWords });

  return {
    // A getter, because the store behind it can be replaced; a copied state would go stale.
    get state() {
      return store.state;
    },
    subscribe(listener: (state: VoiceState) => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    requestPermission,
    start,
    stop,
    selectDevice: (deviceId: string) => send({ type: "SELECT_DEVICE", deviceId }),
    edit: (text: string) => send({ type: "EDIT", text }),
    detectCommand: (command: VoiceCommand | null) => send({ type: "DETECT_COMMAND", command }),
    confirmSend: () => send({ type: "CONFIRM_SEND" }),
    confirmCommand: () => send({ type: "CONFIRM_COMMAND" }),
    declineCommand: () => send({ type: "DECLINE_COMMAND" }),
    sent: () => send({ type: "SENT" }),
    // Sending may outlast the screen. The dispose call leaves nothing while a text is being sent,
    // so a failure that comes later hands the text over here.
    notSent(): VoiceState {
      const state = send({ type: "NOT_SENT" });
      if (disposed) leaveWords(state);
      return state;
    },
    cancel: () => send({ type: "CANCEL" }),
    reset: () => send({ type: "RESET" }),
    // The store still takes events afterwards, which notSent relies on, but listeners hear no
    // more. A microphone that is still opening sees the flag and is closed on arrival.
    dispose(): void {
      if (disposed) return;
      disposed = true;
      leaveWords(store.state);
      releaseAudio();
      leaveStore();
      mediaDevices?.removeEventListener?.("devicechange", refreshMicrophones);
      if (permissionWatch) permissionWatch.onchange = null;
    },
  };
}
