/** Listeners to an event that carries nothing. */
export function createListeners() {
  const listeners = new Set<() => void>();
  return {
    /** The returned function removes the listener. */
    add(listener: () => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    notify(): void {
      for (const listener of [...listeners]) listener();
    },
  };
}
