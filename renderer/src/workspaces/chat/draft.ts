/**
 * What stands in the composer. It outlasts a change of tabs, a crash of the page and a new start, and lives apart from
 * the thread, so that a key press draws only what shows it.
 */
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import { asRecord } from "#common/normalise.ts";
import { onLeaving } from "../../lib/chatDraft.ts";
import { keepText, readKeptText, takeKeptText } from "../../lib/keptTexts.ts";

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

const COMPOSER = "composer";
let mayBeStored = true;
let unanswered = "";

/** Most texts are for whoever is picked for all chats, and are kept alone. */
const keepTyped = (name: string, { text, keptModel }: Typed) =>
  keepText(name, text && keptModel ? { text, keptModel } : text || undefined);

function giveBackTyped(draft: Draft, kept: unknown): void {
  const { text = kept ?? "", keptModel } = asRecord(kept);
  draft.giveBack(String(text));
  if (typeof keptModel === "string") draft.store.setState({ keptModel });
}

function keepDraft(): void {
  const { text: typed, keptModel } = composerDraft.store.getState();
  const text = [unanswered, mayBeStored ? typed : ""].filter((one) => one.trim()).join(GAP);
  keepTyped(COMPOSER, { text, keptModel });
}
composerDraft.store.subscribe(keepDraft);
void readKeptText(COMPOSER).then((kept) => giveBackTyped(composerDraft, kept));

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

const leftBy = (account: string) => `${COMPOSER} of ${account}`;

export const returnDraft = async (draft: Draft, account: string): Promise<void> =>
  giveBackTyped(draft, await takeKeptText(leftBy(account)));

/**
 * Before a sign-out: the next user is not to read what was typed. It waits for its account, together with what still waits
 * there: an earlier sign-out may have failed, or the chat was not opened since.
 */
export async function leaveDraft(draft: Draft, account: string): Promise<void> {
  if (mayBeStored) {
    await returnDraft(draft, account);
    keepTyped(leftBy(account), draft.store.getState());
  }
  draft.store.setState({ text: "", keptModel: undefined });
}

// The window starts with the text that it held, and its user may sign out before the chat is opened.
onLeaving(async (account) => {
  await leaveDraft(composerDraft, account);
  return true;
});

export const useDraftText = (draft: Draft): string => useStore(draft.store, ({ text }) => text);

export const useKeptModel = (draft: Draft) => useStore(draft.store, ({ keptModel }) => keptModel);
