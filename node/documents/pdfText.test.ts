/*
 * Checks what text comes out of a PDF, and which error comes where there is none. Most files are
 * drawn here piece by piece at exact places, because a PDF stores positions and not lines, words
 * or cells, and the reader has to find those again. A few are written out by hand, for what the
 * drawing library wouldn't produce. Two of the table tests also pass the text on to redaction,
 * which relies on the columns.
 */
import { createRequire } from "node:module";
import { buffer } from "node:stream/consumers";
import { deflateSync } from "node:zlib";
import PdfDocument from "pdfkit";
import { expect, test } from "vitest";
import { createPseudonyms } from "#common/redaction/pseudonyms.ts";
import { type PdfBounds, readPdfText } from "./pdfText.ts";
import { makePdf } from "./testing/makePdf.ts";

const { resolve } = createRequire(import.meta.url);
/**
 * The standard PDF fonts have no Hebrew or Arabic letters, so a font that has them is embedded.
 */
const openDocument = () =>
  new PdfDocument().font(resolve("@fontsource/unifontex/files/unifontex-latin-400-normal.woff"));

test("reads the text page by page", async () => {
  // A line break within a page stays a single one, and a blank line parts the pages.
  const bytes = await makePdf(["The fair is on 14 June.\nBring a cake.", "Café opens at nine."]);
  expect(await readPdfText(bytes)).toEqual({
    text: "The fair is on 14 June.\nBring a cake.\n\nCafé opens at nine.",
    pageCount: 2,
    pagesRead: 2,
  });
});

test("reads Arabic and Hebrew in their order, although browsers draw them in pieces from the left", async () => {
  const pdf = openDocument();
  // Sets each piece right after the one before it, from left to right whatever its script, so the
  // pieces must be listed as they appear on the screen and not as they are read.
  const draw = (y: number, pieces: readonly string[]) => {
    let x = 72;
    for (const piece of pieces) {
      pdf.text(piece, x, y, { lineBreak: false });
      x += pdf.widthOfString(piece);
    }
  };
  // The word that is read first comes last here. The words change places, but the digits of 3000
  // and 1500 must keep theirs.
  draw(100, ["שקל", " ", "3000", " ", "והפיקדון", " ", "1500", " ", "השכירות"]);
  // Spread into single letters, in the shapes that letters take within a word. The expected text
  // has the plain letters.
  draw(130, [..."ﻢﻫرد", " ", "1500", " ", ..."ﺮﻌﺴﻟا"]);
  // A line read from the left: only the two Hebrew words within it change places.
  draw(160, ["Tenant: ", "כהן", " ", "דוד", ", room 5"]);
  // Brackets turn with the direction: the one drawn leftmost comes last in the text, and closes.
  draw(190, ["(", "עץ", ")", " ", "שולחן"]);
  pdf.end();
  expect((await readPdfText(await buffer(pdf))).text.split("\n")).toEqual([
    "השכירות 1500 והפיקדון 3000 שקל",
    "السعر 1500 درهم",
    "Tenant: דוד כהן, room 5",
    "שולחן (עץ)",
  ]);
});

test("the cells of a table keep their order whatever is written in them, also where it is read from the right", async () => {
  const pdf = openDocument();
  // A negative step lays the cells out from the right: with 400 and -90 the second one starts at
  // 310 and the third at 220.
  const draw = (y: number, [first, step]: readonly [number, number], cells: readonly string[]) =>
    cells.forEach((cell, at) => void pdf.text(cell, first + at * step, y, { lineBreak: false }));
  draw(100, [72, 90], ["Customer", "Count", "Price", "State"]);
  // One Hebrew name must not turn round a row that is read from the left.
  draw(130, [72, 90], ["דוד", "3", "450", "שולם"]);
  pdf.addPage();
  draw(100, [400, -90], ["תאריך", "חובה", "יתרה"]);
  // Nothing in this row shows a direction. It has to follow the rest of its table, or the date
  // would come last.
  draw(130, [400, -90], ["12.03.2024", "1,200", "80"]);
  draw(160, [400, -90], ["שולחן", "AB", "3", "450", "USD"]);
  pdf.end();
  expect((await readPdfText(await buffer(pdf))).text.split(/\n+/)).toEqual([
    "Customer Count Price State",
    "דוד 3 450 שולם",
    "תאריך חובה יתרה",
    "12.03.2024 1,200 80",
    "שולחן AB 3 450 USD",
  ]);
});

