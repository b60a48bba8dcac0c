/**
 * Keeps on this computer what stands in the composer, with the question that still waits for its answer: neither a
 * quit nor a crash loses what was typed.
 */
import type { StoreApi } from "zustand/vanilla";
import { chatBridge } from "../../lib/bridge/index.ts";
import type { ChatState } from "./chatState.ts";
import type { Draft } from "./draft.ts";

const TYPING_PAUSE = 400;
const LONGEST = 100_000;

/** What is said in a conversation that leaves no traces is not kept. */
function textToKeep({ turn, contextPlane }: ChatState, draft: Draft): string {
  const waiting = turn?.question.plane === "session-only" ? undefined : turn?.question.content;
  const typed = contextPlane === "session-only" ? "" : draft.get();
  return [waiting, typed]
    .filter((text) => text?.trim())
    .join("\n\n")
    .slice(0, LONGEST);
}

/** Gives back what was kept, and goes on keeping until the returned function is called. */
export function keepDraft(store: StoreApi<ChatState>, draft: Draft): () => void {
  let kept = "";
  let isRead = false;
  let timer: number | undefined;

  const keep = () => {
    const text = textToKeep(store.getState(), draft);
    if (!isRead || text === kept) return;
    kept = text;
    // Without the credential store nothing can be kept.
    chatBridge.keepDraft(text).catch(() => {});
  };
  const keepSoon = () => {
    window.clearTimeout(timer);
    timer = window.setTimeout(keep, TYPING_PAUSE);
  };

  chatBridge
    .readDraft()
    .then(({ text }) => {
      kept = text;
      // A window that was loaded anew has its text already.
      if (text && !draft.get().includes(text)) draft.giveBack(text);
    })
    .catch(() => {})
    .finally(() => {
      isRead = true;
      keepSoon();
    });

  window.addEventListener("pagehide", keep);
  const stops = [
    draft.store.subscribe(keepSoon),
    store.subscribe((now, before) => {
      if (now.turn !== before.turn || now.contextPlane !== before.contextPlane) keepSoon();
    }),
    () => window.removeEventListener("pagehide", keep),
    () => window.clearTimeout(timer),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
