/** The spoken words, to read over, to correct, and to send as a message or as a change of the settings. */
import { useRef, useState } from "react";
import { Button, errorText, Notice } from "#ui/index.ts";
import { commandsBridge } from "../../../lib/bridge/index.ts";
import { type SettingsChange, settingsChangeFromResolution, settingsChangeText } from "../sharedSettings.ts";
import type { VoiceController } from "./voiceController.ts";
import type { VoiceState } from "./voiceState.ts";

/**
 * Both handlers report failure by rejecting: the review then shows the error and brings the words
 * back. Resolving counts as sent.
 */
export interface SendingInput {
  disabled: boolean;
  onSend(text: string): Promise<void>;
  onApplyCommand(args: SettingsChange): Promise<void>;
}

interface ReviewInput extends SendingInput {
  controller: VoiceController;
  voice: VoiceState;
}

const NO_CHANGE_FOUND = "No settings change was found in this text. It can still be sent as a message.";

/**
 * Draws the editor while the status is "reviewing" and the question while it is
 * "confirming_command". The controller owns the words and the status; kept here are just the error
 * and the number of the latest check.
 */
export function DictationReview({ controller, voice, disabled, onSend, onApplyCommand }: ReviewInput) {
  const [error, setError] = useState("");
  const checks = useRef(0);
  const { status, transcript, pendingCommand } = voice;
  // The trimmed text is what is sent and checked, while the editor keeps the raw one, so that a
  // space typed at the end isn't swallowed. Blanks alone leave nothing, which disables sending and
  // checking.
  const text = transcript.trim();

  /** What could not be sent comes back to be read over again. */
  const hand = async (task: () => Promise<void>) => {
    try {
      await task();
      // The controller hears of success once the task has resolved, and not before, so a rejection
      // can still bring the words back.
      controller.sent();
    } catch (failure) {
      setError(errorText(failure));
      controller.notSent();
    }
  };

  const send = () => {
    // The status that comes back decides: the text goes out only if the controller has moved to
    // "sending".
    if (controller.confirmSend().status === "sending") void hand(() => onSend(text));
  };

  const checkForChange = async () => {
    setError("");
    checks.current += 1;
    // If check 1 is still out when check 2 starts, `mine` is 1 and `checks.current` is 2, so a
    // change found by the first is dropped.
    const mine = checks.current;
    try {
      const args = settingsChangeFromResolution(
        await commandsBridge.resolve({ prompt: text, withoutModel: true }),
      );
      // The words may have been changed since, and then the answer is about others.
      if (mine !== checks.current || controller.state.transcript.trim() !== text) return;
      if (!args) setError(NO_CHANGE_FOUND);
      else {
        // The order matters: with the change already noted, confirming leads to the question
        // instead of sending the words as a message. Nothing is applied until the user picks
        // Apply.
        controller.detectCommand({ commandId: "settings.update", args });
        controller.confirmSend();
      }
    } catch (failure) {
      setError(errorText(failure));
    }
  };

  const apply = () => {
    // A rejected change takes the same way back as a message that couldn't be sent: to the editor,
    // with its words.
    if (pendingCommand && controller.confirmCommand().status === "sending")
      void hand(() => onApplyCommand(pendingCommand.args));
  };

  return (
    <>
      {error && <Notice role="alert">{error}</Notice>}
      {status === "reviewing" && (
        <div className="dictation-review">
          <textarea
            className="input"
            rows={3}
            dir="auto"
            aria-label="Review the transcript before sending"
            value={transcript}
            onChange={(event) => controller.edit(event.target.value)}
          />
          <div className="row">
            <Button variant="send" small disabled={disabled || !text} onClick={send}>
              Send
            </Button>
            <Button small disabled={!text} onClick={() => void checkForChange()}>
              Check for a settings change
            </Button>
            <Button variant="quiet" small onClick={controller.cancel}>
              Cancel
            </Button>
          </div>
        </div>
      )}
      {status === "confirming_command" && pendingCommand && (
        <Notice
          role="group"
          aria-label="Confirm shared settings change"
          title="Apply to every device?"
          action={
            <>
              <Button variant="primary" small onClick={apply}>
                Apply
              </Button>
              <Button small onClick={controller.declineCommand}>
                Keep as text
              </Button>
              <Button variant="quiet" small onClick={controller.cancel}>
                Cancel
              </Button>
            </>
          }
        >
          {settingsChangeText(pendingCommand.args)}
        </Notice>
      )}
    </>
  );
}
