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

const MIRRORED = { "(": ")", ")": "(", "[": "]", "]": "[" };

/** A bracket that is drawn as "(" closes what stands on its left. */
const mirror = (piece) =>
  /[\\p{L}\\p{M}\\p{N}]/u.test(piece.str)
    ? piece
    : { str: [...piece.str].reverse().map((sign) => MIRRORED[sign] ?? sign).join("") };

const turn = (pieces) => pieces.reverse().map(mirror);

/** Turns each row of pieces round that begins and ends with one of a kind and holds none of the other. */
function turnRuns(pieces, isOne, isOther) {
  for (let start = 0; start < pieces.length; start++) {
    if (!isOne(pieces[start])) continue;
    let end = start;
    for (let at = start; at < pieces.length && !isOther(pieces[at]); at++) if (isOne(pieces[at])) end = at;
    turn(pieces.slice(start, end + 1)).forEach((piece, at) => (pieces[start + at] = piece));
    start = end;
  }
  return pieces;
}

/** As it is read, from pieces in their order from the left. */
function joinCell(pieces, isPageRight) {
  const words = pieces.filter((piece) => isRight(piece) || isLeft(piece));
  if (!words.some(isRight)) return pieces.map(({ str }) => str).join("");
  const [first, last] = [isRight(words[0]), isRight(words.at(-1))];
  const ordered = (first === last ? first : isPageRight)
    ? turnRuns(turn(pieces), isLeft, isRight)
    : turnRuns(pieces, isRight, isLeft);
  return ordered.map(({ str }) => str).join("");
}

const placeOf = ({ transform: [a, b, , , x, y] }) => (a * x + b * y) / Math.hypot(a, b);

/**
 * Browsers draw a line of Arabic or Hebrew from the left, in many pieces. The library turns each one round by itself, but
 * not their order, so numbers would stand beside other words than on the page. What is far apart is no sentence but the
 * cells of a table, and a figure must not change places with its neighbour.
 */
function joinDrawn(items, isPageRight) {
  if (!items.some(isRight)) return items.map(({ str }) => str).join("");
  // Of a page that is read from the right, the tables are too, and come cell by cell. Its narrow columns have wide gaps.
  const cellGap = isPageRight ? 3 : 1;
  const cells = [];
  let end = -Infinity;
  let isParted = false;
  for (const item of items.sort((one, other) => placeOf(one) - placeOf(other))) {
    if (item.str.trim() === "") {
      isParted = true;
      continue;
    }
    const gap = placeOf(item) - end;
    if (cells.length === 0 || gap > cellGap * item.height) cells.push([]);
    else if (isParted || gap > item.height / 5) cells.at(-1).push({ str: " " });
    cells.at(-1).push(item);
    end = placeOf(item) + item.width;
    isParted = false;
  }
  const texts = cells.map((pieces) => joinCell(pieces, isPageRight));
  return (isPageRight ? texts.reverse() : texts).join(" ").replace(/ {2,}/g, " ");
}

/** The cells of a table that is read from the right are drawn from there, one by one, with nothing between them. */
function joinLine(items, isPageRight) {
  const drawn = [[]];
  let start;
  for (const item of items.filter(({ str }) => str)) {
    const place = placeOf(item);
    if (place + item.width < start - item.height / 5) {
      drawn.push([]);
      start = place;
    }
    drawn.at(-1).push(item);
    start = Math.min(start ?? place, place);
  }
  return drawn.map((one) => joinDrawn(one, isPageRight)).join(" ");
}

const meets = (one, other) => one.start < other.end && other.start < one.end;

/** The cells of each line, with their places. What is far apart stands in two columns. */
function splitCells(items) {
  const lines = [[]];
  let isParted = true;
  for (const [at, item] of items.entries()) {
    const cells = lines.at(-1);
    if (item.str === " " && item.width > items[at - 1]?.height) isParted = true;
    else if (item.str.trim()) {
      const start = placeOf(item);
      if (isParted) cells.push({ text: "", start, end: start, lines: [cells] });
      const cell = cells.at(-1);
      cell.text += item.str;
      cell.end = Math.max(cell.end, start + item.width);
      isParted = false;
    } else if (!isParted) cells.at(-1).text += item.str;
    if (item.hasEOL) {
      lines.push([]);
      isParted = true;
    }
  }
  return lines;
}

const SUM = /^\\P{L}*\\d[.,]\\d\\d\\D{0,4}$/u;

/**
 * Spreadsheets are printed with each heading on the left of its column and the numbers on the right, so that the two meet
 * nowhere. Nor do they share a line, as two columns would.
 */
const isHeadingOf = (heading, numbers) =>
  !/\\d/.test(heading.text) &&
  /\\d/.test(numbers.text) &&
  ![...numbers.lines].some((line) => heading.lines.has(line));

/** From the narrowest cell on. A sum lies in one column, while a heading or a long text may reach over several. */
function findColumns(cells) {
  const columns = [];
  for (const cell of cells.sort((one, other) => one.end - one.start - (other.end - other.start))) {
    const met = columns.filter((column) => meets(column, cell));
    if (met.length > 1 && !SUM.test(cell.text)) continue;
    const [column = { ...cell, lines: new Set() }, ...others] = met;
    if (met.length === 0) columns.push(column);
    for (const { text, start, end, lines } of [cell, ...others]) {
      column.text += text;
      column.start = Math.min(column.start, start);
      column.end = Math.max(column.end, end);
      for (const line of lines) column.lines.add(line);
    }
    for (const other of others) columns.splice(columns.indexOf(other), 1);
  }
  columns.sort((one, other) => one.start - other.start);
  return columns.filter((column, at) => {
    const before = columns[at - 1];
    if (!before || !isHeadingOf(before, column)) return true;
    before.end = column.end;
    return false;
  });
}

/** Each column has its tab, also where a row leaves it empty: nothing else tells money in from money out. */
function joinCells(items) {
  const lines = splitCells(items);
  const isTable = lines.some((cells) => cells.length > 2);
  const columns = isTable ? findColumns(lines.filter((cells) => cells.length > 1).flat()) : [];
  return lines
    .map((cells) => {
      let row = "";
      let tabs = 0;
      for (const cell of cells) {
        const column = cells.length > 1 ? columns.findIndex((one) => meets(one, cell)) : 0;
        const missing = Math.max(column - tabs, row ? 1 : 0);
        row += "\\t".repeat(missing) + cell.text;
        tabs += missing;
      }
      return row;
    })
    .join("\\n");
}

function joinItems(items) {
  if (!items.some(isRight)) return joinCells(items);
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
