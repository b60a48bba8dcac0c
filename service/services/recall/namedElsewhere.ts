/**
 * Hides secrets in quoted texts that only another part of their conversation or source names: "It is x7-Qq81" was the answer
 * to a question for a password.
 */
import { mayHoldSecret } from "#common/redaction/namedElsewhere.ts";
import type { ServiceContext } from "../../context.ts";
import { createConversations } from "../conversations/conversations.ts";
import { createHeavyWork } from "../heavyWork/heavyWork.ts";
import { createSources } from "../sources/sources.ts";

interface Quoted {
  readonly id: string;
  readonly text: string;
}

export function createNamedElsewhere({ use }: ServiceContext) {
  const [conversations, sources, heavyWork] = [
    use(createConversations),
    use(createSources),
    use(createHeavyWork),
  ];

  async function hide(accountId: string, { id, text }: Quoted): Promise<string> {
    if (!mayHoldSecret(text)) return text;
    const conversation = conversations.find(accountId, id);
    if (conversation) return conversations.hideNamed(accountId, conversation, text);
    const source = sources.find(accountId, id);
    const whole = source && sources.textOf(source);
    return whole ? heavyWork.run(accountId, "hideNamedElsewhere", text, whole) : text;
  }

  return <Text extends Quoted>(accountId: string, texts: readonly Text[]): Promise<Text[]> =>
    Promise.all(texts.map(async (one) => ({ ...one, text: await hide(accountId, one) })));
}
