/** Speaking a message: a button and a key chord record, the words are read over, and only then they are sent. */
import { Mic, MicOff, Square } from "lucide-react";
import { useEffect, useId, useState } from "react";
import { Button, cx, Notice, Select, SvgIcon } from "#ui/index.ts";
import { DictationReview, type SendingInput } from "./DictationReview.tsx";
import { usePushToTalk } from "./usePushToTalk.ts";
import {
  createVoiceController,
  type VoiceController,
  type VoiceControllerOptions,
} from "./voiceController.ts";
import { canStart, VOICE_ERROR_TEXTS, type VoiceState } from "./voiceState.ts";

export interface DictationInput extends SendingInput {
  /** Takes words that could no longer be read over. */
  onWordsLeft(text: string): void;
  /** Stands in for the platform's speech facilities. */
  speech?: VoiceControllerOptions;
}

/**
 * Holds the controller and its latest state. The controller reports its changes through the
 * subscription, and the button, the picker and the review draw from that one state and call back
 * into the controller. The live words show while it records; afterwards the review takes over the
 * transcript.
 */
export function Dictation({ disabled, onSend, onApplyCommand, onWordsLeft, speech }: DictationInput) {
  const [controller, setController] = useState<VoiceController>();
  const [voice, setVoice] = useState<VoiceState>();

  // biome-ignore lint/correctness/useExhaustiveDependencies: one controller for the life of the screen
  useEffect(() => {
    // The handler for leftover words is taken once, at mounting, so a different one passed in a
    // later render isn't used. It has to stay valid until the screen has gone.
    const created = createVoiceController({ ...speech, onWordsLeft });
    setController(created);
    setVoice(created.state);
    const stop = created.subscribe(setVoice);
    return () => {
      // Unsubscribing comes first, so that whatever disposing changes no longer sets the state of
      // a component that is going away.
      stop();
      created.dispose();
    };
  }, []);
  // The controller is still undefined at the first render. The call stands above the early return
  // all the same, as hooks must run in the same order at each render.
  usePushToTalk(controller, disabled);

  const where = useId();

  // Effects run after the first render, so that one draws nothing.
  if (!controller || !voice) return null;
  const { status, error, processing } = voice;
  const recording = status === "recording";

  return (
    <>
      <div className={cx("dictation", recording && "dictation--on")}>
        <RecordButton controller={controller} voice={voice} disabled={disabled} where={where} />
        {voice.devices.length > 1 && (
          <Select
            quiet
            aria-label="Microphone"
            value={voice.deviceId ?? ""}
            options={voice.devices.map(({ id, label }) => [id, label] as const)}
            disabled={recording}
            onPick={controller.selectDevice}
          />
        )}
        <small className="dictation__where" id={where}>
          {status === "unavailable"
            ? VOICE_ERROR_TEXTS.provider_unavailable
            : `${processing.label}. ${processing.retentionLabel}`}
        </small>
      </div>
      <div className="dictation-words">
        <p className="dictation-words__live" aria-live="polite">
          {recording && (voice.partial || "Listening…")}
        </p>
        {status === "error" && error && (
          <Notice
            kind="error"
            role="alert"
            action={
              <Button variant="quiet" small onClick={() => void controller.requestPermission()}>
                Try again
              </Button>
            }
          >
            {VOICE_ERROR_TEXTS[error]}
          </Notice>
        )}
        <DictationReview
          controller={controller}
          voice={voice}
          disabled={disabled}
          onSend={onSend}
          onApplyCommand={onApplyCommand}
        />
      </div>
    </>
  );
}

/**
 * Shows one of three buttons: an inactive one when speech is unavailable, one that asks for
 * permission, or the one that starts and stops a recording.
 */
function RecordButton({
  controller,
  voice: { status, permission },
  disabled,
  where,
}: {
  controller: VoiceController;
  voice: VoiceState;
  disabled: boolean;
  /** The line that says where speech is understood, or why it isn't. */
  where: string;
}) {
  if (status === "unavailable")
    return (
      // It keeps its place in the tab order, where the reason beside it shows.
      <Button variant="quiet" small aria-disabled aria-describedby={where}>
        <SvgIcon of={MicOff} small /> No dictation
      </Button>
    );

  const requesting = status === "requesting_permission";
  // A missing permission changes the button just in these three states. While the status is
  // "recording", the button below is drawn whatever the permission says, so that the recording can
  // still be stopped.
  if (permission !== "granted" && (requesting || status === "idle" || status === "error"))
    return (
      <Button
        variant="quiet"
        small
        disabled={disabled}
        busy={requesting && "Waiting for permission…"}
        onClick={() => void controller.requestPermission()}
      >
        <SvgIcon of={Mic} small /> Allow microphone
      </Button>
    );

  const recording = status === "recording";
  // A running recording keeps the button enabled whatever `disabled` says: if a turn begins
  // meanwhile, `!recording` is false and the microphone can still be closed. Otherwise `disabled`,
  // or a status that can't start, blocks it.
  return (
    <Button
      variant="quiet"
      small
      aria-pressed={recording}
      aria-label={recording ? "Stop recording" : "Start recording"}
      title="Hold Control+Shift+M (Command+Shift+M on Mac) to talk, or click to start and stop"
      disabled={!recording && (disabled || !canStart(status))}
      onClick={(event) => {
        // A click without pointer detail came from the keyboard.
        if (recording) controller.stop();
        else void controller.start(event.detail === 0 ? "keyboard" : "click");
      }}
    >
      <SvgIcon of={recording ? Square : Mic} small />
      <span data-drawn={recording ? "Recording" : "Dictate"} />
    </Button>
  );
}
