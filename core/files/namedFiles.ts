/** Finds the files that a question speaks of by their names: "Explain server.ts", "Summarise my tide notes". */
import { foldText } from "#common/foldText.ts";

/** A question about more of them is about something else, such as every "index.ts". */
export const MOST_NAMED = 5;
/** What is asked stands before or behind a pasted text. */
const ASKED = 2_000;
/** Shorter names without their ending, such as "to do", are everyday words. */
const SHORTEST_STEM = 6;

const flatten = (text: string) => foldText(text).replace(/[^\p{L}\p{N}\p{M}]+/gu, " ");

export interface FileName {
  /** The folders above it, from the one that was added, and the file's own name with its ending. */
  readonly parts: readonly string[];
  /** Without the ending, if it is made of several words: one alone says little. */
  readonly stem: string | undefined;
}

export function readFileName(name: string): FileName {
  const parts = name.split("/").map((part) => flatten(part).trim());
  const stem = flatten((name.split("/").at(-1) ?? "").replace(/\.\w+$/, "")).trim();
  return { parts, stem: stem.includes(" ") && stem.length >= SHORTEST_STEM ? stem : undefined };
}

const LETTER = /[\p{L}\p{N}]/u;
/** Chinese, Japanese and Thai put no space around a name. */
const UNSPACED = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}]/u;

function speaksOf(question: string, name: string): boolean {
  const isEdge = (sign = " ") => !LETTER.test(sign) || UNSPACED.test(sign);
  for (let at = question.indexOf(name); at >= 0; at = question.indexOf(name, at + 1))
    if (isEdge(question[at - 1]) && isEdge(question[at + name.length])) return true;
  return false;
}

/** How many parts of its path the question names, from its end on. */
function countNamed(question: string, { parts, stem }: FileName): number {
  let count = 0;
  while (count < parts.length && speaksOf(question, parts.slice(-count - 1).join(" "))) count++;
  return count > 0 || !stem || !speaksOf(question, stem) ? count : 1;
}

/** Of files with the same name those count whose folders are named too. */
export function findNamedFiles<T extends FileName>(question: string, files: Iterable<T>): T[] {
  const asked = flatten(
    question.length > 2 * ASKED ? `${question.slice(0, ASKED)} ${question.slice(-ASKED)}` : question,
  );
  const named = [...files].flatMap((file) => {
    const count = countNamed(asked, file);
    return count > 0 ? { file, count, name: file.parts.at(-1) } : [];
  });
  const best = new Map<string | undefined, number>();
  for (const { name, count } of named) best.set(name, Math.max(count, best.get(name) ?? 0));
  const meant = named.filter(({ name, count }) => count === best.get(name));
  return meant.length > MOST_NAMED ? [] : meant.map(({ file }) => file);
}
