/** Stands in the place of a name once the author's account was deleted. What they have written for others stays. */
export const AUTHOR_WHO_LEFT = "Somebody who has left";

/** What a model has found in a room's notes. No page lets people write these kinds. */
export const isFoundByModel = ({ kind }: { readonly kind: string }): boolean =>
  kind === "decision" || kind === "action";

/** An answer in a room bears the name of whoever asked for it, but the words are a model's, and so is what it has found. */
export const nameRoomAuthor = (kind: string, name: string): string =>
  kind === "synthesis" || isFoundByModel({ kind }) ? `AI, asked by ${name}` : name;
