/** Stands in the place of a name once the author's account was deleted. What they have written for others stays. */
export const AUTHOR_WHO_LEFT = "Somebody who has left";
