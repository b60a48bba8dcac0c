/** A database of the browser with a key of its own, which encrypts what is put there and which no script can read out. */

const STORE = "kv";

export const isDeviceStoreAvailable = (): boolean =>
  typeof indexedDB !== "undefined" && typeof globalThis.crypto?.subtle?.encrypt === "function";

export function createDeviceStore(name: string, wrapKeyName: string) {
  const openDatabase = () =>
    new Promise<IDBDatabase>((resolve, reject) => {
      const request = indexedDB.open(name, 1);
      request.onupgradeneeded = () => request.result.createObjectStore(STORE);
      request.onsuccess = () => resolve(request.result);
      request.onerror = () => reject(request.error);
    });

  /** One transaction with one request; answers once the transaction is complete. */
  async function transact<T>(
    mode: IDBTransactionMode,
    act: (store: IDBObjectStore) => IDBRequest<T>,
  ): Promise<T> {
    const database = await openDatabase();
    try {
      return await new Promise<T>((resolve, reject) => {
        const transaction = database.transaction(STORE, mode);
        const request = act(transaction.objectStore(STORE));
        transaction.oncomplete = () => resolve(request.result);
        transaction.onerror = () => reject(transaction.error);
        transaction.onabort = () => reject(transaction.error);
      });
    } finally {
      database.close();
    }
  }

  async function getWrapKey(): Promise<CryptoKey> {
    const stored: CryptoKey | undefined = await transact("readonly", (store) => store.get(wrapKeyName));
    if (stored) return stored;
    const made = await crypto.subtle.generateKey({ name: "AES-GCM", length: 256 }, false, [
      "encrypt",
      "decrypt",
    ]);
    // Another tab, or another text of this one, may have made one meanwhile, and what lies under it must still open.
    const earlier = await transact<CryptoKey | undefined>("readwrite", (store) => {
      const present = store.get(wrapKeyName);
      present.onsuccess = () => {
        if (!present.result) store.put(made, wrapKeyName);
      };
      return present;
    });
    return earlier ?? made;
  }

  return { transact, getWrapKey };
}