test("tabs tell a table's columns apart, so that redaction knows the one with passwords", async () => {
  const pdf = openDocument();
  const rows = [
    ["Shop", "User", "Password", "Terms"],
    ["Screws and more", "brandl", "Fichtewerk", "14 days"],
    ["Timber", "brandl", "hazelwillow", "30 days"],
  ];
  for (const [row, cells] of rows.entries())
    for (const [at, cell] of cells.entries())
      pdf.text(cell, 72 + at * 120, 100 + row * 20, { lineBreak: false });
  pdf.end();
  const { text } = await readPdfText(await buffer(pdf));
  expect(text).toBe(rows.map((cells) => cells.join("\t")).join("\n"));
  // Both passwords look like ordinary words, so it takes the heading of their column to give them
  // away.
  expect(createPseudonyms("credentials").hide(text)).not.toMatch(/Fichtewerk|hazelwillow/);
});

test("an empty cell keeps its column, so that money in is told from money out", async () => {
  const pdf = openDocument();
  const rows = [
    ["Date", "Details", "Money out", "Money in", "Balance"],
    ["3 Mar", "Rent", "500.00", "", "1,200.00"],
    ["4 Mar", "J. Smith", "", "300.00", "1,500.00"],
    ["", "Card payment", "45.20", "", "1,454.80"],
  ];
  // Words begin at one place, and sums end at one.
  const places = [50, 110, 320, 400, 500];
  for (const [row, cells] of rows.entries())
    for (const [at, cell] of cells.entries()) {
      // The first two columns start at their place and the sums end there: "500.00" ends at 320,
      // wherever it begins.
      const x = (places[at] ?? 0) - (at > 1 ? pdf.widthOfString(cell) : 0);
      // Nothing is drawn for an empty cell, so only the gap between its neighbours tells of it.
      if (cell) pdf.text(cell, x, 100 + row * 20, { lineBreak: false });
    }
  pdf.end();
  const { text } = await readPdfText(await buffer(pdf));
  // An empty cell shows as two tabs in a row, and as a tab at the start of the line where the date
  // is absent.
  expect(text).toBe(rows.map((cells) => cells.join("\t")).join("\n"));
});

test("a heading names the numbers below it, also where it stands on the left and they on the right", async () => {
  const pdf = openDocument();
  const rows = [
    ["Card", "Bank", "PIN", "Limit"],
    ["Visa", "Harbour", "4471", "900"],
    ["Giro", "Otter", "2983", "750"],
  ];
  for (const [row, cells] of rows.entries())
    for (const [at, cell] of cells.entries()) {
      // Numbers end 80 to the right of where their heading starts: "PIN" begins at 272 and "4471"
      // ends at 352, so the two needn't overlap.
      const indent = /\d/.test(cell) ? 80 - pdf.widthOfString(cell) : 0;
      pdf.text(cell, 72 + at * 100 + indent, 100 + row * 20, { lineBreak: false });
    }
  pdf.end();
  const { text } = await readPdfText(await buffer(pdf));
  expect(text).toBe(rows.map((cells) => cells.join("\t")).join("\n"));
  expect(createPseudonyms("credentials").hide(text)).not.toMatch(/4471|2983/);
});

/** Its font is not in the file, and its characters are numbered as one Chinese standard has them. */
const CHINESE_PDF = `%PDF-1.4
1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj
2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 300 300]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>> endobj
4 0 obj <</Length 44>> stream
BT /F 12 Tf 20 200 Td <4E2D65874E66> Tj ET
endstream endobj
5 0 obj <</Type/Font/Subtype/Type0/BaseFont/STSong-Light/Encoding/UniGB-UCS2-H/DescendantFonts[6 0 R]>> endobj
6 0 obj <</Type/Font/Subtype/CIDFontType0/BaseFont/STSong-Light/CIDSystemInfo<</Registry(Adobe)/Ordering(GB1)/Supplement 4>>/FontDescriptor 7 0 R>> endobj
7 0 obj <</Type/FontDescriptor/FontName/STSong-Light/Flags 4/FontBBox[0 0 1000 1000]/ItalicAngle 0/Ascent 800/Descent -200/CapHeight 700/StemV 80>> endobj
trailer <</Root 1 0 R>>`;

test("reads a file whose characters only the library's own tables can name", async () => {
  // The page holds the codes 4E2D, 6587 and 4E66. The file doesn't say which characters they are,
  // so the encoding's name has to lead to a table outside it.
  expect((await readPdfText(Buffer.from(CHINESE_PDF))).text).toBe("中文书");
});

