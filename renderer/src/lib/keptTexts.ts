/**
 * Keeps what the user has typed and not handed in yet over a crash of the page and a new start of the application. It
 * lies encrypted in the browser's database, and each account finds its own texts alone.
 */
import { createDeviceStore, isDeviceStoreAvailable } from "#ui/helpers/deviceStore.ts";

interface Sealed {
  name: string;
  iv: Uint8Array<ArrayBuffer>;
  text: ArrayBuffer;
  author?: string | undefined;
}

interface Kept {
  readonly json: string;
  /** The account that was signed in. */
  readonly author: string | undefined;
}

const PREFIX = "typed:";
const { transact, getWrapKey } = createDeviceStore("corvane-window", "wrap-key");

const newest = new Map<string, Kept | undefined>();
const writing = new Set<string>();

async function write(name: string, kept: Kept | undefined): Promise<void> {
  if (!kept) return transact("readwrite", (store) => store.delete(PREFIX + name));
  const iv = crypto.getRandomValues(new Uint8Array(12));
  const bytes = new TextEncoder().encode(kept.json);
  const sealed: Sealed = {
    name,
    iv,
    text: await crypto.subtle.encrypt({ name: "AES-GCM", iv }, await getWrapKey(), bytes),
    author: kept.author,
  };
  await transact("readwrite", (store) => store.put(sealed, PREFIX + name));
}

async function writeUntilNewest(name: string): Promise<void> {
  writing.add(name);
  let kept: Kept | undefined;
  try {
    do {
      kept = newest.get(name);
      await write(name, kept);
    } while (kept !== newest.get(name));
  } finally {
    // At once: a text that comes a moment after the last look would wait for the next one.
    writing.delete(name);
  }
}

function keep(name: string, kept: Kept | undefined): void {
  newest.set(name, kept);
  // Where nothing can be stored, a text lasts as long as the page.
  if (!writing.has(name)) writeUntilNewest(name).catch(() => {});
}

/** Whose texts are being typed. */
let account: string | undefined;

/** Whoever types over the whole of a text has written another one. Any other change leaves its beginning or its end. */
const goesOn = ({ json }: Kept, next: string) => json[1] === next[1] || json.at(-2) === next.at(-2);

/** `undefined` removes it. */
export function keepText(name: string, value: unknown): void {
  const json = value === undefined ? undefined : JSON.stringify(value);
  const before = newest.get(name);
  if (json === before?.json || !isDeviceStoreAvailable()) return;
  const author = account ?? (before && json && goesOn(before, json) ? before.author : undefined);
  keep(name, json === undefined ? undefined : { json, author });
}

async function readAll(): Promise<Map<string, unknown>> {
  const kept = new Map<string, unknown>();
  if (!isDeviceStoreAvailable()) return kept;
  const range = IDBKeyRange.bound(PREFIX, `${PREFIX}\uffff`);
  const all = await transact<Sealed[]>("readonly", (store) => store.getAll(range));
  for (const { name, iv, text, author } of all) {
    const bytes = await crypto.subtle.decrypt({ name: "AES-GCM", iv }, await getWrapKey(), text);
    const json = new TextDecoder().decode(bytes);
    kept.set(name, JSON.parse(json));
    // What was typed since the start is newer.
    if (!newest.has(name)) newest.set(name, { json, author });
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

export const isTextKept = (name: string): boolean => newest.get(name) !== undefined;

export const COMPOSER = "composer";
const leftBy = (author: string) => `left by ${author}: `;
/** Notes of agents' runs are no texts, and what was left waits for its account. The composer's once had a name of its own. */
const STAYING = /^(agent-runs|left by |composer of )/;

const places = new Map<string, (value: unknown) => void>();

/** For what shows a text: it gets the one that comes to its place, or `undefined` when its own has left. */
export const onTextMoved = (name: string, show: (value: unknown) => void): void =>
  void places.set(name, show);

function move(atStart: Map<string, unknown>, name: string, next: string): void {
  const kept = newest.get(name);
  const value = kept && JSON.parse(kept.json);
  // Screens that open later begin with what the window held at its start.
  atStart.set(next, value).delete(name);
  keep(next, kept);
  keep(name, undefined);
  places.get(name)?.(undefined);
  places.get(next)?.(value);
}

/** What somebody else has typed waits for their account. */
function putAside(atStart: Map<string, unknown>, present?: string): void {
  for (const [name, kept] of [...newest]) {
    if (!kept?.author || kept.author === present || STAYING.test(name)) continue;
    let next = leftBy(kept.author) + name;
    while (isTextKept(next)) next = leftBy(kept.author) + next;
    move(atStart, name, next);
  }
}

/** What may not be stored, as in an Incognito chat, waits for nobody. */
function dropUnkept(): void {
  for (const [name, show] of places) if (!isTextKept(name)) show(undefined);
}

/** For a sign-out by hand: the next user of the window is not to read what was typed. */
export async function leaveTexts(): Promise<void> {
  const atStart = await restored;
  account = undefined;
  putAside(atStart);
  dropUnkept();
}

/** Who was signed in last, since the window's start. */
let last: string | undefined;

/**
 * Call it with whoever is signed in, or `undefined` for nobody. A session that ends by itself leaves the texts for who signs
 * in again, and for no other account. What was typed without one belongs to the next.
 */
export async function followTexts(present: string | undefined): Promise<void> {
  const atStart = await restored;
  account = present;
  if (!present) return;
  putAside(atStart, present);
  if (last && last !== present) dropUnkept();
  last = present;
  for (const name of [...newest.keys()].filter(isTextKept)) {
    const isOwn = name.startsWith(leftBy(present));
    const place = name === `composer of ${present}` ? COMPOSER : isOwn && name.slice(leftBy(present).length);
    // The composer takes one in front of what stands there. Elsewhere it waits until its place is free.
    if (place && (place === COMPOSER || !isTextKept(place))) move(atStart, name, place);
  }
  // Afterwards: earlier releases put texts aside without their author.
  for (const [name, kept] of newest)
    if (kept && !kept.author && !STAYING.test(name)) keep(name, { ...kept, author: present });
}
