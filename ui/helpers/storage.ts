/**
 * Browser storage that never fails: where it is missing, full or forbidden, reads find nothing and writes are
 * dropped.
 */
export interface GuardedStorage {
  get(key: string): string | null;
  set(key: string, value: string): void;
  remove(key: string): void;
  keys(): string[];
}

function guard(open: () => Storage): GuardedStorage {
  const attempt = <T>(action: (storage: Storage) => T): T | null => {
    try {
      return action(open());
    } catch {
      return null;
    }
  };
  return {
    get: (key) => attempt((storage) => storage.getItem(key)),
    set: (key, value) => void attempt((storage) => storage.setItem(key, value)),
    remove: (key) => void attempt((storage) => storage.removeItem(key)),
    keys: () => attempt((storage) => Object.keys(storage)) ?? [],
  };
}

/** Outlives the tab. */
export const localStore = guard(() => window.localStorage);
/** Ends with the tab. */
export const sessionStore = guard(() => window.sessionStorage);

/** The object stored under a key; an empty one when there is none or it is not an object. */
export function readStoredObject(storage: GuardedStorage, key: string): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(storage.get(key) ?? "{}");
    return typeof value === "object" && value !== null && !Array.isArray(value) ? { ...value } : {};
  } catch {
    return {};
  }
}
