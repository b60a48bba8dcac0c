/**
 * What the worker thread of `pdfText.ts` runs. It is a text so that each program has it, however it was bundled.
 * The library is found by the address in `workerData`, because a text has no folder to look from.
 */
export const PDF_TEXT_WORKER = `
const { parentPort, workerData } = require("node:worker_threads");

// The library asks for these as it loads. They are for drawing, and nothing is drawn here.
for (const name of ["DOMMatrix", "ImageData", "Path2D"]) globalThis[name] ??= class {};

// The thread's limit counts its heap alone, and a small file can unpack to gigabytes beside it. Without the built-in way
// the library unpacks by itself, into arrays that are counted here.
delete globalThis.DecompressionStream;
let room = workerData.maxUnpackedBytes;
globalThis.Uint8Array = new Proxy(Uint8Array, {
  construct(Bytes, given, self) {
    const [size] = given;
    if (typeof size === "number" && size > 1_048_576 && (room -= size) < 0)
      throw new RangeError("The file unpacks to too much.");
    return Reflect.construct(Bytes, given, self);
  },
});

/** What was filled into a form, or typed onto a page, is no part of the page's own text. */
function readFilledIn({ subtype, fieldType, fieldName, alternativeText, password, contentsObj, ...field }) {
  if (subtype === "FreeText") return contentsObj?.str ?? "";
  const value = subtype === "Widget" && !password ? [field.fieldValue].flat().filter(Boolean).join(", ") : "";
  // Each button of a group knows which one was chosen.
  const isSet = value && (fieldType !== "Btn" || value === (field.exportValue ?? field.buttonValue));
  return isSet ? (alternativeText || fieldName) + ": " + value : "";
}

const RIGHT_TO_LEFT = /[\\u0590-\\u08ff\\ufb1d-\\ufdff\\ufe70-\\ufefc]/;
const isRight = ({ str }) => RIGHT_TO_LEFT.test(str);
const isLeft = (item) => !isRight(item) && /\\p{L}/u.test(item.str);

/** Turns each row of pieces round that begins and ends with one of a kind and holds none of the other. */
function turnRuns(pieces, isOne, isOther) {
  for (let start = 0; start < pieces.length; start++) {
    if (!isOne(pieces[start])) continue;
    let end = start;
    for (let at = start; at < pieces.length && !isOther(pieces[at]); at++) if (isOne(pieces[at])) end = at;
    const last = end;
    for (; start < end; start++, end--) [pieces[start], pieces[end]] = [pieces[end], pieces[start]];
    start = last;
  }
  return pieces;
}

/**
 * Browsers draw a line of Arabic or Hebrew from the left, in many pieces. The library turns each one round by itself, but
 * not their order, so numbers would stand beside other words than on the page.
 */
function joinLine(items, isPageRight) {
  if (!items.some(isRight)) return items.map(({ str }) => str).join("");
  const placeOf = ({ transform: [a, b, , , x, y] }) => (a * x + b * y) / Math.hypot(a, b);
  const pieces = [];
  let end = Infinity;
  for (const item of items.filter(({ str }) => str).sort((one, other) => placeOf(one) - placeOf(other))) {
    // Nothing else parts the cells of a table.
    if (placeOf(item) - end > item.height / 5) pieces.push({ str: " " });
    pieces.push(item);
    end = placeOf(item) + item.width;
  }
  const words = pieces.filter((piece) => isRight(piece) || isLeft(piece));
  const [first, last] = [isRight(words[0]), isRight(words.at(-1))];
  const ordered = (first === last ? first : isPageRight)
    ? turnRuns(pieces.reverse(), isLeft, isRight)
    : turnRuns(pieces, isRight, isLeft);
  return ordered.map(({ str }) => str).join("").replace(/ {2,}/g, " ");
}

function joinItems(items) {
  const countLetters = (isOne) => items.reduce((sum, item) => sum + (isOne(item) ? item.str.length : 0), 0);
  const isPageRight = countLetters(isRight) > countLetters(isLeft);
  const lines = [[]];
  for (const item of items) {
    lines.at(-1).push(item);
    if (item.hasEOL) lines.push([]);
  }
  const text = lines.map((line) => joinLine(line, isPageRight)).join("\\n");
  // Fonts have a sign for each form of an Arabic letter, and nobody types those.
  return text.replace(/[\\ufb1d-\\ufdff\\ufe70-\\ufefc]+/g, (forms) => forms.normalize("NFKC"));
}

async function read({ library, characterMaps, bytes, maxPages, maxLength }) {
  const { getDocument } = await import(library);
  const pdf = await getDocument({
    data: new Uint8Array(bytes),
    cMapUrl: characterMaps,
    cMapPacked: true,
    isEvalSupported: false,
    useSystemFonts: false,
    disableFontFace: true,
    verbosity: 0,
  }).promise;
  const pages = [];
  let length = 0;
  while (pages.length < Math.min(pdf.numPages, maxPages) && length < maxLength) {
    const page = await pdf.getPage(pages.length + 1);
    const { items } = await page.getTextContent();
    const written = joinItems(items).trim();
    const filledIn = (await page.getAnnotations().catch(() => [])).map(readFilledIn);
    const text = [written, ...filledIn].filter(Boolean).join("\\n").replace(/\\r\\n?/g, "\\n");
    page.cleanup();
    pages.push(text);
    length += text.length;
  }
  return { pages, pageCount: pdf.numPages };
}

read(workerData).then(
  (result) => parentPort.postMessage(result),
  (failure) => parentPort.postMessage({ failure: room < 0 ? "TooComplex" : String(failure?.name) }),
);
`;
