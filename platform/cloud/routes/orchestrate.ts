/** AI turns: their answers in one piece or as a stream, the stages on the way, and what they will cost. */
import { type Context, Hono } from "hono";
import { streamSSE } from "hono/streaming";
import { asRecord, cutText, oneOf } from "../../../common/normalise.ts";
import { CHAT_MODES } from "../../../common/vocabulary.ts";
import { isCodedError } from "../../../core/shared/errors.ts";
import { findModel } from "../../models/catalogue.ts";
import { estimateCost, estimateTokens, OUTPUT_TOKENS } from "../../models/estimate.ts";
import { failureCodeOf, type Listener, stageReply } from "../answers.ts";
import { type Body, bodyOf, type CreateFamily, refuse, type SignedIn } from "../family.ts";
import { choiceOf } from "../models.ts";
import { hashToken } from "../tokens.ts";

/** Clients give a stream up after 90 s without an event. */
const HEARTBEAT_MS = 30_000;
/**
 * Turns the answer's token allowance into the waiting time that an estimate reports; it has no
 * part in any price.
 */
const TOKENS_PER_SECOND = 50;

/**
 * An event ends at its empty line, so both line breaks at the end have to stay. JSON.stringify
 * escapes line breaks inside the texts, which keeps the data on a single line whatever an answer
 * contains.
 */
const eventText = (data: object, name?: string) =>
  `${name ? `event: ${name}\n` : ""}data: ${JSON.stringify(data)}\n\n`;

