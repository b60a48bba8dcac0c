/** Reads the text behind a source's address, or fails with the reason that its owner is shown. */
import { isForPdf, loadPublicPdf, readPublicPage } from "#node/agents/publicPage.ts";
import { readPdfText } from "#node/documents/pdfText.ts";
import type { ServiceContext } from "../../context.ts";
import { createRateLimits } from "../rateLimits.ts";
import { INDEXED_LENGTH } from "../search/blindIndex.ts";

const VIDEO_HOST = /(?:^|\.)(?:youtube\.com|youtu\.be)$/i;

export const MAX_PDF_BYTES = 32 * 1_024 * 1_024;

export function createSourceReader({ use }: Pick<ServiceContext, "use">) {
  const limits = use(createRateLimits);
  const reader = {
    /** Public addresses only. */
    readPage: (url: string): Promise<string> => readPublicPage(url, { maxLength: INDEXED_LENGTH }),
    loadPdf: (url: string): Promise<Uint8Array> => loadPublicPdf(url, MAX_PDF_BYTES),
    /** Fails with the reason when the file has no text that can be read. */
    async readPdf(accountId: string, bytes: Uint8Array | ArrayBuffer): Promise<string> {
      const bounds = { maxBytes: MAX_PDF_BYTES, maxLength: INDEXED_LENGTH };
      return (await readPdfText(bytes, bounds, limits.placeOf(accountId))).text;
    },

    async read(accountId: string, type: string, url: string): Promise<string> {
      const { hostname, pathname } = new URL(url);
      // A video's page can be fetched, but holds nothing of what is said.
      if (type === "youtube" || VIDEO_HOST.test(hostname))
        throw new Error("Corvane can't read videos. Paste the transcript as a text source.");
      const readFile = async () => reader.readPdf(accountId, await reader.loadPdf(url));
      if (type === "pdf" || /\.pdf$/i.test(pathname)) return readFile();
      // The addresses of many papers don't say that they are PDFs.
      const text = await reader.readPage(url).catch((failure) => {
        if (isForPdf(failure)) return readFile();
        throw failure;
      });
      if (text.trim() === "") throw new Error("The page holds no readable text.");
      return text;
    },
  };
  return reader;
}
