/** What the chat does with every prompt and answer must stay linear: ten times the text, at most twenty times the time. */
import { classifyPrompt } from "#common/classifier/classifyPrompt.ts";
import { detectPiiByPattern } from "#src/lib/chat/privacy/piiPatterns.ts";
import { maskRedactionMarkers } from "#ui/markdown/redactionMarkers.ts";
import { compare, type Row } from "./row.ts";

const SHORT = 100_000;
const LIMIT = 20;
/** A long text keeps some of them busy for ten seconds, and the limit is twice what they need. */
const ROUNDS = 3;

/** Each text repeats a beginning that a naive pattern would follow to the end of the line, again and again. */
const CASES: readonly [what: string, work: (text: string) => unknown, unit: string][] = [
  ["classifier", classifyPrompt, "auth "],
  ["classifier", classifyPrompt, "deep break explain review "],
  ["classifier", classifyPrompt, "x```a\n"],
  ["privacy preview", detectPiiByPattern, "a."],
  ["privacy preview", detectPiiByPattern, "2026-12-"],
  ["privacy preview", detectPiiByPattern, "a@b.cd "],
  ["privacy preview", detectPiiByPattern, "api_key="],
  ["privacy preview", detectPiiByPattern, "пароль а "],
  ["privacy preview", detectPiiByPattern, "٣"],
  ["masking", maskRedactionMarkers, "[REDACTED:"],
];

export async function run(): Promise<Row[]> {
  const rows: Row[] = [];
  for (const [what, work, unit] of CASES) {
    const textOf = (length: number) =>
      Array(Math.ceil(length / unit.length))
        .fill(unit)
        .join("");
    const [long, short] = [textOf(10 * SHORT), textOf(SHORT)];
    const name = `${what}, ${JSON.stringify(unit)} to 1,000,000 characters against 100,000`;
    rows.push(
      await compare(
        name,
        LIMIT,
        () => work(long),
        () => work(short),
        ROUNDS,
      ),
    );
  }
  return rows;
}
