/** State for what the user has typed and not handed in yet. It outlives its screen, the page and the application. */
import { type SetStateAction, useCallback } from "react";
import { useStore } from "zustand";
import { createStore, type StoreApi } from "zustand/vanilla";
import { keepText, readKeptText, renameTexts } from "./keptTexts.ts";

const stores = new Map<string, StoreApi<{ value: unknown }>>();

function createKeptStore(name: string, initial: unknown): StoreApi<{ value: unknown }> {
  const store = createStore(() => ({ value: initial }));
  const [start, isUntouched] = [
    JSON.stringify(initial),
    () => JSON.stringify(store.getState().value) === start,
  ];
  store.subscribe(({ value }) => keepText(name, isUntouched() ? undefined : value));
  void readKeptText(name).then((value) => {
    if (value !== undefined && isUntouched()) store.setState({ value });
  });
  return store;
}

function storeOf<T>(name: string, initial: T) {
  const store = stores.get(name) ?? createKeptStore(name, initial);
  stores.set(name, store);
  return store as StoreApi<{ value: T }>;
}

/** The same from outside of a component. */
export const changeKept = <T extends string | object>(
  name: string,
  initial: T,
  next: (value: T) => T,
): void => storeOf(name, initial).setState(({ value }) => ({ value: next(value) }));

/** The chat has rules of its own for its composer, and notes of agents' runs are no texts. */
const STAYING = /^(composer|agent-runs)/;
const leftBy = (account: string) => `left by ${account}: `;

async function rename(nextName: (name: string) => string | undefined): Promise<void> {
  for (const [name, value] of await renameTexts(nextName)) {
    const store = stores.get(name);
    store?.setState({ value: value ?? store.getInitialState().value });
  }
}

/** The next user of the window is not to read what was typed. It waits for its account. */
export const leaveTexts = (account: string): Promise<void> =>
  rename((name) => (STAYING.test(name) || name.startsWith("left by ") ? undefined : leftBy(account) + name));

export const returnTexts = (account: string): Promise<void> =>
  rename((name) => (name.startsWith(leftBy(account)) ? name.slice(leftBy(account).length) : undefined));

/** The name is for one thing alone, and `initial` a text or a plain object. */
export function useKept<T extends string | object>(name: string, initial: T) {
  const store = storeOf(name, initial);
  const set = useCallback(
    (next: SetStateAction<T>) =>
      store.setState(({ value }) => ({ value: typeof next === "function" ? next(value) : next })),
    [store],
  );
  return [useStore(store, ({ value }) => value), set] as const;
}
