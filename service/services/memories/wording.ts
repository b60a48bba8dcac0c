/** Turns what the user wrote into the words, title and topics of a memory, under the account's topic policies. */
import { type MemoryScopeType, memoryBodyText } from "#common/memory.ts";
import type { ServiceContext } from "../../context.ts";
import { badRequest } from "../../errors.ts";
import type { MemoryState, MemoryWords } from "./memoryState.ts";
import { parseProfileValue, requireProfileField } from "./profileSchemas.ts";
import { createTopicPolicies } from "./topicPolicies.ts";

export type Wording = Pick<MemoryWords, "summary" | "body" | "topics"> & Pick<MemoryState, "sensitive">;

interface Draft {
  readonly content: unknown;
  readonly title?: string | undefined;
  readonly scopeType: MemoryScopeType;
  readonly profileField: string | null;
  readonly declaredSensitive?: boolean | undefined;
  readonly consent?: boolean | undefined;
  /** Those that are known without its words, which may be of any language. */
  readonly topics?: readonly string[] | undefined;
}

const MAX_LENGTH = 50_000;
const SUMMARY_LENGTH = 80;

function summarize(text: string): string {
  const [line = ""] = text.split("\n", 1);
  return line.length > SUMMARY_LENGTH
    ? `${line.slice(0, SUMMARY_LENGTH).toWellFormed().trimEnd()}…`
    : line.trim();
}

export function createWording({ use }: ServiceContext) {
  const policies = use(createTopicPolicies);

  /** Refuses what can't be remembered, and says when the user has to decide first. */
  return function prepareWording(accountId: string, draft: Draft) {
    const field =
      draft.profileField === null ? undefined : requireProfileField(draft.scopeType, draft.profileField);
    const value = field ? parseProfileValue(field, draft.content) : draft.content;
    const body = typeof value === "string" ? value.trim() : value;
    const text = memoryBodyText(body);
    if (text === "") throw badRequest("Write what Corvane should remember.");
    if (text.length > MAX_LENGTH)
      throw badRequest("A memory can hold 50,000 characters. Add a longer text on the Sources page.");

    const title = field?.label ?? draft.title?.trim();
    const { topics, sensitive, reviewReason } = policies.assess(accountId, `${title ?? ""}\n${text}`, {
      declaredSensitive: draft.declaredSensitive || field?.sensitivity === "sensitive",
      consent: draft.consent,
      known: draft.topics,
    });
    const wording: Wording = { summary: title || summarize(text), body, topics, sensitive };
    return { wording, reviewReason };
  };
}
