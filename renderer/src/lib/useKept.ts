/** State for what the user has typed and not handed in yet. It outlives its screen, the page and the application. */
import { type SetStateAction, useCallback } from "react";
import { useStore } from "zustand";
import { createStore, type StoreApi } from "zustand/vanilla";
import { keepText, onTextMoved, readKeptText } from "./keptTexts.ts";

const stores = new Map<string, StoreApi<{ value: unknown }>>();

function createKeptStore(name: string, initial: unknown): StoreApi<{ value: unknown }> {
  const store = createStore(() => ({ value: initial }));
  const [start, isUntouched] = [
    JSON.stringify(initial),
    () => JSON.stringify(store.getState().value) === start,
  ];
  store.subscribe(({ value }) => keepText(name, isUntouched() ? undefined : value));
  onTextMoved(name, (value = initial) => store.setState({ value }));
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
