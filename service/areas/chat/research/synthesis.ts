/**
 * Makes one answer of several, and breaks them into claims. A model only names the claims and who makes them: how
 * far the models agree is counted, and each claim is looked up in the answers that are said to make it.
 */
import type { ResearchClaim } from "#common/chat/research.ts";
import { asRecord, capList, trimText } from "#common/normalise.ts";
import type { Candidate, Questions } from "#node/models/askModels.ts";
import { COMBINE_ADVICE, numberAnswers, wrapInTag } from "#node/models/chatModes.ts";
import { extractJson } from "#node/models/jsonReply.ts";
import type { VendorAnswer } from "#node/vendors/call.ts";
import { withCutNote } from "#node/vendors/stopReasons.ts";
import { createPoliteYielder } from "#node/yielder.ts";
import { pinOf } from "../../../services/assistant/models.ts";

type Claim = Required<Omit<ResearchClaim, "canonical_text" | "representative" | "contradiction">> &
  Pick<ResearchClaim, "contradiction">;

const LIST_CLAIMS = `List the main claims of these answers, at most 12, each as one sentence close to the answers' own words. Reply with one JSON object and nothing else:
{"claims": [{"text": "the claim", "asserted_by": [numbers of the answers that make it], "disputed_by": [numbers of the answers that contradict it]}]}`;

const LIST_CHECKED_CLAIMS = `Answer 1 is being checked; the others were written without it. List the main claims of answer 1, at most 12, each as one sentence close to its own words, and begin with those that another answer contradicts. A claim is contradicted when another answer gives another fact for the same matter, such as another date, number or name. Reply with one JSON object and nothing else:
{"claims": [{"text": "the claim of answer 1", "asserted_by": [numbers of the answers that make it], "disputed_by": [numbers of the answers that contradict it]}]}`;

/** The share of a claim's words that a sentence must hold to count as its quote. */
const MIN_SCORE = 0.5;

/** Short words say little, unless they are numbers. Scripts without blanks count by the character. */
const wordsOf = (text: string) =>
  new Set(
    text
      .toLowerCase()
      .match(/\p{Script=Han}|\p{Script=Hiragana}|\p{Script=Katakana}|\d+|(?:(?!\p{Script=Han})\p{L}){3,}/gu),
  );

function findQuote(claim: string, answer: string): { score: number; quote: string } {
  const wanted = wordsOf(claim);
  let best = { score: 0, quote: "" };
  for (const sentence of answer.split(/(?<=[.!?])\s+|\n+|(?<=。)/)) {
    const shared = [...wordsOf(sentence)].filter((word) => wanted.has(word)).length;
    const score = Math.round((100 * shared) / (wanted.size || 1)) / 100;
    if (score > best.score) best = { score, quote: sentence.trim().slice(0, 500) };
  }
  return best;
}

function agreementOf(asserting: number, disputing: number, all: number): string {
  if (disputing > 0) return "contested";
  if (asserting === all) return "strong_consensus";
  return asserting > all / 2 ? "majority_view" : "minority";
}

/** How a claim of a checked answer stands to what the others say; undefined where none of them speaks of it. */
function supportOf(supporting: number, disputing: number, others: number): string | undefined {
  if (disputing > 0) return disputing > supporting ? "minority" : "contested";
  if (supporting === 0) return undefined;
  return supporting === others ? "strong_consensus" : "majority_view";
}

async function readClaims(
  reply: string,
  answers: readonly VendorAnswer[],
  checked?: VendorAnswer,
): Promise<Claim[]> {
  const named = (numbers: unknown) => [
    ...new Set(capList(numbers, 20, (number) => answers[Number(number) - 1])),
  ];
  const claims = capList(extractJson(reply).claims, 12, (claim) => {
    const { text: given, asserted_by, disputed_by } = asRecord(claim);
    const [text, asserting, disputing] = [trimText(given, 600), named(asserted_by), named(disputed_by)];
    const others = answers.filter((answer) => answer !== checked);
    const countOthers = (some: readonly VendorAnswer[]) => some.filter((one) => others.includes(one)).length;
    const agreement = checked
      ? supportOf(countOthers(asserting), countOthers(disputing), others.length)
      : agreementOf(asserting.length, disputing.length, answers.length);
    if (text === "" || !agreement) return undefined;
    return { text, agreement, asserting, rival: checked && disputing.find((answer) => answer !== checked) };
  });

  // Answers can be long, and each is read for each claim.
  const yieldIfDue = createPoliteYielder();
  const read: Claim[] = [];
  for (const { text, agreement, asserting, rival } of claims) {
    const quotes: Claim["quotes"] = [];
    for (const answer of asserting) {
      const found = findQuote(text, answer.text);
      if (found.score >= MIN_SCORE) quotes.push({ model: answer.modelId, ...found });
      await yieldIfDue();
    }
    read.push({
      text,
      agreement,
      verified: quotes.length > 0,
      asserting_models: asserting.map(({ modelId }) => modelId),
      quotes,
      ...(rival && { contradiction: { model: pinOf(rival), quote: findQuote(text, rival.text).quote } }),
    });
  }
  return read;
}

/** Combines the answers and lists their claims, side by side. */
async function askAbout(
  questions: Questions,
  candidates: readonly Candidate[],
  prompt: string,
  answers: readonly VendorAnswer[],
  listClaims: string,
) {
  const given = `${wrapInTag("question", prompt)}\n\n${numberAnswers(answers)}`;
  const [combined, listed] = await Promise.all([
    questions.attempt(() => questions.askFirst("Combine", candidates, `${given}\n\n${COMBINE_ADVICE}`)),
    questions.attempt(() =>
      questions.askFirst("Claims", candidates, `${given}\n\n${listClaims}`, { alone: true }),
    ),
  ]);
  const synthesis = combined
    ? withCutNote(combined)
    : "No model could combine the answers. Each one stands below.";
  return { synthesis, listed: listed?.text ?? "" };
}

/** What the other answers say of the claims of one that was given before. */
export async function checkAnswer(
  questions: Questions,
  candidates: readonly Candidate[],
  prompt: string,
  checked: VendorAnswer,
  others: readonly VendorAnswer[],
): Promise<{ synthesis: string; claims: Claim[] }> {
  const answers = [checked, ...others];
  const found = await askAbout(questions, candidates, prompt, answers, LIST_CHECKED_CLAIMS);
  return { synthesis: found.synthesis, claims: await readClaims(found.listed, answers, checked) };
}

/** A single answer is its own synthesis, and has nobody to agree with. */
export async function synthesise(
  questions: Questions,
  candidates: readonly Candidate[],
  prompt: string,
  answers: readonly [VendorAnswer, ...VendorAnswer[]],
): Promise<{ synthesis: string; claims: Claim[] }> {
  if (answers.length === 1) return { synthesis: withCutNote(answers[0]), claims: [] };
  const { synthesis, listed } = await askAbout(questions, candidates, prompt, answers, LIST_CLAIMS);
  return { synthesis, claims: await readClaims(listed, answers) };
}
