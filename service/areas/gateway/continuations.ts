/**
 * Some programs send only what is new, and name the answer or the conversation at the vendor from which they go on. Others
 * send back what the model has thought, which nobody can rewrite. What was hidden there must keep its placeholders: under a
 * new one, the model would take one person's address for another's.
 */
import { listMatches } from "#common/listMatches.ts";
import { asRecord, asText } from "#common/normalise.ts";
import type { Pseudonym } from "#common/redaction/pseudonyms.ts";
import type { Screen } from "../../services/assistant/steps/policyPre.ts";
import type { Json } from "./dialects/dialect.ts";
import type { Form } from "./vendorRequest.ts";

/** Of all accounts together: answers, and what was hidden in them. Nobody fills the memory with made-up details. */
const OF_ANSWERS = { mostAnswers: 20_000, mostHidden: 1_000_000 };
/** Most programs that go on from a thought do so at once, and many never do. */
const OF_THOUGHTS = { mostAnswers: 5_000, mostHidden: 200_000 };

/** What the vendor keeps of a request and its answer, under the names by which the next request can go on from it. */
interface Continuation {
  /** Puts what was hidden before under its old placeholders. `json` is the request. */
  resume(screen: Screen, json: string): void;
  keep(screen: Screen, answerId: string): void;
  /** For the requests that bring back what the model has thought in this part of its answer. */
  keepThought(screen: Screen, json: string): void;
}

/**
 * Vendors seal what a model has thought, and want it back with the next request. OpenAI also seals what it tells another
 * agent, in the arguments of a call. The beginning tells one seal from another.
 */
const SEAL = /(?:"(?:signature|thoughtSignature|encrypted_content)"\s*:\s*"|\\"(?=gAAAA))([\w+/-]{40,200})/g;
const listSeals = (json: string): string[] => Array.from(listMatches(json, SEAL), ({ 1: seal = "" }) => seal);

function readConversationId({ conversation }: Json): string {
  return asText(conversation) || asText(asRecord(conversation).id);
}

const readEarlierAnswer = ({ previous_response_id, thread }: Json): string =>
  asText(previous_response_id) || asText(asRecord(thread).previous_message_id);

const isKept = (form: Form, { store, thread }: Json): boolean =>
  form === "responses" ? store !== false : form === "messages" && Boolean(thread);

/** In the memory alone, as nothing of a program's conversation is saved. After a restart nothing is known of earlier answers. */
function createMemory({ mostAnswers, mostHidden }: typeof OF_ANSWERS) {
  /** The ones that were used last stand at the end. */
  const hidden = new Map<string, readonly Pseudonym[]>();
  let count = 0;

  function drop(name: string): void {
    count -= hidden.get(name)?.length ?? 0;
    hidden.delete(name);
  }

  return {
    find: (name: string) => hidden.get(name),
    keep(name: string, found: readonly Pseudonym[]): void {
      drop(name);
      // Copies: a string that was cut out of a question or an answer keeps the whole of it in the memory.
      hidden.set(structuredClone(name), structuredClone(found));
      count += found.length;
      for (const oldest of hidden.keys()) {
        if (hidden.size <= mostAnswers && count <= mostHidden) return;
        drop(oldest);
      }
    },
  };
}

export function createContinuations() {
  const [answers, thoughts] = [createMemory(OF_ANSWERS), createMemory(OF_THOUGHTS)];

  return {
    open(accountId: string, form: Form, body: Json): Continuation {
      const [conversation, earlier] = [readConversationId(body), readEarlierAnswer(body)];
      const nameOf = (id: string) => `${accountId} ${id}`;
      return {
        resume(screen, json) {
          if (conversation || earlier) return screen.resume(answers.find(nameOf(conversation || earlier)));
          // Most programs send the whole conversation each time, and may have changed or cleared what stood before the thought.
          const last = listSeals(json).findLast((seal) => thoughts.find(nameOf(seal)));
          if (last) screen.resume(thoughts.find(nameOf(last)), { isSentAgain: true });
        },
        keep(screen, answerId) {
          if (!conversation && !earlier && !isKept(form, body)) return;
          const found = screen.listHidden();
          for (const id of [conversation, answerId]) if (id) answers.keep(nameOf(id), found);
        },
        keepThought(screen, json) {
          // Each piece of an answer comes here, and in most requests nothing is hidden.
          const seal = screen.hidesAny() && listSeals(json).at(-1);
          if (seal) thoughts.keep(nameOf(seal), screen.listHidden());
        },
      };
    },
  };
}
