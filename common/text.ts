/** Small changes of wording that every layer needs. */

export const capitalize = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1);

/** "1 item", "2 items". */
export const pluralize = (count: number, one: string, many = `${one}s`): string =>
  `${count} ${count === 1 ? one : many}`;
