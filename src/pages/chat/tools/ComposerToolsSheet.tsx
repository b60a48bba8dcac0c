/** Privacy, files, dictation and refine in one sheet, for a composer that has no room for them. */
import { Paperclip, SlidersHorizontal } from "lucide-react";
import { ChoiceList, SvgIcon } from "#ui/index.ts";
import { BottomSheet } from "../../../components/BottomSheet.tsx";
import type { PrivacyMode } from "../../../lib/api/privacyMode.ts";
import { PromptRefine, type PromptRefineProps } from "../refine/PromptRefine.tsx";
import { VoiceDictation, type VoiceDictationProps } from "../voice/VoiceDictation.tsx";
import "./tools.css";

/**
 * Gathers the composer's tools in a bottom sheet and hands each action back to the parent. The
 * parent owns whether the sheet is open and which privacy mode holds; a row whose callback is
 * missing is left out. The one privacy value feeds the choice list, dictation and refine alike, so
 * the three can't disagree.
 */
const PRIVACY_CHOICES = [
  { value: "smart", title: "Smart" },
  { value: "private", title: "Private" },
  { value: "incognito", title: "Incognito" },
] as const;

/**
 * The refine props are taken over except for the privacy mode, which the sheet fills in from its
 * own "privacy".
 */
export interface ComposerToolsSheetProps extends Omit<PromptRefineProps, "privacyMode"> {
  open: boolean;
  onClose(): void;
  onAttach(): void;
  /** Opens the model, the mode and the conversation's settings, where the composer has no room for them. */
  onOptions?: (() => void) | undefined;
  /**
   * Also decides when dictation is mounted anew. Going from "smart" to "incognito" leaves its key
   * at "false" and keeps it; going to "private" turns the key to "true" and replaces it.
   */
  privacy?: PrivacyMode;
  /**
   * Without this the choice disappears, but the mode still applies to dictation and refine.
   */
  onPrivacyChange?: ((mode: PrivacyMode) => void) | undefined;
  onTranscript?: VoiceDictationProps["onTranscript"] | undefined;
  /**
   * Reaches dictation only, so it has no effect unless onTranscript is given too.
   */
  onCommand?: VoiceDictationProps["onCommand"];
}

/**
 * What isn't named here stays in "refine" and is passed on whole; dictation borrows its "disabled"
 * from there, so both tools are switched off together.
 */
export function ComposerToolsSheet({
  open,
  onClose,
  onAttach,
  onOptions,
  privacy = "smart",
  onPrivacyChange,
  onTranscript,
  onCommand,
  ...refine
}: ComposerToolsSheetProps) {
  return (
    <BottomSheet open={open} onClose={onClose} title="Tools">
      <div className="tools-sheet">
        {onOptions && (
          <button
            type="button"
            className="tools-sheet__row"
            onClick={() => {
              // Closing comes first, so that it can't undo what onOptions opens.
              onClose();
              onOptions();
            }}
          >
            Model, mode and style <SvgIcon of={SlidersHorizontal} small />
          </button>
        )}
        {onPrivacyChange && (
          <div>
            <p className="field__label">Privacy</p>
            <ChoiceList
              className="tools-sheet__privacy"
              label="Privacy"
              value={privacy}
              options={PRIVACY_CHOICES}
              onPick={onPrivacyChange}
            />
          </div>
        )}
        <button
          type="button"
          className="tools-sheet__row"
          onClick={() => {
            // Runs while the sheet is still open, within the same click; the sheet closes once the
            // call returns.
            onAttach();
            onClose();
          }}
        >
          Attach file <SvgIcon of={Paperclip} small />
        </button>
        {onTranscript && (
          <div className="tools-sheet__row">
            Voice dictation
            <VoiceDictation
              // Private mode closes a microphone that is open.
              key={String(privacy === "private")}
              onTranscript={onTranscript}
              onCommand={onCommand}
              disabled={refine.disabled}
              isPrivate={privacy === "private"}
            />
          </div>
        )}
        <div className="tools-sheet__row">
          Enhance prompt
          <PromptRefine {...refine} privacyMode={privacy} />
        </div>
      </div>
    </BottomSheet>
  );
}
