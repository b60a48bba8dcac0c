/** AI turns: their answers in one piece or as a stream, the stages on the way, and what they will cost. */

import { type Contract, rawReply, reply } from "../../../../../common/api/contract.ts";
import { jsonObject } from "../../../../../common/api/schemas.ts";
import { asRecord, cutText, oneOf } from "../../../../../common/normalise.ts";
import { CHAT_MODES } from "../../../../../common/vocabulary.ts";
import { isCodedError } from "../../../../../core/shared/errors.ts";
import { findModel } from "../../../../models/catalogue.ts";
import { estimateCost, estimateTokens, OUTPUT_TOKENS } from "../../../../models/estimate.ts";
import { refuse } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import { createAnswers, failureCodeOf, type Listener, stageReply } from "../../../services/answers.ts";
import { createBudgets } from "../../../services/budgets.ts";
import { createEvents } from "../../../services/events.ts";
import { choiceOf } from "../../../services/models.ts";
import { createOneTimeTokens, hashToken } from "../../../services/tokens.ts";

type Body = Record<string, unknown>;

const turnsApi = {
  "POST /v1/orchestrate": {
    access: "account",
    body: jsonObject,
    maxBodyBytes: 40_000_000,
    reply: reply<object>(),
  },
  "GET /v1/orchestrate/trace/:session": { access: "account", reply: rawReply },
  "POST /v1/orchestrate/estimate": { access: "account", body: jsonObject, reply: reply<object>() },
} satisfies Contract;

const TOKENS_PER_SECOND = 50;

/** What the request asks for and no answer here takes into account. */
function ignoredIn({ attachments, prompt_options }: Body): string[] {
  const { web_search, top_p, reasoning = "auto" } = asRecord(prompt_options);
  // With web_search true and top_p 0.9 the list is ["web_search", "top_p"], and the header of the
  // turn's reply says param_ignored:web_search,top_p. A missing reasoning counts as "auto" and is
  // not listed.
  return [
    ...(Array.isArray(attachments) && attachments.length > 0 ? ["attachments"] : []),
    ...(web_search === true ? ["web_search"] : []),
    ...(top_p === undefined ? [] : ["top_p"]),
    ...(reasoning === "auto" ? [] : ["reasoning"]),
  ];
}

/** US dollars for the question alone, and with the longest answer; null for a model without a known price. */
function priceRange({ model, strategy, mode }: Body, prompt: string) {
  const { vendor, modelId } = asRecord(model);
  // A model comes either as one string or as a record: { vendor: "a", modelId: "b" } is read as
  // "a:b".
  const choice = choiceOf(typeof model === "string" ? model : `${vendor}:${modelId}`);
  const pricing = choice?.modelId && findModel(choice.vendor, choice.modelId)?.pricing;
  if (!choice?.modelId || !pricing) return { low: null, high: null };
  const member = { connection: { vendor: choice.vendor, credential: "" }, modelId: choice.modelId };
  // At 3 dollars per million, 2,000 input tokens give a low of 0.006. The high end also depends on
  // the strategy, or on the mode where no strategy is given.
  return {
    low: (estimateTokens(prompt.length) * pricing.inputPerMillion) / 1_000_000,
    high: estimateCost({
      mode: oneOf(strategy ?? mode, CHAT_MODES, "single"),
      members: [member],
      characters: prompt.length,
    }),
  };
}

/** What stands in front of a question: here only the account's own instructions. */
function injectedBy({ prompt_options }: Body) {
  const other_tokens = estimateTokens(cutText(asRecord(prompt_options).system_prompt, 20_000).length);
  return {
    total_tokens: other_tokens,
    memory_tokens: 0,
    persona_tokens: 0,
    goals_tokens: 0,
    family_tokens: 0,
    primitives_tokens: 0,
    other_tokens,
  };
}

