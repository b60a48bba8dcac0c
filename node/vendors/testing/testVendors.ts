/** For tests and sample data: a local server for each vendor, which answers, refuses and streams in its protocol. */
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { createServer as createTlsServer } from "node:https";
import type { AddressInfo } from "node:net";
import { setTimeout as delay } from "node:timers/promises";
import { asRecord } from "#common/normalise.ts";
import { VENDOR_IDS, type VendorId } from "#common/vendors.ts";
import { VENDORS } from "../vendors.ts";
import { type Answer, answerByPrompt, type ReceivedQuestion, type ScriptedAnswer } from "./answerByPrompt.ts";
import { answerEmbedding, isForEmbeddings } from "./embeddings.ts";
import { createLiveModels, findListing, isListPublic, listModels } from "./modelLists.ts";
import { PROTOCOLS, protocolAt, type Reply, TEST_KEY } from "./protocols.ts";
import { findRefusal, type Refusal, refuseKey } from "./refusals.ts";

export { type Answer, type ReceivedQuestion, TEST_KEY };

/** What the servers say of every text that they are asked to count. */
export const COUNTED_TOKENS = 42;

export type TestVendors = Awaited<ReturnType<typeof startTestVendors>>;

export interface SampleLocalModel {
  readonly name: string;
  /** "completion" when left out. */
  readonly capabilities?: readonly string[];
  readonly contextLength?: number;
  /** Of a model that answers in a cloud. */
  readonly remoteHost?: string;
}

const toTag = ({ name, remoteHost, ...rest }: SampleLocalModel) => ({
  name,
  model: name,
  digest: JSON.stringify(rest),
  ...(remoteHost && { remote_host: remoteHost, remote_model: name }),
});

const describeSample = ({ capabilities = ["completion"], contextLength = 40_960 }: SampleLocalModel) => ({
  capabilities,
  model_info: { "general.architecture": "sample", "sample.context_length": contextLength },
});

const MOST_PIECES = 5_000;

/** Stands in the question by which the service's memory learns from a rested chat. */
const LEARNING = "what a user has stated about themselves";

const sendJson = (response: ServerResponse, status: number, body: unknown) =>
  void response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(body));

const sendRefusal = (response: ServerResponse, { status, body }: Refusal) => sendJson(response, status, body);

async function sendPieces(response: ServerResponse, contentType: string, pieces: readonly string[]) {
  response.writeHead(200, { "content-type": contentType });
  for (const piece of pieces) await new Promise((resolve) => response.write(piece, resolve));
  response.end();
}

/** Word by word, as far as that would not make a very long text slow. */
function splitText(text: string): string[] {
  const words = text.split(/(?<= )/);
  const size = Math.ceil(words.length / MOST_PIECES);
  return words.flatMap((_, at) => (at % size === 0 ? words.slice(at, at + size).join("") : []));
}

/** Some 2,000 tokens. */
const UNASKED_LENGTH = 8_000;

/** Fireworks writes no long answer unless the question has a limit. */
function cutUnasked({ vendor, body }: ReceivedQuestion, answer: ScriptedAnswer): ScriptedAnswer {
  const { text } = answer;
  const isCut =
    vendor === "fireworks" && !body.max_tokens && typeof text === "string" && text.length > UNASKED_LENGTH;
  return isCut ? { ...answer, text: text.slice(0, UNASKED_LENGTH), ending: "length" } : answer;
}

