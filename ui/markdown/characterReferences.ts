/** Decodes "&amp;" and "&#169;". The lexer leaves that to the browser, which only does it in HTML. */

const REFERENCE = /&(?:#(\d{1,7})|#x([\da-f]{1,6})|[a-z][a-z\d]{1,31});/gi;

let decoder: HTMLTextAreaElement | undefined;

/** Asks the browser's own table of names. It is handed nothing but "&", letters, digits and ";". */
function decodeNamed(reference: string): string {
  decoder ??= document.createElement("textarea");
  decoder.innerHTML = reference;
  const decoded = decoder.textContent ?? reference;
  // HTML also decodes the beginning of an unknown name, such as the "&not" of "&nothing;".
  return decoded.length > 1 && decoded.endsWith(";") ? reference : decoded;
}

function decodeNumber(code: number): string {
  const isCharacter = code > 0 && code <= 0x10ffff && (code < 0xd800 || code > 0xdfff);
  return isCharacter ? String.fromCodePoint(code) : "\uFFFD";
}

export const decodeCharacterReferences = (text: string): string =>
  text.replace(REFERENCE, (reference, decimal?: string, hex?: string) => {
    if (decimal) return decodeNumber(Number(decimal));
    return hex ? decodeNumber(Number.parseInt(hex, 16)) : decodeNamed(reference);
  });
