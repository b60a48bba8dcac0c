/** Keeps the editor's form and text in step, and the validation with both. */
import { useState } from "react";
import type { ArtifactForm } from "#common/dwp/artifactForm.ts";
import { formToYaml } from "#common/dwp/writeArtifact.ts";
import { useLatest } from "#ui/index.ts";
import { useDelay } from "../../../lib/useDelay.ts";
import { type Draft, readDraft, UNDECIDED, validateDraft, writeDraft } from "./draft.ts";

const PAUSE_MS = 300;

export function useDraft() {
  const [draft, setDraft] = useState(() => writeDraft("policy"));
  const [storedText, setStoredText] = useState(draft.text);
  const [validation, setValidation] = useState(UNDECIDED);
  /** The text is not as the form would write it, so a change of the form may lose some of it. */
  const [isTyped, setIsTyped] = useState(false);
  const [isWarned, setIsWarned] = useState(false);
  const [heldChange, setHeldChange] = useState<Partial<ArtifactForm>>();
  const [begin, delay] = [useLatest(), useDelay()];

  /** Drops whatever was under way for the text before, and gives the test for this one. */
  function show(next: Draft, typed: boolean) {
    delay.cancel();
    setDraft(next);
    setIsTyped(typed);
    setHeldChange(undefined);
    return begin();
  }

  async function validate(checked: Draft, isNewest: () => boolean) {
    const result = await validateDraft(checked);
    if (isNewest()) setValidation(result);
  }

  async function rereadAndValidate(typed: Draft, isNewest: () => boolean) {
    const read = await readDraft(typed);
    if (isNewest()) setDraft(read);
    await validate(typed, isNewest);
  }

  function apply(change: Partial<ArtifactForm>) {
    const next = writeDraft(draft.kind, { ...draft.form, ...change });
    const isNewest = show(next, false);
    delay.start(() => void validate(next, isNewest), PAUSE_MS);
  }

  return {
    draft,
    /** With the changes that wait for "Continue". */
    shownForm: { ...draft.form, ...heldChange },
    validation,
    hasChanges: draft.text !== storedText,
    isWarning: heldChange !== undefined,

    replace(next: Draft) {
      show(next, formToYaml(next.kind, next.form) !== next.text);
      setStoredText(next.text);
      setValidation(UNDECIDED);
      setIsWarned(false);
    },
    markSaved: setStoredText,

    type(text: string) {
      const isNewest = show({ ...draft, text }, true);
      delay.start(() => void rereadAndValidate({ ...draft, text }, isNewest), PAUSE_MS);
    },

    changeForm(change: Partial<ArtifactForm>) {
      if (isTyped && !isWarned) setHeldChange({ ...heldChange, ...change });
      else apply(change);
    },
    continueWithForm() {
      setIsWarned(true);
      apply(heldChange ?? {});
    },
    dropHeldChange: () => setHeldChange(undefined),

    validateNow() {
      delay.cancel();
      return (isTyped ? rereadAndValidate : validate)(draft, begin());
    },
  };
}