async function sendAnswer(response: ServerResponse, question: ReceivedQuestion, scripted: ScriptedAnswer) {
  const answer = cutUnasked(question, scripted);
  const { text, ending = "complete", inputTokens = 1_000, outputTokens = 100, pieceDelayMs, extra } = answer;
  const protocol = PROTOCOLS[question.protocol];
  const isUnfinished = ending === "stall" || ending === "break" || ending === "eof";
  const stop = isUnfinished ? "complete" : ending;
  const reply: Reply = { model: question.model, call: answer.call, stop, inputTokens, outputTokens };
  const pieces = typeof text === "string" ? splitText(text) : text;
  const write = (chunk: string) => new Promise((resolve) => response.write(chunk, resolve));
  const isBare = question.protocol === "ollama";
  const send = (event: { type?: unknown }) =>
    write(
      isBare
        ? `${JSON.stringify(event)}\n`
        : `${event.type ? `event: ${event.type}\r\n` : ""}data: ${JSON.stringify(event)}\r\n\r\n`,
    );

  if (question.stream) {
    response.writeHead(200, { "content-type": isBare ? "application/x-ndjson" : "text/event-stream" });
    for (const event of protocol.openingEvents?.(reply) ?? []) await send(event);
    for (const piece of pieces) {
      if (pieceDelayMs) await delay(pieceDelayMs);
      if (response.destroyed) return;
      await send(protocol.textEvent(piece, reply));
    }
    for (const event of (answer.call && protocol.callEvents?.(answer.call, reply)) ?? []) await send(event);
    for (const event of answer.events ?? []) await send(event);
    await answer.holdUntil;
    if (!isUnfinished) {
      for (const event of protocol.closingEvents(reply)) await send({ ...event, ...extra });
      if (question.protocol === "openai") await write("data: [DONE]\n\n");
    }
  } else {
    if (pieceDelayMs) await delay(pieceDelayMs * pieces.length);
    await answer.holdUntil;
    const whole = JSON.stringify({ ...protocol.whole(pieces.join(""), reply), ...extra });
    response.writeHead(200, { "content-type": "application/json" });
    await write(isUnfinished ? whole.slice(0, whole.length / 2) : whole);
  }
  if (ending === "break") response.socket?.end();
  else if (ending !== "stall") response.end();
}

/**
 * `answer` decides what each question gets, by default from words in the prompt; what was asked stands in
 * `questions`. With a certificate for 127.0.0.1 the server speaks https.
 */
