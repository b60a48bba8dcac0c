/** Reads the text behind a source's address, or fails with the reason that its owner is shown. */
import { readPublicPage } from "#node/agents/publicPage.ts";
import { INDEXED_LENGTH } from "../search/blindIndex.ts";

const VIDEO_HOST = /(?:^|\.)(?:youtube\.com|youtu\.be)$/i;

export function createSourceReader() {
  const reader = {
    /** Public addresses only. */
    readPage: (url: string): Promise<string> => readPublicPage(url, { maxLength: INDEXED_LENGTH }),

    async read(type: string, url: string): Promise<string> {
      const { hostname, pathname } = new URL(url);
      // A video's page can be fetched, but holds nothing of what is said.
      if (type === "youtube" || VIDEO_HOST.test(hostname))
        throw new Error("Corvane can't read videos. Paste the transcript as a text source.");
      if (type === "pdf" || /\.pdf$/i.test(pathname))
        throw new Error("Corvane can't read PDF files here. Paste the text as a text source.");
      const text = await reader.readPage(url);
      if (text.trim() === "") throw new Error("The page holds no readable text.");
      return text;
    },
  };
  return reader;
}
