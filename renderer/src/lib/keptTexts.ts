/**
 * Keeps what the user has typed and not handed in yet over a crash of the page and a new start of the application. It
 * lies encrypted in the browser's database.
 */
import { createDeviceStore, isDeviceStoreAvailable } from "#ui/helpers/deviceStore.ts";

interface Sealed {
  name: string;
  iv: Uint8Array<ArrayBuffer>;
  text: ArrayBuffer;
}

const PREFIX = "typed:";
const { transact, getWrapKey } = createDeviceStore("corvane-window", "wrap-key");

/** As JSON, by name. */
const newest = new Map<string, string | undefined>();
const writing = new Set<string>();

async function write(name: string, text: string | undefined): Promise<void> {
  if (text === undefined) return transact("readwrite", (store) => store.delete(PREFIX + name));
  const iv = crypto.getRandomValues(new Uint8Array(12));
  const bytes = new TextEncoder().encode(text);
  const sealed: Sealed = {
    name,
    iv,
    text: await crypto.subtle.encrypt({ name: "AES-GCM", iv }, await getWrapKey(), bytes),
  };
  await transact("readwrite", (store) => store.put(sealed, PREFIX + name));
}

async function writeUntilNewest(name: string): Promise<void> {
  writing.add(name);
  let text: string | undefined;
  try {
    do {
      text = newest.get(name);
      await write(name, text);
    } while (text !== newest.get(name));
  } finally {
    // At once: a text that comes a moment after the last look would wait for the next one.
    writing.delete(name);
  }
}

/** `undefined` removes it. */
export function keepText(name: string, value: unknown): void {
  const text = value === undefined ? undefined : JSON.stringify(value);
  if (text === newest.get(name) || !isDeviceStoreAvailable()) return;
  newest.set(name, text);
  // Where nothing can be stored, a text lasts as long as the page.
  if (!writing.has(name)) writeUntilNewest(name).catch(() => {});
}

async function readAll(): Promise<Map<string, unknown>> {
  const kept = new Map<string, unknown>();
  if (!isDeviceStoreAvailable()) return kept;
  const range = IDBKeyRange.bound(PREFIX, `${PREFIX}\uffff`);
  const all = await transact<Sealed[]>("readonly", (store) => store.getAll(range));
  for (const { name, iv, text } of all) {
    const bytes = await crypto.subtle.decrypt({ name: "AES-GCM", iv }, await getWrapKey(), text);
    const json = new TextDecoder().decode(bytes);
    kept.set(name, JSON.parse(json));
    // What was typed since the start is newer.
    if (!newest.has(name)) newest.set(name, json);
  }
  return kept;
}

let announce = (_kept: Map<string, unknown>) => {};
const restored = new Promise<Map<string, unknown>>((resolve) => {
  announce = resolve;
});

/** Once, when the window starts. */
export const restoreKeptTexts = (): Promise<void> => readAll().then(announce, () => announce(new Map()));

/** What the window held when it last ended. It waits for `restoreKeptTexts`. */
export const readKeptText = async (name: string): Promise<unknown> => (await restored).get(name);

/** A text as it is kept now, which ends that. */
export async function takeKeptText(name: string): Promise<unknown> {
  await restored;
  const text = newest.get(name);
  keepText(name, undefined);
  return text === undefined ? undefined : JSON.parse(text);
}

/**
 * Texts with a next name lie under that from then on, unless it has a text of its own. Answers what each name that was
 * touched holds now.
 */
export async function renameTexts(
  nextName: (name: string) => string | undefined,
): Promise<ReadonlyMap<string, unknown>> {
  const atStart = await restored;
  const touched = new Map<string, unknown>();
  for (const [name, text] of [...newest]) {
    const next = nextName(name);
    if (text === undefined || next === undefined || isTextKept(next)) continue;
    touched.set(next, JSON.parse(text)).set(name, undefined);
  }
  for (const [name, value] of touched) {
    keepText(name, value);
    // Screens that open later begin with what the window held at its start.
    atStart.set(name, value);
  }
  return touched;
}

export const isTextKept = (name: string): boolean => newest.get(name) !== undefined;
