import { keepAwake } from "../keepAwake.ts";

/** What would end with the tab. While there is any, the tab reloads only if its user asks for that. */
const held = new Set<symbol>();
/** Work that goes on behind other pages: until it is done, leaving asks first. True where the account gets what comes of it. */
const underway = new Map<symbol, boolean>();

const askBeforeLeaving = (event: Event) => event.preventDefault();

/** For what its user sees, and may close without a question. Call what it returns once nothing can be lost. */
export function holdOffReload(): () => void {
  const hold = Symbol("hold");
  held.add(hold);
  return () => void held.delete(hold);
}

/** For a question to models. Call what it returns once the answer is there. */
export function holdForAnswer(): () => void {
  const [allowReload, allowSleep] = [holdOffReload(), keepAwake()];
  return () => {
    allowReload();
    allowSleep();
  };
}

/** Call what it returns once the work is done. */
export function holdTab({ isSaving = true } = {}): () => void {
  const work = Symbol("work");
  const allowReload = holdOffReload();
  underway.set(work, isSaving);
  window.addEventListener("beforeunload", askBeforeLeaving);
  return () => {
    allowReload();
    underway.delete(work);
    if (underway.size === 0) window.removeEventListener("beforeunload", askBeforeLeaving);
  };
}

/** Answers that history gets, each with what ends it early. */
const answers = new Set<{ stop(): void }>();

/** The device keeps such an answer when its tab closes, but not when its user signs out. Call what it returns once it is there. */
export function holdOffSignOut(stop: () => void): () => void {
  const answer = { stop };
  answers.add(answer);
  return () => void answers.delete(answer);
}

/** What has come of them is saved. */
export function stopAnswers(): void {
  for (const { stop } of answers) stop();
}

export const isTabHeld = (): boolean => held.size > 0;

/** Whether signing out has to wait: for a save, or for an answer that history gets. */
export const isSaveUnderway = (): boolean => answers.size > 0 || [...underway.values()].includes(true);
