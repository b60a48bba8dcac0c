/** Keeps the editor's form and text in step, the validation with both, and what is not saved yet as a draft on this device. */
import { useState } from "react";
import type { EditBase } from "#common/api/artifacts.ts";
import type { ArtifactForm, ArtifactKind } from "#common/dwp/artifactForm.ts";
import { applyFormChange } from "#common/dwp/changeYaml.ts";
import { formToYaml } from "#common/dwp/writeArtifact.ts";
import { useLatest } from "#ui/index.ts";
import { readDraft as findDraft, keepDraft } from "../../../lib/drafts/draftStore.ts";
import { useDelay } from "../../../lib/useDelay.ts";
import { type Draft, readDraft, UNDECIDED, validateDraft, writeDraft } from "./draft.ts";

const PAUSE_MS = 300;
const UNREADABLE = {
  ok: false,
  errors: ["The YAML cannot be read, so the form cannot change it. Mend the YAML first."],
  warnings: [],
};

/** A text with unsaved changes, as it is kept. */
export interface KeptArtifact {
  readonly kind: ArtifactKind;
  readonly text: string;
  /** What is stored, as it was when the changes began; absent for a new artifact. */
  readonly base?: EditBase | undefined;
}

export const NEW_ARTIFACT = "artifact:new";
export const draftNameOf = (id: string | undefined): string => (id ? `artifact:${id}` : NEW_ARTIFACT);

export interface OpenedDraft {
  readonly draft: Draft;
  readonly base?: EditBase | undefined;
  /** The text without the unsaved changes. */
  readonly storedText?: string;
}

export function useArtifactDraft() {
  const [draft, setDraft] = useState(() => writeDraft("policy"));
  const [name, setName] = useState(NEW_ARTIFACT);
  const [base, setBase] = useState<EditBase>();
  const [storedText, setStoredText] = useState(draft.text);
  const [validation, setValidation] = useState(UNDECIDED);
  /** The text is not as the form would write it, so a change of the form may move some of it. */
  const [isTyped, setIsTyped] = useState(false);
  const [isWarned, setIsWarned] = useState(false);
  const [heldChange, setHeldChange] = useState<Partial<ArtifactForm>>();
  const [begin, delay] = [useLatest(), useDelay()];

  function keep({ kind, text }: Draft): void {
    const kept: KeptArtifact = { kind, text, base };
    keepDraft(name, text === storedText ? undefined : kept);
  }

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

  /** The draft after a change of the form, which sets its own keys only. Undefined while the text cannot be read. */
  function write(change: Partial<ArtifactForm>): Draft | undefined {
    const { kind, form, text } = draft;
    const next = writeDraft(kind, { ...form, ...change });
    if (!isTyped) return next;
    const changed = applyFormChange(text, formToYaml(kind, form), next.text);
    return changed === undefined ? undefined : { ...next, text: changed };
  }

  function apply(change: Partial<ArtifactForm>): Draft {
    const next = write(change);
    if (!next) {
      setHeldChange(undefined);
      setValidation(UNREADABLE);
      return draft;
    }
    keep(next);
    const isNewest = show(next, isTyped);
    delay.start(() => void validate(next, isNewest), PAUSE_MS);
    return next;
  }

  return {
    draft,
    base,
    /** With the changes that wait for "Continue". */
    shownForm: { ...draft.form, ...heldChange },
    validation,
    hasChanges: draft.text !== storedText || heldChange !== undefined,
    isWarning: heldChange !== undefined,

    open(next: OpenedDraft, draftName: string) {
      const { kind, form, text } = next.draft;
      show(next.draft, formToYaml(kind, form) !== text);
      setName(draftName);
      setBase(next.base);
      setStoredText(next.storedText ?? text);
      setValidation(UNDECIDED);
      setIsWarned(false);
    },
    /** From now on, changes belong to the stored artifact, if it is still open. */
    markSaved(saved: Draft, stored: EditBase, isStillOpen: boolean) {
      const kept = findDraft(name) as KeptArtifact | undefined;
      const nextName = draftNameOf(stored.id);
      keepDraft(name, undefined);
      // Typed while the save was under way, perhaps by somebody who has left the page since.
      if (kept && kept.text !== saved.text)
        keepDraft(nextName, { ...kept, base: stored } satisfies KeptArtifact);
      if (!isStillOpen) return;
      setName(nextName);
      setBase(stored);
      setStoredText(saved.text);
    },

    type(text: string) {
      const next = { ...draft, text };
      keep(next);
      const isNewest = show(next, true);
      delay.start(() => void rereadAndValidate(next, isNewest), PAUSE_MS);
    },

    changeForm(change: Partial<ArtifactForm>) {
      if (!isTyped || isWarned) return void apply(change);
      const held = { ...heldChange, ...change };
      const next = write(held);
      if (!next) return setValidation(UNREADABLE);
      setHeldChange(held);
      keep(next);
    },
    /** Applies the changes that wait, and answers the draft with them. */
    continueWithForm(): Draft {
      if (!heldChange) return draft;
      setIsWarned(true);
      return apply(heldChange);
    },
    dropHeldChange() {
      setHeldChange(undefined);
      keep(draft);
    },

    validateNow() {
      delay.cancel();
      return (isTyped ? rereadAndValidate : validate)(draft, begin());
    },
  };
}
