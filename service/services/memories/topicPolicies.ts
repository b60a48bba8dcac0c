/** What the account has decided for each topic: remember it, ask first, or never. */
import type { TopicPreference } from "#common/memory.ts";
import { createNeverTest, isSensitiveText, isSensitiveTopic, topicsOf } from "#node/recall/topics.ts";
import type { ServiceContext } from "../../context.ts";
import { badRequest, refuse } from "../../errors.ts";
import { createRecords } from "../records.ts";

const KIND = "memory-topic";
const MAX_TOPICS = 200;

export interface Assessment {
  readonly topics: string[];
  readonly sensitive: boolean;
  /** Why the user has to decide before the text is remembered. */
  readonly reviewReason: "topic_asks_first" | "sensitive_without_consent" | undefined;
}

interface Circumstances {
  readonly declaredSensitive?: boolean | undefined;
  readonly consent?: boolean | undefined;
  /** What a model that has read the text calls its topics. Without one, the words alone tell whether it is sensitive. */
  readonly known?: readonly string[] | undefined;
}

export function createTopicPolicies({ use }: ServiceContext) {
  const records = use(createRecords);
  const list = (accountId: string) => records.list<TopicPreference>(accountId, KIND);
  const listNever = (accountId: string) => list(accountId).filter(({ policy }) => policy === "never");

  return {
    list,
    listNever,

    /**
     * A topic that was set so later on also holds for what was stored before. A memory's own topics tell more than its words:
     * "I play the cello" names no hobby.
     */
    createNeverTest(accountId: string) {
      const never = listNever(accountId);
      const isNamedIn = createNeverTest(never);
      return (text: string, topics: readonly string[] = []): boolean =>
        never.some(({ topic }) => topics.includes(topic)) || isNamedIn(text);
    },

    set(accountId: string, given: TopicPreference): TopicPreference {
      const preference = { ...given, topic: given.topic.toLowerCase() };
      if (!records.find(accountId, KIND, preference.topic) && list(accountId).length >= MAX_TOPICS)
        throw badRequest(`There can be at most ${MAX_TOPICS} topics.`);
      records.put(accountId, KIND, preference, preference.topic);
      return preference;
    },

    /** Refuses a text about a topic that is never to be remembered. */
    assess(
      accountId: string,
      text: string,
      { declaredSensitive = false, consent = false, known }: Circumstances = {},
    ): Assessment {
      const preferences = list(accountId);
      const topics = [...new Set([...(known ?? []), ...topicsOf(text, preferences)])];
      const applying = preferences.filter(({ topic }) => topics.includes(topic));
      const never = applying.find(({ policy }) => policy === "never");
      if (never)
        throw refuse(409, "topic_never", `This was not saved: you chose never to remember "${never.topic}".`);

      const sensitiveTopics = topics.filter(isSensitiveTopic);
      const isAllowed = (topic: string) =>
        applying.some((one) => one.topic === topic && one.sensitiveConsent);
      // "My husband hits me" belongs to no topic to which its user could have consented.
      const isOfNoTopic = known === undefined && sensitiveTopics.length === 0 && isSensitiveText(text);
      // Its user may have agreed to what a model calls sensitive, by the topic that the model names.
      const isUnexpected = declaredSensitive && !known?.some(isAllowed);
      const lacksConsent = !consent && (isUnexpected || isOfNoTopic || !sensitiveTopics.every(isAllowed));
      const asks = applying.some(({ policy }) => policy === "ask");
      return {
        topics,
        sensitive: declaredSensitive || isOfNoTopic || sensitiveTopics.length > 0,
        reviewReason: asks ? "topic_asks_first" : lacksConsent ? "sensitive_without_consent" : undefined,
      };
    },
  };
}
