/**
 * The gateway: programs that were written for one vendor ask here, with an API key, and the account's keys,
 * rules, redaction and budgets hold. A vendor that speaks the program's own dialect gets the request as it came.
 */
import type { Context } from "hono";
import {
  ANSWERING_MODEL_HEADER,
  COST_CONFIRMED_HEADER,
  gatewayApi,
  PROJECT_HEADER,
} from "#common/api/gateway.ts";
import { asRecord } from "#common/normalise.ts";
import { messageOf } from "#node/errors.ts";
import { modelOf } from "#node/models/askModels.ts";
import { chooseFetch } from "#node/vendors/call.ts";
import { estimateTokens } from "#node/vendors/catalogue.ts";
import { lengthOfFiles } from "#node/vendors/readableMessages.ts";
import { isWebPage, readWebPage } from "#node/vendors/replies.ts";
import { REFUSES_STREAM, sendRequest } from "#node/vendors/send.ts";
import { createBodies } from "../../bodies.ts";
import { notFound, refuse } from "../../errors.ts";
import { guessDialect } from "../../guards.ts";
import { defineRoutes } from "../../routes.ts";
import type { Account } from "../../services/accounts.ts";
import { readProgramMode } from "../../services/assistant/callers.ts";
import { createKeys, type VendorKey } from "../../services/assistant/keys.ts";
import { createLastingPlaceholders } from "../../services/assistant/lastingPlaceholders.ts";
import { describeModel, writeModelList } from "../../services/assistant/modelLists.ts";
import {
  AUTO_MODEL,
  isKnownName,
  listModelNames,
  type NamedModel,
  readModelName,
  readVectorModelName,
} from "../../services/assistant/modelNames.ts";
import { isFree, type KeyedCandidate, pinOf } from "../../services/assistant/models.ts";
import { createRelay, type Relay } from "../../services/assistant/relay.ts";
import { createVendorLists } from "../../services/assistant/vendorModels.ts";
import { createApiKeys } from "../../services/auth/apiKeys.ts";
import type { Session } from "../../services/auth/sessions.ts";
import { LOCAL_VENDOR } from "../../services/conversations/localConversations.ts";
import { createProgramTurns } from "../../services/conversations/programTurns.ts";
import { createPreferences } from "../../services/preferences.ts";
import { createProjects } from "../../services/projects.ts";
import { createWayOut } from "../../services/wayOut.ts";
import { createAnswerRecord, passAnswer, translateAnswer } from "./answers.ts";
import { createContinuations } from "./continuations.ts";
import { isNewerForm, writeChatBody } from "./dialects/chatFromResponses.ts";
import type { Question as AskedQuestion, Json } from "./dialects/dialect.ts";
import {
  GOOGLE_EMBEDDINGS,
  passEmbeddings,
  writeEmbeddingRequest,
  writeTokensAsTexts,
} from "./embeddings.ts";
import { keepFilesHere } from "./filesKeptHere.ts";
import { FORMS, findServing } from "./forms.ts";
import { markLongNumbers } from "./longNumbers.ts";
import { createNewerForm } from "./newerForm.ts";
import { admitPlaceholders } from "./openSchemas.ts";
import { answerInTime } from "./patience.ts";
import { explainFailedRequest, explainRefusal } from "./refusedByVendor.ts";
import { createRefusedSettings } from "./refusedSettings.ts";
import { findMediaFiles, findPrompt, readAnswerCount, readConversation } from "./texts.ts";
import { tellRedirects } from "./toldRules.ts";
import {
  adjustBody,
  type Form,
  leaveOutCharged,
  passRequest,
  speaks,
  translateRequest,
} from "./vendorRequest.ts";

interface Caller {
  readonly accountId: string;
  readonly program: string;
}

interface Question extends Caller {
  readonly form: Form;
  readonly raw: string;
  readonly body: Json;
  readonly model: unknown;
  readonly isStream: boolean;
  readonly signal: AbortSignal;
  readonly c: Context;
  /** The models that the vendor has refused for it so far, as it no longer has them. */
  readonly refusedModels?: readonly string[];
  /** Who could not answer it at all. */
  readonly refusedVendors?: readonly string[];
  /** The vendor gives this account no stream, so the program's is written from the whole answer. */
  readonly isAskedWhole?: boolean;
}