export default defineRoutes(turnsApi, ({ now, log, use }) => {
  const [answers, budgets, tokens, events] = [
    use(createAnswers),
    use(createBudgets),
    use(createOneTimeTokens),
    use(createEvents),
  ];
  // Publisher and listener must both take the topic from here, or they miss each other. The
  // account's id in it keeps a listener from the turns of another account that uses the same
  // session name.
  const traceTopic = (accountId: string, session: unknown) => `trace ${accountId} ${cutText(session, 128)}`;

  /** Over a limit the turn is refused, or waits for the owner's word where that may be given. */
  function confirmationFor(accountId: string, question: ReturnType<typeof answers.read>, body: Body) {
    const expected = answers.expectedCost(question);
    const breach = budgets.check({ accountId, expectedUsd: expected });
    if (!breach) return undefined;
    if (!breach.canConfirm)
      throw refuse(402, "cost_cap_exceeded", "This message goes over your spending limit.");
    // The token is bound to the hash of the prompt, so a yes to one question does not count for
    // another.
    const request = hashToken(question.prompt);
    const given = tokens.read<{ request: string }>("expense", body.confirm_token);
    // A missing or expired token, or one for another question, falls through to a new request for
    // confirmation. The right one is spent at once, so that it admits a single turn.
    if (given && given !== "expired" && given.request === request) {
      tokens.spend(String(body.confirm_token));
      return undefined;
    }
    // The cents are rounded up to two decimals: 0.01234 dollars become 123.4, then 124, then 1.24
    // cents.
    return {
      type: "confirmation_required",
      estimated_cost_cents: Math.ceil(expected * 10_000) / 100,
      confirm_token: tokens.issue("expense", { request }, { minutes: 10, accountId }),
      cached_match_available: false,
    };
  }

  function streamAnswer(
    run: (listener: Listener) => ReturnType<typeof answers.answer>,
    headers: Record<string, string>,
  ) {
    return events.openStream(
      ({ send, end, signal }) => {
        let written = "";
        const onText = (text: string) => {
          written += text;
          send({ text });
        };
        // The stream is returned while the run goes on, so a failure can no longer change the
        // status and is sent as an error message instead. The stream ends either way.
        void run({ signal, onText })
          .then(
            ({ answer, ...result }) => {
              // An answer that came without pieces is sent whole.
              if (written === "") send({ text: answer });
              // The answer is repeated only if the pieces add up to something else: after "Helo"
              // and the answer "Hello", the last message carries "Hello" so that the client can
              // replace its text.
              send({ done: true, ...(written && written !== answer ? { ...result, answer } : result) });
            },
            (failure) => send({ error: failureCodeOf(failure) }),
          )
          .finally(end);
      },
      { heartbeat: {}, headers },
    );
  }

  return {
    "POST /v1/orchestrate": async ({ account: { id }, body, signal, c }) => {
      const question = answers.read(id, body);
      // The limit is checked before the run starts, so a turn that waits for a yes has asked for
      // no answer yet.
      const confirmation = confirmationFor(id, question, body);
      if (confirmation) return confirmation;
      const ignored = ignoredIn(body);
      const headers: Record<string, string> =
        ignored.length > 0 ? { "X-DW-Mode-Warnings": `param_ignored:${ignored.join(",")}` } : {};

      const topic = traceTopic(id, body.session_id);
      // Both ways of replying share this run. Its stages go to the trace topic, and "close"
      // follows success and failure alike, or the streams that listen there would not be told to
      // end.
      const run = (listener: Listener) =>
        answers
          .answer(id, question, body.verify_level, {
            ...listener,
            onStage: (stage) => events.publish(topic, { ...stageReply(stage), ts: now() }, "stage"),
          })
          .catch((failure) => {
            log(`A question got no answer: ${isCodedError(failure) ? failure.code : failure}`);
            throw failure;
          })
          .finally(() => events.publish(topic, {}, "close"));
      // A turn with a confirm_token is answered in one piece, even if it asks for a stream.
      if (body.stream === true && body.confirm_token === undefined) return streamAnswer(run, headers);
      try {
        return c.json(await run({ signal }), 200, headers);
      } catch (failure) {
        const code = failureCodeOf(failure);
        throw refuse(502, code, failure instanceof Error ? failure.message : code);
      }
    },

    "GET /v1/orchestrate/trace/:session": ({ account, params }) =>
      events.openStream((stream) =>
        stream.onClose(
          events.subscribe(traceTopic(account.id, params.session), (data, name) => {
            // The "close" event itself is still passed on before the stream ends.
            stream.send(data, name);
            if (name === "close") stream.end();
          }),
        ),
      ),

    "POST /v1/orchestrate/estimate": ({ account, body }) => {
      // Such a request gets the tokens in front of the question alone, and no price is worked out.
      if (body.include_injection !== undefined) return { injected: injectedBy(body) };
      const prompt = cutText(body.prompt ?? body.input, 400_000);
      const input_tokens = estimateTokens(prompt.length);
      const { low, high } = priceRange(body, prompt);
      // The bounds are rounded outwards to whole cents: 0.012 and 0.034 dollars become 1 and 4. A
      // model without a known price gives 0 here, where the reply below gives null.
      if (body.strategy_id !== undefined)
        return {
          low_cents: Math.floor((low ?? 0) * 100),
          high_cents: Math.ceil((high ?? 0) * 100),
          expected_wall_seconds: Math.ceil(OUTPUT_TOKENS / TOKENS_PER_SECOND),
          input_tokens,
        };
      // The high estimate is held against the limit, and an unknown price counts as 0.
      const exceeded = budgets.check({ accountId: account.id, expectedUsd: high ?? 0 })?.limit;
      return {
        input_tokens,
        max_output_tokens: OUTPUT_TOKENS,
        cost_low_usd: low,
        cost_high_usd: high,
        limit_check: { ok: !exceeded, ...(exceeded && { exceeded }) },
      };
    },
  };
});
