/** Reads a text file as its writer saved it: Windows wrote UTF-16, and its code page, long after others used UTF-8. */

function decodeAsUtf8(bytes: Uint8Array, isCut: boolean): string | undefined {
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes, { stream: isCut });
  } catch {
    return undefined;
  }
}

/** Node.js 20 takes Windows' code page for Latin-1, which has no "€", "œ" and "’", unless more may follow. */
const decodeOlder = (bytes: Uint8Array, encoding = "windows-1252"): string =>
  new TextDecoder(encoding).decode(bytes, { stream: true });

/** The code pages of Windows where they differ from Western Europe's, by the languages that are written in them. */
const LATIN_CODE_PAGES: readonly (readonly [RegExp, string])[] = [
  [/^(?:az|tr)\b/, "windows-1254"],
  [/^(?:bs|cs|hr|hu|pl|ro|sk|sl|sq)\b/, "windows-1250"],
  [/^(?:et|lt|lv)\b/, "windows-1257"],
];
const OTHER_CODE_PAGES: typeof LATIN_CODE_PAGES = [
  [/^(?:be|bg|kk|ky|mk|ru|sr|uk)\b/, "windows-1251"],
  [/^el\b/, "windows-1253"],
  [/^he\b/, "windows-1255"],
  [/^(?:ar|fa|ur)\b/, "windows-1256"],
  [/^th\b/, "windows-874"],
  [/^ja\b/, "shift_jis"],
  [/^ko\b/, "euc-kr"],
  [/^zh-(?:Hant|HK|MO|TW)\b/, "big5"],
  [/^zh\b/, "gb18030"],
];
/** Whole words of letters that English lacks: in a text of a Latin script they stand apart. */
const OTHER_SCRIPT = /[^\0-\x7f]{3}/;

/** The file doesn't name its code page. It is most likely that of its reader's language. What may end amid a letter. */
export function decodeCodePage(
  bytes: Uint8Array,
  language = new Intl.DateTimeFormat().resolvedOptions().locale,
): string {
  const western = decodeOlder(bytes);
  const pages = OTHER_SCRIPT.test(western) ? [...LATIN_CODE_PAGES, ...OTHER_CODE_PAGES] : LATIN_CODE_PAGES;
  const [, codePage] = pages.find(([languages]) => languages.test(language)) ?? [];
  return codePage ? decodeOlder(bytes, codePage) : western;
}

/** Without the mark that may stand at the beginning. What `isCut` may end amid a letter. */
export function decodeText(bytes: Uint8Array, isCut = false): string {
  const [first, second] = bytes;
  if (first === 0xff && second === 0xfe) return new TextDecoder("utf-16le").decode(bytes);
  if (first === 0xfe && second === 0xff) return new TextDecoder("utf-16be").decode(bytes);
  return decodeAsUtf8(bytes, isCut) ?? decodeCodePage(bytes);
}

const DECLARED = /<(?:meta|\?xml)\b[^<>]*?\b(?:charset|encoding)\s*=\s*["']?\s*([\w-]+)/i;

/** A page of the web says in its server's `contentType` or in its own head how its letters are written. */
export function decodePage(bytes: Uint8Array, contentType: string, isCut = false): string {
  const head = decodeOlder(bytes.subarray(0, 1_024));
  const isMarked = /^(?:ï»¿|ÿþ|þÿ)/.test(head);
  const [, declared] = /\bcharset\s*=\s*["']?([\w-]+)/i.exec(contentType) ?? DECLARED.exec(head) ?? [];
  if (isMarked || !declared || /^utf/i.test(declared)) return decodeText(bytes, isCut);
  try {
    return decodeOlder(bytes, declared);
  } catch {
    // Nobody knows an encoding of that name.
    return decodeText(bytes, isCut);
  }
}

export const readTextFile = async (file: Blob): Promise<string> =>
  decodeText(new Uint8Array(await file.arrayBuffer()));
