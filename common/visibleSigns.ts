/**
 * For what somebody is to allow: signs that can't be seen can turn what follows them round, so that "exe.png" is shown
 * where "gnp.exe" will be written. The joiners of Persian and of pictures stay.
 */
const HIDDEN_SIGN = /[\p{Cc}\u061c\u200b\u200e\u200f\u2028-\u202e\u2060-\u2069\ufeff]/gu;

export const showHiddenSigns = (text: string, allowed = "\n\r\t"): string =>
  text.replace(HIDDEN_SIGN, (sign) =>
    allowed.includes(sign) ? sign : `⟨U+${sign.charCodeAt(0).toString(16).toUpperCase().padStart(4, "0")}⟩`,
  );
