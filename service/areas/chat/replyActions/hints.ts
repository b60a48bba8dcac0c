/** Next steps that fit an answer. Rules choose them, so they cost nothing; each one is a draft for the composer. */
import type { Exchange, Hint } from "#common/api/replyActions.ts";

/**
 * What a rule has beyond the public hint. Neither field goes to the client with the match: the
 * followup is looked up by id once the hint is run.
 */
interface HintRule extends Hint {
  fits(answer: string, turnCount: number): boolean;
  readonly followup: string;
}

const MAX_HINTS = 3;
/**
 * Both limits are compared strictly: an answer of 400 to 1,500 characters counts as neither short
 * nor long.
 */
const LONG_ANSWER = 1_500;
const SHORT_ANSWER = 400;
const LONG_CONVERSATION = 6;

/**
 * Counts the lines that begin with a fence. Two mean one closed block, and an odd number means
 * that the last one is still open. The match gives null when there is none, hence the 0.
 */
const countFences = (answer: string) => answer.match(/^```/gm)?.length ?? 0;
/** Letters and sums stand in such blocks too, without a language. */
const hasCode = (answer: string) =>
  countFences(answer) >= 2 && /^```(?!(?:te?xt|plain\w*|markdown|md|e?mail)\b)\w/im.test(answer);

/** The most useful first. */
const RULES: readonly HintRule[] = [
  {
    id: "continue",
    category: "continue",
    chip_text: "Continue",
    // Two signs of an answer that broke off: a code block that was never closed, or a long text
    // that ends in a letter or a comma instead of closing punctuation.
    fits: (answer) =>
      countFences(answer) % 2 === 1 || (answer.length > LONG_ANSWER && /[\p{L},]$/u.test(answer)),
    followup: "Continue from where you stopped.",
  },
  {
    id: "write-tests",
    category: "shortcut",
    chip_text: "Write tests for this",
    fits: hasCode,
    followup: "Write tests for this code, including its edge cases.",
  },
  {
    id: "explain-code",
    category: "clarify",
    chip_text: "Explain the code",
    fits: hasCode,
    followup: "Explain this code step by step.",
  },
  {
    id: "sources",
    category: "trust",
    chip_text: "Where do these figures come from?",
    // Matches "12 %", "€5" or the word "survey", for example; a bare number is not enough.
    fits: (answer) => /\d ?%|[$€£] ?\d|\b(?:study|studies|survey)\b/i.test(answer),
    followup: "Which sources support these figures, and how certain is each of them?",
  },
  {
    id: "summarise",
    category: "refine",
    chip_text: "Summarise",
    fits: (answer) => answer.length > LONG_ANSWER,
    followup: "Summarise your answer in three bullet points.",
  },
  {
    id: "recap",
    category: "shortcut",
    chip_text: "Recap this chat",
    fits: (_, turnCount) => turnCount >= LONG_CONVERSATION,
    followup: "Recap this conversation: what was decided, and what is still open?",
  },
  {
    id: "go-deeper",
    category: "refine",
    chip_text: "Go deeper",
    // An answer that ends in a question waits for the user's reply, so more detail would miss the
    // point.
    fits: (answer) => answer.length < SHORT_ANSWER && !answer.endsWith("?"),
    followup: "Go into more detail.",
  },
  {
    id: "example",
    category: "clarify",
    chip_text: "Give an example",
    // Answers with a fenced block are left out, as are those that already say "for example".
    fits: (answer) => countFences(answer) === 0 && !answer.endsWith("?") && !/\bfor example\b/i.test(answer),
    followup: "Give a concrete example.",
  },
];

/**
 * Trimmed first, since several rules look at the last character. The order of RULES then decides
 * which three stay: a short closed js block fits write-tests, explain-code and go-deeper, and
 * these fill the list. Copying the three fields keeps followup and fits out of the reply.
 */
export const matchHints = ({ last_assistant_response }: Exchange, turnCount: number): Hint[] =>
  RULES.filter(({ fits }) => fits(last_assistant_response.trim(), turnCount))
    .slice(0, MAX_HINTS)
    .map(({ id, category, chip_text }) => ({ id, category, chip_text }));

/**
 * Gives undefined for an id that no rule has, which the caller has to handle. It does not check
 * again whether the hint fits.
 */
export const findFollowup = (hintId: string): string | undefined =>
  RULES.find(({ id }) => id === hintId)?.followup;
