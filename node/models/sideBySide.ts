/** Several models' answers as one text, and back. */
import { withCutNote } from "../vendors/stopReasons.ts";
import { type Candidate, describeCandidate, type PanelAnswer } from "./askModels.ts";

export const BETWEEN_ANSWERS = "\n\n---\n\n";

/** Each answer is quoted under its model's name, so that its own headings cannot be taken for the next one's start. */
export const quoteAnswer = ({ candidate, answer, error }: PanelAnswer): string =>
  answer
    ? `**${describeCandidate(candidate)}**\n\n${withCutNote(answer).replace(/^/gm, "> ")}`
    : `**${describeCandidate(candidate)}** gave no answer. ${error}`;

/** Some vendors refuse in several lines. */
const QUOTED = /^\*\*([^*]+)\*\*(?:\n\n(> [\s\S]*)| gave no answer\. [\s\S]*)$/;

/**
 * What the model itself said in such a text, so that no model takes the others' words for its own. One that was not asked
 * goes on from the first answer. Any other text stays as it is.
 */
export function ownAnswerIn(text: string, candidate: Candidate): string {
  const parts = text.split(BETWEEN_ANSWERS).map((part) => QUOTED.exec(part));
  const answers = parts.flatMap((part) => (part?.[2] ? { name: part[1], quoted: part[2] } : []));
  if (parts.length < 2 || parts.includes(null)) return text;
  const own = answers.find(({ name }) => name === describeCandidate(candidate)) ?? answers[0];
  return own?.quoted.replace(/^> ?/gm, "") ?? text;
}
