/** For tests: a PDF with one page for each text. */
import { buffer } from "node:stream/consumers";
import PdfDocument from "pdfkit";

export async function makePdf(
  pages: string | readonly string[],
  options: PDFKit.PDFDocumentOptions = {},
): Promise<Buffer> {
  const pdf = new PdfDocument({ ...options, autoFirstPage: false });
  for (const page of [pages].flat()) pdf.addPage().text(page);
  pdf.end();
  return buffer(pdf);
}
