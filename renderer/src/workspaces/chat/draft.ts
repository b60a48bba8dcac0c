/**
 * What stands in the composer. It outlasts a change of tabs, a crash of the page and a new start, and lives apart from
 * the thread, so that a key press draws only what shows it.
 */
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import { asRecord } from "#common/normalise.ts";
import { COMPOSER, keepText, onTextMoved, readKeptText } from "../../lib/keptTexts.ts";

const GAP = "\n\n";

export interface Typed {
  text: string;
  /** The model on this computer that an earlier chat has brought along. It answers until another one is picked. */
  keptModel?: string | undefined;
}

export function createDraft() {
  const store = createStore<Typed>()(() => ({ text: "" }));
  const get = () => store.getState().text;
  const set = (text: string) => store.setState({ text });
  const startsWith = (text: string) => get().trim() === text || get().startsWith(text + GAP);

  return {
    store,
    get,
    set,
    /** A text that could not be sent stands in front of what was typed meanwhile. */
    giveBack(text: string): void {
      if (text && !startsWith(text)) set(get().trim() ? text + GAP + get() : text);
    },
    /** A text that is sent leaves the composer, if it stands there; the rest stays. */
    takeOut(text: string): void {
      if (startsWith(text)) set(get().trim() === text ? "" : get().slice(text.length + GAP.length));
    },
  };
}

export type Draft = ReturnType<typeof createDraft>;

export const composerDraft = createDraft();

let mayBeStored = true;
let unanswered = "";

function giveBackTyped(kept: unknown): void {
  const { text = kept ?? "", keptModel } = asRecord(kept);
  const before = composerDraft.store.getState();
  composerDraft.giveBack(String(text));
  if (typeof keptModel === "string") composerDraft.store.setState({ keptModel });
  // It may have been typed in another mode than the present one, whose model is not to take it over.
  else if (!before.text.trim()) composerDraft.store.setState({ keptModel: before.keptModel });
}

function keepDraft(): void {
  const { text: typed, keptModel } = composerDraft.store.getState();
  const text = [unanswered, mayBeStored ? typed : ""].filter((one) => one.trim()).join(GAP);
  // Most texts are for whoever is picked for all chats, and are kept alone.
  keepText(COMPOSER, text && keptModel ? { text, keptModel } : text || undefined);
}
composerDraft.store.subscribe(keepDraft);
void readKeptText(COMPOSER).then(giveBackTyped);
onTextMoved(COMPOSER, (kept) => {
  if (kept === undefined) composerDraft.store.setState({ text: "", keptModel: undefined });
  else giveBackTyped(kept);
  keepDraft();
});

/** What is typed into a conversation that leaves no traces must not reach the disk either. */
export function storeDraft(allowed: boolean): void {
  mayBeStored = allowed;
  keepDraft();
}

/** The question that waits for its answer comes back too, when the application ends before it. */
export function storeUnanswered(question: string): void {
  unanswered = question;
  keepDraft();
}

export const useDraftText = (draft: Draft): string => useStore(draft.store, ({ text }) => text);

export const useKeptModel = (draft: Draft) => useStore(draft.store, ({ keptModel }) => keptModel);