/**
 * Objects 6 to 8 are form fields, of which the phone number has no value. Object 9 is a note typed
 * onto the page, and belongs to no form.
 */
const FILLED_IN_PDF = `%PDF-1.4
1 0 obj <</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[6 0 R 7 0 R 8 0 R]>>>> endobj
2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 300 300]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>/Annots[6 0 R 7 0 R 8 0 R 9 0 R]>> endobj
4 0 obj <</Length 42>> stream
BT /F 12 Tf 20 200 Td (Your details) Tj ET
endstream endobj
5 0 obj <</Type/Font/Subtype/Type1/BaseFont/Helvetica>> endobj
6 0 obj <</Type/Annot/Subtype/Widget/FT/Tx/T(Name)/V(Ada Lovelace)/Rect[20 150 200 170]>> endobj
7 0 obj <</Type/Annot/Subtype/Widget/FT/Tx/T(Phone)/Rect[20 120 200 140]>> endobj
8 0 obj <</Type/Annot/Subtype/Widget/FT/Ch/T(Country)/V(Malta)/Opt[(Italy)(Malta)]/Rect[20 90 200 110]>> endobj
9 0 obj <</Type/Annot/Subtype/FreeText/Contents(Paid in May)/DA(/F 12 Tf)/Rect[20 60 200 80]>> endobj
trailer <</Root 1 0 R>>`;

test("reads what was filled into a form and typed onto its page", async () => {
  const { text } = await readPdfText(Buffer.from(FILLED_IN_PDF));
  // Sorted, so that the test doesn't depend on where the fields come among the page's own text.
  // The empty phone field and the country that wasn't chosen must not appear.
  expect(text.split("\n").sort()).toEqual([
    "Country: Malta",
    "Name: Ada Lovelace",
    "Paid in May",
    "Your details",
  ]);
});

test("stops at the bounds and says how far it came", async () => {
  const bytes = await makePdf(["one", "two", "three"]);
  expect(await readPdfText(bytes, { maxPages: 2 })).toEqual({
    text: "one\n\ntwo",
    pageCount: 3,
    pagesRead: 2,
  });
  // The bound falls within the first page, and a page that is cut off doesn't count as read.
  expect(await readPdfText(bytes, { maxLength: 2 })).toEqual({ text: "on", pageCount: 3, pagesRead: 0 });
});

/** Its one page is packed, and a thousand times as large. */
function packPage(content: Buffer): Buffer {
  const packed = deflateSync(content);
  const head = `%PDF-1.4
1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj
2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 300 300]/Contents 4 0 R/Resources<<>>>> endobj
4 0 obj <</Filter/FlateDecode/Length ${packed.length}>> stream
`;
  // Joined as bytes, since the packed part would not survive being turned into a string.
  return Buffer.concat([
    Buffer.from(head),
    packed,
    Buffer.from("\nendstream endobj\ntrailer <</Root 1 0 R>>"),
  ]);
}

test("says why a file has no text that can be read", async () => {
  const good = await makePdf(["secret plans"]);
  // The bounds are made so tight that a good file breaks them. A scanning app's stamp on each page
  // counts as no text. The last file is small itself and holds 8,000,000 spaces once unpacked,
  // which is reported as too slow and not as too large.
  const cases: [code: string, bytes: Uint8Array, bounds?: Partial<PdfBounds>][] = [
    ["PDF_ENCRYPTED", await makePdf(["secret plans"], { userPassword: "open sesame" })],
    ["PDF_DAMAGED", Buffer.from("%PDF-1.7 and nothing more")],
    ["PDF_DAMAGED", new Uint8Array()],
    ["PDF_WITHOUT_TEXT", await makePdf([""])],
    ["PDF_WITHOUT_TEXT", await makePdf(["Scanned with CamScanner", "Scanned with CamScanner"])],
    ["PDF_TOO_LARGE", good, { maxBytes: 100 }],
    ["PDF_TOO_SLOW", good, { maxMs: 1 }],
    ["PDF_TOO_SLOW", packPage(Buffer.alloc(8_000_000, " ")), { maxUnpackedBytes: 8_000_000 }],
  ];
  // The code is passed as the message too, so that a failure names its case.
  for (const [code, bytes, bounds] of cases)
    await expect(readPdfText(bytes, bounds), code).rejects.toMatchObject({ name: "PdfError", code });
});
