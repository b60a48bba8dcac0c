/** Where installed marketplace items live that are no artifacts, such as memories. Whoever keeps them names the home. */

export interface PlacedItem {
  readonly name: string;
  /** With all blanks filled in. */
  readonly body: Readonly<Record<string, unknown>>;
  /** The same as a document. */
  readonly yaml: string;
  /** Of whoever installs it. */
  readonly timezone?: string | undefined;
}

export interface ItemHome {
  /** Adds an item, or replaces the one that `known` names. The message tells the user where it is now. */
  add(accountId: string, item: PlacedItem, known: string | undefined): { id: string; message: string };
  /** Its text as it is now; undefined once its owner has deleted it. */
  read(accountId: string, id: string): string | undefined;
}

export function createItemHomes() {
  const homes = new Map<string, ItemHome>();
  return {
    open: (kind: string, home: ItemHome): void => void homes.set(kind, home),
    find: (kind: string): ItemHome | undefined => homes.get(kind),
  };
}
