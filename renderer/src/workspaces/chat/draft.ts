/**
 * What stands in the composer. It outlasts a change of tabs, a crash of the page and a new start, and lives apart from
 * the thread, so that a key press draws only what shows it.
 */
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import { onLeaving } from "../../lib/chatDraft.ts";
import { keepText, readKeptText, takeKeptText } from "../../lib/keptTexts.ts";

const GAP = "\n\n";

export function createDraft() {
  const store = createStore<{ text: string }>()(() => ({ text: "" }));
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
/** Whose choice answers what stands in the composer, while that is an earlier chat's. */
export const WRITTEN_FOR = "composer is written for";
let mayBeStored = true;
let unanswered = "";

function keepDraft(): void {
  const typed = mayBeStored ? composerDraft.get() : "";
  keepText(COMPOSER, [unanswered, typed].filter((text) => text.trim()).join(GAP) || undefined);
}
composerDraft.store.subscribe(keepDraft);
void readKeptText(COMPOSER).then((text) => composerDraft.giveBack(String(text ?? "")));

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

const leftBy = (account: string, name = COMPOSER) => `${name} of ${account}`;

/** Tells whose choice it was written for, as `WRITTEN_FOR` does. */
export async function returnDraft(draft: Draft, account: string): Promise<unknown> {
  const writtenFor = await takeKeptText(leftBy(account, WRITTEN_FOR));
  draft.giveBack(String((await takeKeptText(leftBy(account))) ?? ""));
  return writtenFor;
}

/**
 * Before a sign-out: the next user is not to read what was typed. It waits for its account, together with what still waits
 * there: an earlier sign-out may have failed, or the chat was not opened since.
 */
export async function leaveDraft(draft: Draft, account: string): Promise<void> {
  if (mayBeStored) {
    const writtenFor = await returnDraft(draft, account);
    keepText(leftBy(account, WRITTEN_FOR), (await takeKeptText(WRITTEN_FOR)) ?? writtenFor);
    keepText(leftBy(account), draft.get() || undefined);
  }
  draft.set("");
}

// The window starts with the text that it held, and its user may sign out before the chat is opened.
onLeaving(async (account) => {
  await leaveDraft(composerDraft, account);
  return true;
});

export const useDraftText = (draft: Draft): string => useStore(draft.store, ({ text }) => text);
