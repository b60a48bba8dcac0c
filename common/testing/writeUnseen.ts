/** For tests: a text in letters that no page shows and models read all the same. */
export const writeUnseen = (text: string): string =>
  String.fromCodePoint(...Array.from(text, (letter) => 0xe0000 + letter.charCodeAt(0)));
