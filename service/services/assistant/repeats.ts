/**
 * What stands twice in one request is sent once: a file that came along under two names, a source's passage out of a
 * file that goes along whole, a memory that is stored in two places. A short note takes the place of the repeat.
 */
import { estimateTokens } from "#node/vendors/catalogue.ts";
import type { TextFile } from "./types.ts";

/** With its white space evened out, since sources are stored without a file's own. */
const plain = (text: string): string => text.replace(/\s+/g, " ").trim();
const countTokens = (text: string): number => estimateTokens(text.length);

export function createRepeats() {
  /** The texts that go along whole, with the names of their files. */
  const files = new Map<string, string>();
  /** The same with their white space evened out, to look for passages in. */
  const plainFiles = new Map<string, string>();
  const memories = new Set<string>();
  let saved = 0;

  function replace(text: string, note: string): string | undefined {
    const gain = countTokens(text) - countTokens(note);
    if (gain <= 0) return undefined;
    saved += gain;
    return note;
  }

  return {
    /** The note that stands in for the text of a file that has come before. */
    replaceFile({ name, text }: Pick<TextFile, "name" | "text">): string | undefined {
      // Two versions of a script or of settings may differ in their indentation alone.
      const first = files.get(text);
      if (first !== undefined) return replace(text, `(The same text as in the file “${first}”.)`);
      files.set(text, name);
      plainFiles.set(plain(text), name);
      return undefined;
    },

    /** The note that stands in for passages, with "…" between them, that all stand in one of the files. */
    replacePassages(text: string): string | undefined {
      const passages = text.split("…").map(plain).filter(Boolean);
      for (const [whole, name] of plainFiles)
        if (passages.every((passage) => whole.includes(passage)))
          return replace(text, `(It stands in the file “${name}”.)`);
      return undefined;
    },

    isRepeatedMemory(text: string): boolean {
      const isRepeated = memories.has(plain(text));
      if (isRepeated) saved += countTokens(text);
      memories.add(plain(text));
      return isRepeated;
    },

    countSavedTokens: () => saved,
  };
}

export type Repeats = ReturnType<typeof createRepeats>;