/** What the request asks for and no answer here takes into account. */
function ignoredIn({ attachments, prompt_options }: Body): string[] {
  // A missing reasoning counts as "auto" and is not reported. The default covers undefined alone,
  // so an explicit null is listed as ignored.
  const { web_search, top_p, reasoning = "auto" } = asRecord(prompt_options);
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
  // A model comes either as one text or as a record; the record is joined to the form
  // "vendor:modelId" so that choiceOf handles both.
  const choice = choiceOf(typeof model === "string" ? model : `${vendor}:${modelId}`);
  const pricing = choice?.modelId && findModel(choice.vendor, choice.modelId)?.pricing;
  if (!choice?.modelId || !pricing) return { low: null, high: null };
  const member = { connection: { vendor: choice.vendor, credential: "" }, modelId: choice.modelId };
  // The low end prices the input tokens only: 2,000 tokens at 3 dollars per million make 0.006
  // dollars. The high end goes through estimateCost with the chosen mode, where strategy wins over
  // mode and an unknown value counts as "single".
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
  // Cut before counting, so a longer instruction adds nothing beyond 20,000 characters. The other
  // parts are fixed at zero, which makes the total equal to this number.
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

const createOrchestrateRoutes: CreateFamily = ({ answers, spending, tokens, now, log }) => {
  const signedIn = new Hono<SignedIn>();
  // One set of send functions for each trace, one function for each open trace connection. Turns
  // write to it through tell, and the trace route adds and removes its own entry.
  const watchers = new Map<string, Set<(event: string) => void>>();
  // The account id comes first, so two accounts that use the same session id do not hear each
  // other's stages. The turn and the trace route must build the key the same way to meet.
  const traceOf = (accountId: string, session: unknown) => `${accountId} ${cutText(session, 128)}`;

  /** Over a limit the turn is refused, or waits for the owner's word where that may be given. */
  function confirmationFor(accountId: string, question: ReturnType<typeof answers.read>, body: Body) {
    const expected = answers.expectedCost(question);
    const exceeded = spending.exceeded(accountId, expected);
    if (!exceeded) return undefined;
    // Only the limit for a single message can be confirmed, and only while on_limit is not
    // "block". Any other exceeded limit ends the request here with a 402.
    if (exceeded !== "per_message" || spending.current(accountId).on_limit === "block")
      throw refuse(402, "cost_cap_exceeded", "This message goes over your spending limit.");
    // The hash ties the confirmation to the wording of the prompt: with a changed prompt the given
    // token no longer matches and a new confirmation is asked for.
    const request = hashToken(question.prompt);
    const given = tokens.read<{ request: string }>("expense", body.confirm_token);
    if (given && given !== "expired" && given.request === request) {
      // Spent before the turn runs, so one confirmation pays for one turn, even if that turn then
      // fails.
      tokens.spend(String(body.confirm_token));
      return undefined;
    }
    // The estimate is rounded up to a hundredth of a cent: 0.01234 dollars become 123.4, then 124,
    // then 1.24 cents.
    return {
      type: "confirmation_required",
      estimated_cost_cents: Math.ceil(expected * 10_000) / 100,
      confirm_token: tokens.issue("expense", { request }, { minutes: 10, accountId }),
      cached_match_available: false,
    };
  }

  // Runs a turn and passes its text on as it arrives. The response has already begun by the time
  // run can fail, so a failure is sent as an event and not as a status.
  function streamed(c: Context, run: (listener: Listener) => ReturnType<typeof answers.answer>) {
    return streamSSE(c, async (stream) => {
      // A client that leaves aborts this signal, which run hands to the answer as its listener's
      // signal.
      const gone = new AbortController();
      stream.onAbort(() => gone.abort());
      const heartbeat = setInterval(() => void stream.write(eventText({})), HEARTBEAT_MS);
      // Keeps what was streamed, so that it can be compared with the finished answer.
      let written = "";
      try {
        const { answer, ...result } = await run({
          signal: gone.signal,
          onText(text) {
            written += text;
            void stream.write(eventText({ text }));
          },
        });
        // An answer that called onText with no text still reaches the client, as one single text
        // event.
        if (written === "") await stream.write(eventText({ text: answer }));
        // The last event repeats the answer only where it differs from the streamed text, so that
        // the client can replace what it shows. If "Hel" was streamed and the answer is "Hello",
        // the event carries "Hello"; if both are equal, it is left out.
        await stream.write(
          eventText({ done: true, ...(written && written !== answer ? { ...result, answer } : result) }),
        );
      } catch (failure) {
        if (!gone.signal.aborted) await stream.write(eventText({ error: failureCodeOf(failure) }));
      } finally {
        // Without this the timer would go on writing to a finished stream.
        clearInterval(heartbeat);
      }
    });
  }

  signedIn.post("/v1/orchestrate", async (c) => {
    const body = await bodyOf(c);
    const { id } = c.var.account;
    const question = answers.read(id, body);
    const confirmation = confirmationFor(id, question, body);
    // Asking for a confirmation is a normal JSON reply, also for a client that wanted a stream; no
    // answer has been started yet.
    if (confirmation) return c.json(confirmation);
    const ignored = ignoredIn(body);
    // Has to be set before the stream starts, because headers leave ahead of the body. With a file
    // and top_p the value is "param_ignored:attachments,top_p".
    if (ignored.length > 0) c.header("X-DW-Mode-Warnings", `param_ignored:${ignored.join(",")}`);

    const trace = traceOf(id, body.session_id);
    // Looks the watchers up anew for each event, so a trace opened in the middle of a turn gets
    // the stages from then on; earlier ones are not repeated.
    const tell = (event: string) => {
      for (const send of watchers.get(trace) ?? []) send(event);
    };
    // Both kinds of reply use this one run. A failure is logged and thrown again for the caller to
    // report, and the close event goes to the watchers after success and failure alike.
    const run = (listener: Listener) =>
      answers
        .answer(id, question, body.verify_level, {
          ...listener,
          onStage: (stage) => tell(eventText({ ...stageReply(stage), ts: now() }, "stage")),
        })
        .catch((failure) => {
          log(`A question got no answer: ${isCodedError(failure) ? failure.code : failure}`);
          throw failure;
        })
        .finally(() => tell(eventText({}, "close")));
    // A request that carries a confirm_token gets its answer in one piece, even if it asks for a
    // stream.
    if (body.stream === true && body.confirm_token === undefined) return streamed(c, run);
    try {
      return c.json(await run({ signal: c.req.raw.signal }));
    } catch (failure) {
      const code = failureCodeOf(failure);
      throw refuse(502, code, failure instanceof Error ? failure.message : code);
    }
  });

  signedIn.get("/v1/orchestrate/trace/:session", (c) =>
    streamSSE(c, async (stream) => {
      const trace = traceOf(c.var.account.id, c.req.param("session"));
      const listeners = watchers.get(trace) ?? new Set();
      watchers.set(trace, listeners);
      const heartbeat = setInterval(() => void stream.write(":\n\n"), HEARTBEAT_MS);
      // Declared outside the promise so that the same function can be taken out of the set
      // afterwards.
      let send = (_event: string) => {};
      // The stream ends when this callback returns, so the promise holds it open until the turn
      // closes or the client leaves.
      await new Promise<void>((resolve) => {
        send = (event) => {
          void stream.write(event);
          // Relies on eventText putting the event's name first; with another order the trace would
          // not notice the end of a turn.
          if (event.startsWith("event: close")) resolve();
        };
        listeners.add(send);
        stream.onAbort(resolve);
      });
      clearInterval(heartbeat);
      listeners.delete(send);
      // The last watcher removes the entry, otherwise the map would keep an empty set for each
      // session ever traced.
      if (listeners.size === 0) watchers.delete(trace);
    }),
  );

  signedIn.post("/v1/orchestrate/estimate", async (c) => {
    const body = await bodyOf(c);
    // The body decides between three replies: include_injection asks for the tokens in front of
    // the question, strategy_id for cents and seconds, and everything else gets dollars with a
    // limit check.
    if (body.include_injection !== undefined) return c.json({ injected: injectedBy(body) });
    const prompt = cutText(body.prompt ?? body.input, 400_000);
    const input_tokens = estimateTokens(prompt.length);
    const { low, high } = priceRange(body, prompt);
    // Rounded outwards to whole cents: 0.004 dollars become 0 at the low end and 0.012 become 2 at
    // the high end. A model without a known price shows 0 here, but null in the reply below.
    if (body.strategy_id !== undefined)
      return c.json({
        low_cents: Math.floor((low ?? 0) * 100),
        high_cents: Math.ceil((high ?? 0) * 100),
        expected_wall_seconds: Math.ceil(OUTPUT_TOKENS / TOKENS_PER_SECOND),
        input_tokens,
      });
    // An unknown price is checked as a cost of 0, so only what the account has already used can
    // count against it.
    const exceeded = spending.exceeded(c.var.account.id, high ?? 0);
    return c.json({
      input_tokens,
      max_output_tokens: OUTPUT_TOKENS,
      cost_low_usd: low,
      cost_high_usd: high,
      limit_check: { ok: !exceeded, ...(exceeded && { exceeded }) },
    });
  });

  return { signedIn };
};
export default createOrchestrateRoutes;
