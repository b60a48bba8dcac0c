/** The chat's run settings in this browser, shared by the chat, its side panel and the settings pages. */
import { useEffect, useRef } from "react";
import { localStore, readStoredObject } from "#ui/helpers/storage.ts";

export type PromptPrefs = Record<string, unknown>;

const PREFS_KEY = "dw_prompt_prefs";
const CHANGED = "dw:prompt-prefs-changed";

/** Only changes of these are announced. */
const BROADCAST_KEYS = new Set([
  "modelPin",
  "modelPinExplicit",
  "temperature",
  "temperatureAuto",
  "maxTokens",
  "systemPrompt",
  "webSearch",
  "reasoning",
]);

const isObject = (value: unknown): value is PromptPrefs => typeof value === "object" && value !== null;

/**
 * Null when no key is left, so that callers can skip the announcement: `{ showCost: true }` gives
 * null, `{ temperature: 0.4, budget: 2 }` gives `{ temperature: 0.4 }`.
 */
function announcedPart(prefs: PromptPrefs): PromptPrefs | null {
  const part = Object.fromEntries(Object.entries(prefs).filter(([key]) => BROADCAST_KEYS.has(key)));
  return Object.keys(part).length > 0 ? part : null;
}

export const readPromptPrefs = (): PromptPrefs => readStoredObject(localStore, PREFS_KEY);

/** Replaces what is stored, and announces nothing. */
export const writePromptPrefs = (prefs: PromptPrefs): void =>
  localStore.set(PREFS_KEY, JSON.stringify(prefs));

/**
 * Merges one level deep and stores before it announces, so a listener that reads the settings
 * again finds the new ones. The event carries the patch's part, not the merged whole, and stays
 * within this window.
 */
export function savePromptPrefs(patch: PromptPrefs): PromptPrefs {
  // A null patch would make `Object.entries` throw in `announcedPart`.
  if (!isObject(patch)) return readPromptPrefs();
  const merged = { ...readPromptPrefs(), ...patch };
  writePromptPrefs(merged);
  const detail = announcedPart(patch);
  if (detail) window.dispatchEvent(new CustomEvent(CHANGED, { detail }));
  return merged;
}

export function usePromptPrefsListener(callback: (changed: PromptPrefs) => void): void {
  // The listener is added once, on mount. Through this ref it still calls the callback of the
  // latest render.
  const newest = useRef(callback);
  newest.current = callback;
  useEffect(() => {
    const onChange = (event: Event) => {
      const { detail } = event as CustomEvent<unknown>;
      // The settings may be the detail itself or lie under its `prefs`. Either way they are
      // filtered again before the callback sees them.
      const prefs = (isObject(detail) && detail.prefs) || detail;
      const changed = isObject(prefs) && announcedPart(prefs);
      if (changed) newest.current(changed);
    };
    window.addEventListener(CHANGED, onChange);
    return () => window.removeEventListener(CHANGED, onChange);
  }, []);
}
