/**
 * For what somebody is to allow: signs that can't be seen can turn what follows them round, so that "exe.png" is shown
 * where "gnp.exe" will be written, or carry a whole text along. The joiners of Persian and of pictures stay, and so do the
 * signs that choose a letter's form, but not in rows, which no language has.
 */
const HIDDEN_SIGN =
  /[\p{Cc}\u061c\u200b\u200e\u200f\u2028-\u202e\u2060-\u2069\ufeff\u{e0000}-\u{e007f}]|(?<=\p{VS})\p{VS}|(?<=\p{Join_C})\p{Join_C}/gu;

export const showHiddenSigns = (text: string, allowed = "\n\r\t"): string =>
  text.replace(HIDDEN_SIGN, (sign) =>
    allowed.includes(sign) ? sign : `⟨U+${sign.codePointAt(0)?.toString(16).toUpperCase().padStart(4, "0")}⟩`,
  );