/** How many models are asked in each other's place: what a vendor refuses of all of them is the request. */
const MOST_REFUSED = 8;
/** Each piece of an answer is searched for all of them. */
const LONGEST_STOP_WORDS = 10_000;

/** Where a server of one's own should answer, something else may stand. */
async function refuseWebPage({ connection }: KeyedCandidate, reply: Response): Promise<void> {
  if (!reply.ok || !isWebPage(reply)) return;
  const { message } = await readWebPage(connection.vendor, reply);
  throw refuse(502, "provider_unavailable", message);
}

export default defineRoutes(gatewayApi, ({ config, log, use }) => {
  const { fetchNamed } = use(createWayOut);
  const lists = use(createVendorLists);
  const chooseWay = ({ connection }: KeyedCandidate) =>
    chooseFetch(connection, { origins: config.vendorOrigins, fetchNamed });
  const [keys, relays, preferences] = [use(createKeys), use(createRelay), use(createPreferences)];
  const projects = use(createProjects);
  const [apiKeys, keepProgramTurn] = [use(createApiKeys), use(createProgramTurns)];
  const bodies = use(createBodies);
  const refusedSettings = createRefusedSettings();
  const newerForm = createNewerForm();
  const continuations = createContinuations();
  const lastingPlaceholders = use(createLastingPlaceholders);

  /** A program may ask before any page has had the vendors and this computer say what they have. */
  async function findKeys(accountId: string, model?: string): Promise<VendorKey[]> {
    // It may mean the answer model on this computer.
    if (model === AUTO_MODEL) await keys.findLocalModels();
    const known = keys.resolve({ accountId });
    if (model !== undefined && isKnownName(model, known)) return known;
    await Promise.all([keys.findLocalModels(), keys.askVendors({ accountId })]);
    return keys.resolve({ accountId });
  }

  async function openRequest(
    {
      accountId,
      program,
      form,
      raw,
      body,
      model,
      signal,
      c,
      refusedModels = [],
      refusedVendors = [],
    }: Question,
    { wantsVectors = false, isOnlyCounted = false } = {},
  ) {
    if (typeof model !== "string" || model === "")
      throw refuse(400, "invalid_request", '"model" is missing.');
    const { passed } = FORMS[form];
    const privacyMode = readProgramMode(c, preferences.get(accountId));
    const sent = privacyMode === "private" ? keepFilesHere(raw, body, passed) : raw;
    const mediaFiles = findMediaFiles(sent, body, passed);
    let hidden = { json: sent, length: 0 };
    const continuation = continuations.open(accountId, form, body);
    const reached = await findKeys(accountId, model);
    const projectId = c.req.header(PROJECT_HEADER);
    const relay = await relays.open(
      {
        accountId,
        signal,
        program,
        purpose: "gateway",
        conversationId: undefined,
        // One that was left or deleted meanwhile is none.
        projectId: projectId && projects.find(accountId, projectId)?.id,
        prompt: findPrompt(body, passed),
        mediaFiles,
        requestLength: sent.length,
        pin: wantsVectors
          ? readVectorModelName(model, reached, form === "generate" ? "google" : "openai")
          : readModelName(model, reached),
        privacyMode,
        refusedModels,
        refusedVendors,
        wantsVectors,
        isOnlyCounted,
        answerCount: readAnswerCount(body),
        // A program can't agree in its user's place.
        isCostConfirmed: program === "" && c.req.header(COST_CONFIRMED_HEADER) === "yes",
      },
      async (screen) => {
        // A program may write into a file what it has read in the user's memory.
        screen.resume(lastingPlaceholders.findIn(accountId, sent));
        continuation.resume(screen, sent);
        hidden = await screen.hideRequest(sent, passed.conversation);
        return hidden.length;
      },
      findServing(form, body),
    );
    const length = hidden.length + lengthOfFiles(mediaFiles);
    return { relay, hidden: { ...hidden, length }, continuation };
  }

  function openRecord(
    { screen, candidate, mustBeSaved }: Relay,
    { accountId, program, form, body }: Question,
  ) {
    // The window uploads its chats itself, each into its project. A copy in none would answer the questions of all.
    if (!mustBeSaved || program === "") return undefined;
    const messages = readConversation(body, FORMS[form].passed);
    const model = { vendor: candidate.connection.vendor, model: candidate.modelId };
    return createAnswerRecord((answer) => {
      try {
        keepProgramTurn({ accountId, program, messages, answer: screen.reveal(answer), ...model });
      } catch (failure) {
        log(`A program's conversation could not be saved: ${messageOf(failure)}`);
      }
    });
  }

  /** What a program asks of a vendor that does not take its request as it came. */
  function readAsked({ maxTokens }: Relay, { form }: Question, json: string): AskedQuestion {
    const { client } = FORMS[form];
    if (!client)
      throw refuse(
        400,
        "not_supported",
        "This address only passes requests on to OpenAI's models. Pick one of them, or use /v1/chat/completions.",
      );
    const read = client.readQuestion(asRecord(JSON.parse(markLongNumbers(json))));
    // Games write each text that they leave out as an empty one. Every answer would end before its first word.
    const asked = { ...read, stop: read.stop.filter(Boolean) };
    if (JSON.stringify(asked.stop).length > LONGEST_STOP_WORDS)
      throw refuse(400, "invalid_request", "These are too many stop words.");
    return maxTokens ? { ...asked, maxTokens: Math.min(maxTokens, asked.maxTokens ?? maxTokens) } : asked;
  }

  async function answer(question: Question): Promise<Response> {
    const stopping = new AbortController();
    const answering = openRequest(question).then((opened) => askVendor(question, opened, stopping));
    if (!question.isStream) return answering;
    return answerInTime(question.form, answering, () => stopping.abort());
  }

  async function askVendor(
    question: Question,
    { relay, hidden, continuation }: Awaited<ReturnType<typeof openRequest>>,
    stopping: AbortController,
  ): Promise<Response> {
    const { form, body, isStream, isAskedWhole = false, c } = question;
    const { candidate, maxTokens } = relay;
    const needsNewerForm = newerForm.isNeededBy(candidate, question);
    const isPassed = speaks(candidate, form, body) && !needsNewerForm && !isAskedWhole;
    const { client } = FORMS[form];
    const stop = () => stopping.abort();
    relay.signal.addEventListener("abort", stop, { once: true });
    if (relay.signal.aborted) stop();
    let response: Response;
    let sentLength = 0;
    let translated: Parameters<typeof translateAnswer>[2] | undefined;
    try {
      if (relay.screen.policies.mayChangeAnswer && readAnswerCount(body) > 1)
        throw refuse(400, "not_supported", "One of your rules checks answers. Ask for one at a time.");
      const protocol = needsNewerForm ? ("responses" as const) : undefined;
      const to = { candidate, isStream: isStream && !isAskedWhole, origins: config.vendorOrigins, protocol };
      let request: ReturnType<typeof passRequest>;
      const told = await tellRedirects(hidden.json, form, relay.screen);
      const json = admitPlaceholders(told, form, relay.screen);
      const isOwnMoney = keys.paysFor(question.accountId, candidate.connection);
      if (isPassed)
        request = passRequest(to, {
          body: adjustBody(isOwnMoney ? json : leaveOutCharged(json, body), form, body, candidate, maxTokens),
          headers: c.req.raw.headers,
          operation: form === "responses" ? "responses" : undefined,
        });
      else {
        const asked = readAsked(relay, question, json);
        const settings = isOwnMoney ? body : { ...body, service_tier: undefined };
        request = translateRequest(to, asked, { form, body: settings });
        translated = { question: asked, protocol: request.protocol };
      }
      const options = { fetch: chooseWay(candidate), signal: stopping.signal };
      if (!stopping.signal.aborted) sentLength = hidden.length;
      const name = `${question.accountId} ${pinOf(modelOf(candidate))}`;
      response = await refusedSettings.ask(name, request.body, async (sent) => {
        const reply = await sendRequest({ ...request, body: sent }, options);
        await refuseWebPage(candidate, reply);
        await newerForm.listen(candidate, question, reply);
        return reply;
      });
    } catch (failure) {
      throw explainFailedRequest(relay, failure, sentLength);
    }
    if (!response.ok && client && !needsNewerForm && newerForm.isNeededBy(candidate, question))
      return askVendor(question, { relay, hidden, continuation }, stopping);
    const mayAskWhole = !response.ok && client && isStream && !isAskedWhole;
    if (mayAskWhole && REFUSES_STREAM.test(await response.clone().text()))
      return askVendor({ ...question, isAskedWhole: true }, { relay, hidden, continuation }, stopping);
    if (!response.ok) {
      const refusal = await explainRefusal(relay, form, response, isPassed);
      const { isModelGone, isBarred, isNotFree, isKeyDead } = refusal;
      // Some refusals repeat the program's own words. On a key that others use too, the vendor's list has to agree.
      if (isModelGone && !isBarred)
        await lists.forgetModel(candidate.connection, candidate.modelId, {
          isCertain: candidate.connection.source === "own",
        });
      const isAuto = question.model === AUTO_MODEL;
      // The service chooses a free model only for who has chosen it, and nobody who costs something takes its place.
      const mayStandIn = isAuto && !isFree(modelOf(candidate));
      // Whoever has named a maker's model may want no other maker to read the question.
      if ((isModelGone && (isAuto || !isBarred)) || (isNotFree && mayStandIn))
        return (await askNext(question, candidate, stopping)) || refusal.reply;
      return (isKeyDead && mayStandIn && (await askStandIn(question, candidate, stopping))) || refusal.reply;
    }
    const record = openRecord(relay, question);
    const onId = (answerId: string) => continuation.keep(relay.screen, answerId);
    const onPart = (json: string) => continuation.keepThought(relay.screen, json);
    const heard = { response, record, onId, onPart, stop };
    const exchange = { relay, form, body, isStream, sentLength: hidden.length, ...heard };
    const answer = await (client && translated
      ? translateAnswer(exchange, client, translated)
      : passAnswer(exchange)
    ).catch((failure) => {
      throw explainFailedRequest(relay, failure, hidden.length);
    });
    // The window shows who has answered where the service chose the model.
    answer.headers.set(ANSWERING_MODEL_HEADER, pinOf(modelOf(candidate)));
    return answer;
  }

  /** The next model answers for one that is refused; undefined where there is none. */
  async function askNext(asked: Question, { modelId }: KeyedCandidate, stopping: AbortController) {
    const question = { ...asked, refusedModels: [...(asked.refusedModels ?? []), modelId] };
    if (question.refusedModels.length > MOST_REFUSED) return undefined;
    const opened = await openRequest(question).catch(() => undefined);
    if (opened && !question.refusedModels.includes(opened.relay.candidate.modelId))
      return askVendor(question, opened, stopping);
    opened?.relay.finish();
    return undefined;
  }

  /**
   * Another vendor's model answers where somebody else's key fails. Where none does, the program reads the first refusal: a
   * stand-in's, such as of a long conversation, would mislead it.
   */
  async function askStandIn(asked: Question, candidate: KeyedCandidate, stopping: AbortController) {
    const { refusedVendors = [] } = asked;
    // A small model on the service's computer is no stand-in for a vendor's.
    const question = {
      ...asked,
      refusedVendors: [...refusedVendors, candidate.connection.vendor, LOCAL_VENDOR],
    };
    const answer = await askNext(question, candidate, stopping).catch(() => undefined);
    return answer?.ok ? answer : undefined;
  }

  /** Free of charge, so nothing is booked. A vendor of another dialect is not asked: it would count other words. */
  async function countTokens(question: Question): Promise<number> {
    const { form, body, c } = question;
    const { relay, hidden } = await openRequest(question, { isOnlyCounted: true });
    const { candidate, signal } = relay;
    relay.finish();
    if (speaks(candidate, form, body)) {
      const request = passRequest(
        { candidate, isStream: false, origins: config.vendorOrigins },
        {
          body: adjustBody(hidden.json, form, body, candidate, undefined),
          headers: c.req.raw.headers,
          operation: "count",
        },
      );
      const response = await sendRequest(request, { fetch: chooseWay(candidate), signal }).catch(
        () => undefined,
      );
      const { input_tokens, totalTokens } = asRecord(response?.ok && (await response.json()));
      const counted = input_tokens ?? totalTokens;
      if (typeof counted === "number") return counted;
    }
    return estimateTokens(hidden.length);
  }

  /** `action` is the end of the address in Google's form. */
  async function embed(asked: Question, action?: string): Promise<Response> {
    const question = await writeTokensAsTexts(asked);
    const { relay, hidden } = await openRequest(question, { wantsVectors: true });
    const { candidate, signal } = relay;
    let response: Response;
    try {
      const origin = config.vendorOrigins[candidate.connection.vendor];
      const json = lastingPlaceholders.write(asked.accountId, hidden.json, relay.screen);
      const request = writeEmbeddingRequest(candidate, { json, action, origin });
      response = await sendRequest(request, { fetch: chooseWay(candidate), signal });
      await refuseWebPage(candidate, response);
      if (response.ok) return passEmbeddings(relay, response, hidden.length);
    } catch (failure) {
      throw explainFailedRequest(relay, failure);
    }
    return (await explainRefusal(relay, question.form, response, true)).reply;
  }

  async function readQuestion(caller: Caller, form: Form, signal: AbortSignal, c: Context) {
    const isGoogles = form === "generate";
    const { json: sent, value } = await bodies.receiveQuestion(c, caller.accountId, isGoogles);
    const given = asRecord(value);
    const isOther = c.req.path.endsWith("/chat/completions") && isNewerForm(given);
    const body = isOther ? writeChatBody(given) : given;
    const raw = isOther ? JSON.stringify(body) : sent;
    return { ...caller, form, raw, body, model: body.model, isStream: body.stream === true, signal, c };
  }

  async function answerGoogle(caller: Caller, call: string, signal: AbortSignal, c: Context) {
    const [, model, action] = /^(.*):(\w+)$/.exec(call) ?? [];
    const question = { ...(await readQuestion(caller, "generate", signal, c)), model, isStream: false };
    if (action === "countTokens") return c.json({ totalTokens: await countTokens(question) });
    if (action === "generateContent") return answer(question);
    if (action && GOOGLE_EMBEDDINGS.includes(action)) return embed(question, action);
    if (action !== "streamGenerateContent") throw notFound(`The service offers no "${action ?? call}".`);
    if (c.req.query("alt") === "sse") return answer({ ...question, isStream: true });
    // Without "alt=sse" a stream is one list, which may as well hold one reply.
    const response = await answer(question);
    return response.ok ? c.json([await response.json()]) : response;
  }

  const listNames = async (accountId: string) => listModelNames(await findKeys(accountId));
  async function findModel(accountId: string, name: string): Promise<NamedModel> {
    const model = (await listNames(accountId)).find(({ id }) => id === name);
    if (!model) throw notFound(`The service knows no model "${name}".`);
    return model;
  }

  const answerByBody = async (...given: Parameters<typeof readQuestion>) =>
    answer(await readQuestion(...given));

  const callerOf = (account: Account, session: Session): Caller => ({
    accountId: account.id,
    program: apiKeys.findProgram(session)?.name ?? "",
  });

  return {
    "POST /v1/chat/completions": ({ account, session, signal, c }) =>
      answerByBody(callerOf(account, session), "chat", signal, c),
    "POST /v1/responses": ({ account, session, signal, c }) =>
      answerByBody(callerOf(account, session), "responses", signal, c),
    "POST /v1/embeddings": async ({ account, session, signal, c }) =>
      embed(await readQuestion(callerOf(account, session), "chat", signal, c)),
    "POST /v1/messages": ({ account, session, signal, c }) =>
      answerByBody(callerOf(account, session), "messages", signal, c),
    "POST /v1/messages/count_tokens": async ({ account, session, signal, c }) =>
      c.json({
        input_tokens: await countTokens(
          await readQuestion(callerOf(account, session), "messages", signal, c),
        ),
      }),
    "GET /v1beta/models": async ({ account, c }) =>
      c.json(writeModelList("google", await listNames(account.id))),
    "GET /v1beta/models/:name...": async ({ account, params, c }) =>
      c.json(describeModel("google", await findModel(account.id, params.name))),
    "GET /v1/models/:name...": async ({ account, params, c }) =>
      c.json(describeModel(guessDialect(c), await findModel(account.id, params.name))),
    "POST /v1beta/models/:call...": ({ account, session, params, signal, c }) =>
      answerGoogle(callerOf(account, session), params.call, signal, c),
  };
});
