/** The topics of a text, told by its words, and whether it is sensitive. */
import type { TopicPreference } from "#common/memory.ts";
import { createPseudonyms } from "#common/redaction/pseudonyms.ts";
import { splitWords, stem } from "../search/words.ts";

const TOPIC_WORDS = {
  health:
    "health medical medication medicine doctor diagnosis diagnosed disease illness symptom allergy allergic diabetes diabetic asthma cancer therapy therapist depression pregnant pregnancy surgery migraine prescription insulin",
  finance: "finance salary income debt mortgage loan savings iban pension",
  religion: "religion religious church mosque synagogue christian muslim jewish hindu buddhist atheist",
  politics: "politics political election voter",
  sexuality: "sexuality sexual gay lesbian bisexual transgender",
  family: "family wife husband spouse daughter son children kids mother father sister brother",
  food: "food vegetarian vegan recipe cooking dinner lunch breakfast snack meal restaurant diet allergic allergy gluten",
  travel: "travel trip flight hotel holiday vacation itinerary",
  work: "job employer colleague career profession",
};
const BUILT_IN_TOPICS = Object.entries(TOPIC_WORDS).map(([topic, words]) => ({
  topic,
  stems: splitWords(words).map(stem),
}));

const CREDENTIALS = "credentials";
const SENSITIVE_TOPICS = ["health", "finance", "religion", "politics", "sexuality", CREDENTIALS];

/** A wish about the answers themselves. It fits every question, whatever words the two share. */
export const ANSWER_STYLE = "answer-style";
const WISH =
  /^(?:i(?:'d| would)?(?: \w+)? (?:prefer|like|love|want|need)|please|always|never|only|do not|don't|keep|make|give|use|write|answer|reply|respond|explain)\b/i;
/** Not one answer, and nobody else's: "I want a response from the clinic" is no style. */
const ANSWERS =
  /(?<!\b(?:an?|the|my|his|her|their) )\b(?:answers?|repl(?:y|ies)|respond|responses?|explanations?|explain)\b(?! (?:from|of|by|about|to my|the|my|calls?)\b)/i;
const WISH_LENGTH = 500;

/** What is sensitive never goes along with every question. */
export const isAnswerWish = (text: string): boolean =>
  text.length < WISH_LENGTH &&
  text
    .split(/(?<![.!?;])[.!?;]+\s+|\n+/)
    .some((sentence) => WISH.test(sentence.trim()) && ANSWERS.test(sentence)) &&
  !subjectsOf(text).some(isSensitiveTopic);

export const isSensitiveTopic = (topic: string): boolean => SENSITIVE_TOPICS.includes(topic);

/** The built-in topics that a text touches. */
export function subjectsOf(text: string): string[] {
  const stems = new Set(splitWords(text).map(stem));
  return BUILT_IN_TOPICS.filter((known) => known.stems.some((word) => stems.has(word))).map(
    ({ topic }) => topic,
  );
}

/** The built-in topics, and those of the user's own list that the text names. */
export function topicsOf(text: string, preferences: readonly TopicPreference[]): string[] {
  const stems = new Set(splitWords(text).map(stem));
  const isNamed = (words: string[]) => words.length > 0 && words.every((word) => stems.has(stem(word)));
  const secrets = createPseudonyms("credentials");
  secrets.hide(text);
  return [
    ...new Set([
      ...subjectsOf(text),
      ...preferences.map(({ topic }) => topic).filter((topic) => isNamed(splitWords(topic))),
      ...(secrets.found.length > 0 ? [CREDENTIALS] : []),
      ...(isAnswerWish(text) ? [ANSWER_STYLE] : []),
    ]),
  ];
}
