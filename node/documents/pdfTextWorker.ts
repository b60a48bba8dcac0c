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
    const written = items.map(({ str, hasEOL }) => str + (hasEOL ? "\\n" : "")).join("").trim();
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
