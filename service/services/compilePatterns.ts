/**
 * Has the patterns compiled that search what people write, before somebody's first question or long conversation. With that,
 * everybody else would wait for a quarter of a second.
 */
import { detectorsOf } from "#common/redaction/pseudonyms.ts";
import { ENTRY_RULES } from "#node/recall/entryRules.ts";
import { createYielder } from "#node/yielder.ts";

/** The engine holds texts in two ways, and compiles a pattern for each of them. */
const TEXTS = ["What is this?", "これは何？"];
/** With the second use it compiles the pattern once more, for speed. */
const USES = 2;

export async function compilePatterns(): Promise<void> {
  const yieldIfDue = createYielder();
  const searches = [
    ...detectorsOf("strict").flatMap((group) =>
      group.map(({ find }) => (text: string) => [...find(text)]),
    ),
    // By these, passages are entered for later questions. Some are lists of words.
    ...ENTRY_RULES.filter((rule) => rule instanceof RegExp).map(
      (rule) => (text: string) => text.search(rule),
    ),
  ];
  for (const text of TEXTS.flatMap((one) => Array<string>(USES).fill(one)))
    for (const search of searches) {
      search(text);
      await yieldIfDue();
    }
}
