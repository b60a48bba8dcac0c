/** State for what the user has typed and not handed in yet. It outlives its screen, though not the window. */
import { type SetStateAction, useCallback } from "react";
import { useStore } from "zustand";
import { createStore, type StoreApi } from "zustand/vanilla";

const stores = new Map<string, StoreApi<{ value: unknown }>>();

function storeOf<T>(name: string, initial: T) {
  const store = stores.get(name) ?? createStore(() => ({ value: initial as unknown }));
  stores.set(name, store);
  return store as StoreApi<{ value: T }>;
}

export function useKept<T extends string | object>(name: string, initial: T) {
  const store = storeOf(name, initial);
  const set = useCallback(
    (next: SetStateAction<T>) =>
      store.setState(({ value }) => ({ value: typeof next === "function" ? next(value) : next })),
    [store],
  );
  return [useStore(store, ({ value }) => value), set] as const;
}
