/**
 * Has the patterns of all detectors compiled before somebody's first question. With that question, everybody else would wait
 * for a quarter of a second.
 */
import { detectorsOf } from "#common/redaction/pseudonyms.ts";
import { createYielder } from "#node/yielder.ts";

/** The engine holds texts in two ways, and compiles a pattern for each of them. */
const TEXTS = ["What is this?", "これは何？"];
/** With the second use it compiles the pattern once more, for speed. */
const USES = 2;

export async function compileDetectors(): Promise<void> {
  const yieldIfDue = createYielder();
  for (const text of TEXTS.flatMap((one) => Array<string>(USES).fill(one)))
    for (const { find } of detectorsOf("strict").flat()) {
      Array.from(find(text));
      await yieldIfDue();
    }
}
