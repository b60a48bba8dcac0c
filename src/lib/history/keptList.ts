/**
 * Keeps the list of a private account's conversations on this device, encrypted as unsent texts are. It lies there in
 * parts, so that a conversation that changes costs one of them, and goes when the session ends.
 */
import {
  isDeviceKeyStoreAvailable,
  readKeptGroup,
  removeKept,
  type SealedOnDevice,
  writeKeptGroup,
} from "../crypto/deviceKeyStore.ts";
import { authStore, isSignedIn } from "../stores/auth.ts";
import { openOnDevice, sealOnDevice } from "../vault/sealOnDevice.ts";

/** What the first name holds. Each part that follows it is sealed. */
interface ListState {
  accountId: string;
  cursor: number;
}

export interface ListPart<Item> {
  items: Item[];
  headless: string[];
}

const NAME = "list";
export const PARTS = 32;
const nameOfPart = (part: number) => `${NAME}:${String(part).padStart(2, "0")}`;

/** The part in which every tab keeps the conversation of this id. */
export function partOf(id: string): number {
  let sum = 0;
  for (let at = 0; at < id.length; at++) sum = (sum * 31 + id.charCodeAt(at)) % 65_521;
  return sum % PARTS;
}

/**
 * Keeps the parts that have changed since this tab has last kept or recalled the list. Another tab that knows later
 * changes has kept these as well. Answers whether they are on the device; never fails.
 */
export async function keepList<Item>(
  cursor: number,
  parts: ReadonlyMap<number, ListPart<Item>>,
): Promise<boolean> {
  const accountId = authStore.getState().user?.id;
  if (!accountId || !isDeviceKeyStoreAvailable()) return false;
  try {
    const sealed = await Promise.all(
      [...parts].map(async ([part, content]) => [nameOfPart(part), await sealOnDevice(content)] as const),
    );
    if (!isSignedIn(accountId)) return false;
    let isKept = false;
    const state: ListState = { accountId, cursor };
    await writeKeptGroup([[NAME, state], ...sealed], (known) => {
      const { accountId: owner, cursor: latest = 0 } = (known ?? {}) as Partial<ListState>;
      isKept = owner !== accountId || latest <= cursor || parts.size === PARTS;
      return isKept;
    });
    // A sign-out may have come while it was written.
    if (!isSignedIn(accountId)) await forgetList();
    return isKept;
  } catch {
    return false;
  }
}

const forgetList = () =>
  Promise.all([NAME, ...Array.from({ length: PARTS }, (_, part) => nameOfPart(part))].map(removeKept));

/** Undefined when it is not there as a whole, or under a key that this tab doesn't have. */
export async function recallList<Item>(): Promise<{ cursor: number; parts: ListPart<Item>[] } | undefined> {
  if (!isDeviceKeyStoreAvailable()) return undefined;
  try {
    const [state, ...sealed] = await readKeptGroup<ListState & SealedOnDevice>(NAME);
    if (!state || !isSignedIn(state.accountId) || sealed.length !== PARTS) return undefined;
    const parts = (await Promise.all(sealed.map(openOnDevice))) as ListPart<Item>[];
    return { cursor: state.cursor, parts };
  } catch {
    return undefined;
  }
}
