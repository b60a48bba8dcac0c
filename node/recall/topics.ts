/** The topics of a text, told by its words, and whether it is sensitive. */
import type { TopicPreference } from "#common/memory.ts";
import { createPseudonyms } from "#common/redaction/pseudonyms.ts";
import { type FactKind, listFactKinds } from "#node/recall/factKinds.ts";
import { leaveOutBodilyTherapy, sensitivityOf } from "#node/recall/sensitiveMatters.ts";
import { dropCase, dropCases, isEnglish } from "#node/recall/words.ts";
import { wishesOfAnswers } from "./answerWishes.ts";
import { splitWords, stem } from "./splitWords.ts";
import { findTopicsElsewhere } from "./topicWords.ts";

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

/** What is sensitive never goes along with every question. */
export const isAnswerWish = (text: string): boolean =>
  wishesOfAnswers(text) && !subjectsOf(text).some(isSensitiveTopic);

export const isSensitiveTopic = (topic: string): boolean => SENSITIVE_TOPICS.includes(topic);

/** The kinds of fact that belong to a topic, in all languages. */
const TOPICS_OF_KINDS: Partial<Record<FactKind, string>> = {
  ...{ child: "family", partner: "family", sibling: "family", food: "food", diet: "food" },
  ...{ holiday: "travel", job: "work", boss: "work" },
};

/** Where English is written, these words of other languages are names: "My son Jude" is of no religion. */
const ENGLISH_NAMES = /\b(?:Jude|Kristen|Maas|Mezquita)\b/g;

/** A French cream puff is no faith, and a German choice between two flats no election. */
const EVERYDAY = /(?<!\p{L})(?:religieuses? (?:au|aux|à)|wahl zwischen)(?!\p{L})/giu;

/** "I'm a doctor" tells of a job, and of nobody's health. What else is said around it counts. */
const OWN_JOB =
  /(?<!\p{L})((?:i['’]m|i am|(?:i|to) (?:work|train) as|(?:working|training|job|degree) as|to (?:be|become)) an? (?:(?!(?:of|with|for) )[\p{L}-]{1,30} ){0,2}|(?:ich bin|ich arbeite als|ausbildung zu[rm]) (?:\p{L}{1,30}ischen? |angehenden? )?)(?:doctor|physician|medical student|(?:psycho)?therapist|psychologist|psychiatrist|(?:psycho)?therapeut(?:in)?|psycholog(?:e|in)|psychiater(?:in)?)(?![\p{L}'’-])/giu;
const leaveOutJob = (text: string): string => leaveOutBodilyTherapy(text.replace(OWN_JOB, "$1"));

/** The built-in topics that a text touches, in whatever language it is. */
export function subjectsOf(given: string): string[] {
  const text = leaveOutJob(given).replace(EVERYDAY, "");
  const stems = new Set(splitWords(text).map(stem));
  const inEnglish = BUILT_IN_TOPICS.filter((known) => known.stems.some((word) => stems.has(word)));
  const inOthers = isEnglish(text)
    ? findTopicsElsewhere(text.replace(ENGLISH_NAMES, ""))
    : [
        ...findTopicsElsewhere(text),
        ...[...listFactKinds(text)].flatMap((kind) => TOPICS_OF_KINDS[kind] ?? []),
      ];
  return [...new Set([...inEnglish.map(({ topic }) => topic), ...inOthers])];
}

/** From this on a text is sensitive, also where no topic's word stands in it. */
const SENSITIVE = 0.5;
export const isSensitiveText = (text: string): boolean =>
  subjectsOf(text).some(isSensitiveTopic) || sensitivityOf(leaveOutJob(text)) >= SENSITIVE;

/** So much of a text tells its language. In characters. */
const TELLS_LANGUAGE = 1_000;

/** Who wants nothing remembered of "my migraine" or "my health" means that, whoever's a text calls it. */
const OWNER = /^(?:my|our|the)[\s-]+(?=.)/i;

/** The built-in topics, and those of the user's own list that the text names. */
export function topicsOf(text: string, preferences: readonly Pick<TopicPreference, "topic">[]): string[] {
  const said = [...new Set(splitWords(text))];
  const stems = new Set(said.map(stem));
  // Who wants nothing remembered of Kacper means "Kacprowi" too.
  const nouns = new Set(preferences.length > 0 ? dropCases(text.slice(0, TELLS_LANGUAGE), said) : []);
  const isNamed = (words: string[]) =>
    words.length > 0 && words.every((word) => stems.has(stem(word)) || nouns.has(dropCase(word)));
  const subjects = subjectsOf(text);
  const isAbout = (matter: string) => subjects.includes(matter) || isNamed(splitWords(matter));
  const secrets = createPseudonyms("credentials");
  secrets.hide(text);
  return [
    ...new Set([
      ...subjects,
      ...preferences.map(({ topic }) => topic).filter((topic) => isAbout(topic.replace(OWNER, ""))),
      ...(secrets.found.length > 0 ? [CREDENTIALS] : []),
      ...(isAnswerWish(text) ? [ANSWER_STYLE] : []),
    ]),
  ];
}

/** A test for texts of whose topics one is never to be remembered. */
export function createNeverTest(never: readonly Partial<Pick<TopicPreference, "topic">>[]) {
  const topics = never.flatMap(({ topic }) => (topic ? { topic } : []));
  return (text: string): boolean =>
    topics.length > 0 && topicsOf(text, topics).some((found) => topics.some(({ topic }) => topic === found));
}
