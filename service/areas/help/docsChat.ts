/** Answers a question about the product from the help articles: in a model's words, or else by quoting them. */
import type { AskedQuestion, DocsCitation } from "#common/api/help.ts";
import { helpArticlePath } from "#common/help/articles.ts";
import { NO_MATCH_ANSWER } from "#common/help/search.ts";
import type { ServiceContext } from "../../context.ts";
import { Refusal } from "../../errors.ts";
import { createAssistant } from "../../services/assistant/assistant.ts";
import { createLocalChoice } from "../../services/assistant/localChoice.ts";
import { createPassageSearch, goesOn, type Passage } from "./passages.ts";

const PASSAGES = 4;
const CITATIONS = 3;
const MODEL_TIMEOUT_MS = 20_000;
/** Stands where a model's name would, for an answer that is a quotation. */
const QUOTED = "help-articles";

const INSTRUCTIONS =
  "You answer questions about the application Corvane from the passages of its help articles, and from nothing else. " +
  "If they do not hold the answer, say so. Write at most 120 words of plain text, without markdown.";

const quote = ({ heading, text }: Passage) => `${heading}\n\n${text}`;

const citationsOf = (passages: readonly Passage[]): DocsCitation[] =>
  [...new Set(passages.map(({ article }) => article))]
    .slice(0, CITATIONS)
    .map(({ slug, title }) => ({ slug, title, url: helpArticlePath(slug) }));

/** As long as a question may be. */
const LONGEST_EARLIER = 2_000;

export function createDocsChat({ use }: ServiceContext) {
  const [assistant, findPassages] = [use(createAssistant), use(createPassageSearch)];
  const findLocalPin = use(createLocalChoice);

  /** Undefined where there is no key or budget, or the vendor fails: help must work just then. */
  async function askModel(
    accountId: string,
    asked: AskedQuestion,
    passages: readonly Passage[],
    signal: AbortSignal,
  ) {
    try {
      const { text, cut, vendor, modelId } = await assistant.ask({
        accountId,
        purpose: "help",
        pin: findLocalPin(accountId),
        conversationId: undefined,
        prompt: asked.question,
        messages: asked.history,
        instructions: INSTRUCTIONS,
        material: passages.map(quote).join("\n\n"),
        redaction: "always",
        routing: { quality: "cheap" },
        timeoutMs: MODEL_TIMEOUT_MS,
        signal,
      });
      return cut ? undefined : { answer: text, model: `${vendor}:${modelId}` };
    } catch (failure) {
      if (failure instanceof Refusal || signal.aborted) return undefined;
      throw failure;
    }
  }

  return {
    /** `payerId` is the account whose key may be used; without one no model is asked. */
    async answer(asked: AskedQuestion, payerId: string | undefined, signal: AbortSignal) {
      const earlier = asked.history
        .findLast(({ role }) => role === "user")
        ?.content.slice(0, LONGEST_EARLIER);
      const question = earlier && goesOn(asked.question) ? `${earlier} ${asked.question}` : asked.question;
      const passages = await findPassages(question, PASSAGES);
      const [best] = passages;
      if (!best) return { answer: NO_MATCH_ANSWER, citations: [], model: QUOTED };
      const written = payerId ? await askModel(payerId, asked, passages, signal) : undefined;
      return { ...(written ?? { answer: quote(best), model: QUOTED }), citations: citationsOf(passages) };
    },
  };
}
