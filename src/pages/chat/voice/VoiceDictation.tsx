/** Push to talk. Every transcript goes to the composer; one that reads as a command is also offered as one. */
import { Mic, Square } from "lucide-react";
import { useState } from "react";
import { Button, IconButton } from "#ui/index.ts";
import { parseVoiceCommand, type VoiceCommand } from "../../../lib/chat/voiceCommands.ts";
import { ControlBubble } from "../tools/ControlBubble.tsx";
import { useSpeechRecognition } from "./useSpeechRecognition.ts";

export interface VoiceDictationProps {
  onTranscript(text: string): void;
  onCommand?: ((command: VoiceCommand) => void) | undefined;
  disabled?: boolean | undefined;
  /** The browser may send the audio to its maker, and no name in it can be replaced first. */
  isPrivate?: boolean | undefined;
}

const OFF_IN_PRIVATE_MODE = "Voice dictation is off in private mode: the browser may send the audio away";

/**
 * Joins the speech hook to the composer. Words reach `onTranscript` as soon as the hook settles
 * them, whereas a command waits in state until a button is pressed.
 */
export function VoiceDictation({
  onTranscript,
  onCommand,
  disabled = false,
  isPrivate,
}: VoiceDictationProps) {
  // Outlives the recording: it stays until Apply, Cancel or a newer command. A later transcript
  // that is no command leaves it in place.
  const [command, setCommand] = useState<VoiceCommand>();
  const speech = useSpeechRecognition((transcript, language) => {
    onTranscript(transcript);
    // Parsed in the language that the recognition ran with, which the hook passes along with the
    // words.
    const parsed = parseVoiceCommand(transcript, { language });
    if (parsed.kind === "command") setCommand(parsed.command);
  });
  const { listening, interim } = speech;

  const usualTitle = speech.available
    ? "Push to talk — audio is captured only while active"
    : "Voice dictation is unavailable in this browser";
  // Falsy when there is neither a recording nor a waiting command. Both parts show at once when a
  // new recording starts before the last command is answered.
  const content = (listening || command) && (
    <>
      {listening && (
        // A finger on a phone shows no tooltip.
        <p aria-live="polite">
          {interim || <span className="note">Listening. Your browser may send the audio to its maker.</span>}
        </p>
      )}
      {command && (
        <>
          <p role="status">
            Apply voice command? <strong>{Object.values(command.args).join(" · ")}</strong>
          </p>
          <div className="row">
            <Button
              variant="primary"
              small
              onClick={() => {
                // Without an `onCommand` handler, Apply only dismisses the offer. The transcript
                // has already gone to the composer, so neither button takes it back.
                onCommand?.(command);
                setCommand(undefined);
              }}
            >
              Apply
            </Button>
            <Button small onClick={() => setCommand(undefined)}>
              Cancel
            </Button>
          </div>
        </>
      )}
    </>
  );
  return (
    <ControlBubble error={speech.error} onDismissError={speech.clearError} content={content} align="start">
      <IconButton
        label={listening ? "Stop voice dictation" : "Start voice dictation"}
        title={isPrivate ? OFF_IN_PRIVATE_MODE : usualTitle}
        icon={listening ? Square : Mic}
        variant={listening ? "danger" : "quiet"}
        aria-pressed={listening}
        // An open microphone can always be closed.
        disabled={(disabled || isPrivate) && !listening}
        onClick={listening ? speech.stop : speech.start}
      />
    </ControlBubble>
  );
}
