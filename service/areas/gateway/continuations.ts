/**
 * Some programs send only what is new, and name the answer or the conversation at the vendor from which they go on. What
 * was hidden there must keep its placeholders: under a new one, the model would take one person's address for another's.
 */
import { asRecord, asText } from "#common/normalise.ts";
import type { Pseudonym } from "#common/redaction/pseudonyms.ts";
import type { Screen } from "../../services/assistant/steps/policyPre.ts";
import type { Json } from "./dialects/dialect.ts";
import type { Form } from "./vendorRequest.ts";

/** Of all accounts together: answers, and what was hidden in them. Nobody fills the memory with made-up details. */
const [MOST_ANSWERS, MOST_HIDDEN] = [20_000, 1_000_000];

/** What the vendor keeps of a request and its answer, under the names by which the next request can go on from it. */
interface Continuation {
  /** Puts what was hidden before under its old placeholders. */
  resume(screen: Screen): void;
  keep(screen: Screen, answerId: string): void;
}

function readConversationId({ conversation }: Json): string {
  return asText(conversation) || asText(asRecord(conversation).id);
}

const readEarlierAnswer = ({ previous_response_id, thread }: Json): string =>
  asText(previous_response_id) || asText(asRecord(thread).previous_message_id);

const isKept = (form: Form, { store, thread }: Json): boolean =>
  form === "responses" ? store !== false : form === "messages" && Boolean(thread);

/** In the memory alone, as nothing of a program's conversation is saved. After a restart nothing is known of earlier answers. */
export function createContinuations() {
  /** The ones that were used last stand at the end. */
  const hidden = new Map<string, readonly Pseudonym[]>();
  let count = 0;

  function drop(name: string): void {
    count -= hidden.get(name)?.length ?? 0;
    hidden.delete(name);
  }

  function keep(name: string, found: readonly Pseudonym[]): void {
    drop(name);
    hidden.set(name, found);
    count += found.length;
    for (const oldest of hidden.keys()) {
      if (hidden.size <= MOST_ANSWERS && count <= MOST_HIDDEN) return;
      drop(oldest);
    }
  }

  return {
    /** Undefined for a request that the vendor forgets, as most programs send the whole conversation each time. */
    open(accountId: string, form: Form, body: Json): Continuation | undefined {
      const [conversation, earlier] = [readConversationId(body), readEarlierAnswer(body)];
      if (!conversation && !earlier && !isKept(form, body)) return undefined;
      const nameOf = (id: string) => `${accountId} ${id}`;
      return {
        resume(screen) {
          if (conversation || earlier) screen.resume(hidden.get(nameOf(conversation || earlier)));
        },
        keep(screen, answerId) {
          const found = screen.listHidden();
          for (const id of [conversation, answerId]) if (id) keep(nameOf(id), found);
        },
      };
    },
  };
}
