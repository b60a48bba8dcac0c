/** Stands in the place of a name once the author's account was deleted. What they have written for others stays. */
export const AUTHOR_WHO_LEFT = "Somebody who has left";

/** An answer in a room bears the name of whoever asked for it, but the words are a model's. */
export const nameRoomAuthor = (kind: string, name: string): string =>
  kind === "synthesis" ? `AI, asked by ${name}` : name;
