/**
 * For what somebody is to allow: signs that can't be seen can turn what follows them round, so that "exe.png" is shown
 * where "gnp.exe" will be written, or carry a whole text along. The joiners of Persian and of pictures stay, soft hyphens
 * too, and so do the signs that choose a form of a picture, of a Chinese or of a Mongolian letter. None of them stands in
 * rows in any language.
 */
const HIDDEN_SIGN =
  /(?![\p{VS}\p{Join_C}\u00ad\u180e])[\p{Cc}\p{DI}\u2028\u2029]|(?<![\p{Emoji}\p{Ideographic}\p{Script=Mongolian}])\p{VS}|(?<=\p{VS})\p{VS}|(?<=[\p{Join_C}\u00ad\u180e])[\p{Join_C}\u00ad\u180e]/gu;

export const showHiddenSigns = (text: string, allowed = "\n\r\t"): string =>
  text.replace(HIDDEN_SIGN, (sign) =>
    allowed.includes(sign) ? sign : `⟨U+${sign.codePointAt(0)?.toString(16).toUpperCase().padStart(4, "0")}⟩`,
  );