export async function startTestVendors(
  answer: (question: ReceivedQuestion) => Answer | Promise<Answer> = answerByPrompt,
  certificate?: { key: string; cert: string },
) {
  const questions: ReceivedQuestion[] = [];
  const learning: ReceivedQuestion[] = [];
  let answerLearning: (question: ReceivedQuestion) => Answer = () => "";
  const scripted: Answer[] = [];
  const localModels: SampleLocalModel[] = [];
  const liveModels = createLiveModels();
  const listings: VendorId[] = [];
  const waiting: ((question: ReceivedQuestion) => void)[] = [];

  async function serve(vendor: VendorId, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = new URL(request.url ?? "", "http://localhost");
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk);
    if (url.pathname === "/api/tags") return sendJson(response, 200, { models: localModels.map(toTag) });
    if (url.pathname === "/api/show") {
      const { model } = asRecord(JSON.parse(Buffer.concat(chunks).toString()));
      const found = localModels.find(({ name }) => name === model);
      return found
        ? sendJson(response, 200, describeSample(found))
        : sendJson(response, 404, { error: `model '${model}' not found` });
    }
    const listed = findListing(vendor, request.method, url);
    const isEmbedding = isForEmbeddings(vendor, url);
    const protocol = listed || isEmbedding ? VENDORS[vendor].protocol : protocolAt(vendor, url);
    if (!protocol) return sendJson(response, 404, { error: { message: "no such address" } });
    const key = String(PROTOCOLS[VENDORS[vendor].protocol].readKey(request.headers));
    const needsKey = !(listed && isListPublic(listed));
    if (needsKey && !key.startsWith(TEST_KEY)) return sendRefusal(response, refuseKey(vendor));
    if (listed) {
      listings.push(listed);
      return sendJson(response, 200, listModels(listed, liveModels, url));
    }
    const raw = Buffer.concat(chunks).toString();
    const body = asRecord(JSON.parse(raw));
    if (isEmbedding) {
      const read = { model: String(body.model ?? ""), prompt: "", system: "", turns: [], files: [] };
      const outcome = Promise.resolve("answered" as const);
      questions.push({ vendor, protocol, ...read, key, stream: false, raw, body, outcome });
      return sendRefusal(response, answerEmbedding(vendor, url, body));
    }
    const read = PROTOCOLS[protocol].read(body, url);
    const isCount = /count_?tokens$/i.test(url.pathname);
    const asked = { vendor, protocol, url, body, files: read.files, model: String(body.model ?? read.model) };
    const refusal = findRefusal({ ...asked, isCount }, liveModels, localModels);
    if (refusal) return sendRefusal(response, refusal);
    if (isCount)
      return sendJson(response, 200, { input_tokens: COUNTED_TOKENS, totalTokens: COUNTED_TOKENS });

    const outcome = new Promise<"answered" | "aborted">((resolve) =>
      response.once("close", () => resolve(response.writableEnded ? "answered" : "aborted")),
    );
    // Ollama streams unless it is told not to.
    const stream =
      body.stream === true || (protocol === "ollama" && body.stream !== false) || url.searchParams.has("alt");
    const question = { vendor, protocol, ...read, key, stream, raw, body, outcome };
    // It comes a minute after a chat, in the midst of whatever a test does then.
    const isLearning = raw.includes(LEARNING);
    (isLearning ? learning : questions).push(question);
    if (!isLearning) for (const resolve of waiting.splice(0)) resolve(question);

    const given = isLearning ? answerLearning(question) : (scripted.shift() ?? (await answer(question)));
    if (typeof given === "string") return sendAnswer(response, question, { text: given });
    if ("status" in given) {
      // A failure without headers lasts. Otherwise the same question would come again, and take the next answer.
      const headers = given.headers ?? { "x-should-retry": "false" };
      for (const [name, value] of Object.entries(headers)) response.setHeader(name, value);
      return sendJson(response, given.status, given.body ?? {});
    }
    if ("pieces" in given) return sendPieces(response, given.contentType, given.pieces);
    return sendAnswer(response, question, given);
  }

  async function listen(vendor: VendorId) {
    const listener = (request: IncomingMessage, response: ServerResponse) => {
      serve(vendor, request, response).catch(() => response.destroy());
    };
    const server = certificate ? createTlsServer(certificate, listener) : createServer(listener);
    // Idle connections are the client's to close. In a busy process this side would close one that was just taken again.
    server.keepAliveTimeout = 0;
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    const { port } = server.address() as AddressInfo;
    return { vendor, server, origin: `${certificate ? "https" : "http"}://127.0.0.1:${port}` };
  }
  const servers = await Promise.all(VENDOR_IDS.map(listen));
  const origins = Object.fromEntries(servers.map(({ vendor, origin }) => [vendor, origin])) as Record<
    VendorId,
    string
  >;
  return {
    questions,
    /** The questions by which memory learns from chats stand apart, and find nothing unless `learn` says what. */
    learning,
    learn: (answer: typeof answerLearning): void => {
      answerLearning = answer;
    },
    /** What the stand-in for Ollama has installed. */
    localModels,
    /** What each vendor's list names and its chat answers. A test can retire a model here, and add one. */
    liveModels,
    /** Whose lists were asked for. */
    listings,
    origins,
    /** Who stands in for which of the vendors' own hosts. */
    hosts: Object.fromEntries(
      VENDOR_IDS.flatMap((id) => (id === "azure" ? [] : [[new URL(VENDORS[id].origin).host, origins[id]]])),
    ) as Record<string, string>,
    /** The next questions get these answers, one each; after them `answer` decides again. */
    answerNext: (...answers: Answer[]) => void scripted.push(...answers),
    /** Resolves when the next question has arrived. Call it before the request that causes it. */
    nextQuestion: () => new Promise<ReceivedQuestion>((resolve) => waiting.push(resolve)),
    /** Forgets the questions and the answers that nobody has taken. */
    reset(): void {
      questions.length = 0;
      learning.length = 0;
      localModels.length = 0;
      listings.length = 0;
      Object.assign(liveModels, createLiveModels());
      scripted.length = 0;
    },
    async stop(): Promise<void> {
      const closings = servers.map(({ server }) => new Promise((resolve) => server.close(resolve)));
      for (const { server } of servers) server.closeAllConnections();
      await Promise.all(closings);
    },
  };
}
