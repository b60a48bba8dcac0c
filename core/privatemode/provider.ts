/**
 * Answers without the cloud service: what the question needs is found and cleaned here, and one request with the
 * user's own key goes to the vendor of their choice.
 */

import { setTimeout as delay } from "node:timers/promises";
import { createStreamRevealer } from "#common/redaction/pseudonyms.ts";
import { type VendorId, vendorLabel } from "#common/vendors.ts";
import { CodedError, isCodedError, noteUse } from "#node/errors.ts";
import { allowUnlockQuestion } from "#node/keystore.ts";
import type { findSuccessor } from "#node/vendors/catalogue.ts";
import { explainNoneLeft, isOffered, passOver, smallModelOf } from "#node/vendors/chatModels.ts";
import type { Message } from "#node/vendors/messages.ts";
import { createPatience, type RunningPatience } from "#node/vendors/patience.ts";
import {
  asksForLess,
  isClosedHere,
  isClosedToKey,
  parseRefusal,
  readErrorReason,
} from "#node/vendors/refusals.ts";
import type { createReplyReader } from "#node/vendors/replies.ts";
import type { VendorQuestion } from "#node/vendors/request.ts";
import { findUsualPause, type SentQuestion, sendQuestion } from "#node/vendors/send.ts";
import { withCutNote } from "#node/vendors/stopReasons.ts";
import type { VendorConnection } from "#node/vendors/vendors.ts";
import type { Payload, Result } from "../bridge/contract.ts";
import type { Provider } from "../bridge/providers.ts";
import { createHiddenDetails } from "../primary-stage/hiddenDetails.ts";
import { listRules, type ShaperOptions, shapeQuestion } from "../primary-stage/shapePrompt.ts";
import type { AnsweredTurn, UnsavedTurn } from "../runtime/history/turnRecord.ts";
import { createLiveAnswers, type LiveAnswer, type LiveAnswers } from "../runtime/models/liveAnswers.ts";
import { currentFetch } from "../shared/currentFetch.ts";
import { type ChoiceStore, createChoiceStore, DEFAULT_CONTEXT, type ProviderChoice } from "./choices.ts";
import type { ProviderKeyring } from "./keyring.ts";
import {
  buildVendorQuestion,
  createFoundModels,
  type FoundModels,
  finishAnswer,
  isProvider,
  PROVIDER_VENDORS,
  unsupportedProvider,
} from "./providers.ts";
import { type BookedCall, priceCall } from "./usageBook.ts";

type Reached = Omit<VendorConnection, "credential">;
type Received = ReturnType<typeof createReplyReader>["received"];

export interface PrivateModeOptions extends ShaperOptions {
  readonly keyring: Pick<ProviderKeyring, "get">;
  /** The process's present fetch, behind which "Local only" and the trace ledger stand. */
  readonly fetchImpl?: typeof fetch;
  readonly found?: FoundModels;
  readonly choices?: ChoiceStore;
  readonly isOnline?: () => boolean;
  /** See `createPatience`. */
  readonly idleTimeoutMs?: number;
  /** Keeps an exchange on this computer, where the window asks for it. */
  readonly record?: (turn: AnsweredTurn) => Promise<UnsavedTurn | undefined>;
  readonly bookCall?: (call: BookedCall) => Promise<void>;
  /** Shared with the other modes, so that the window stops any answer in the same way. */
  readonly liveAnswers?: LiveAnswers;
}

/** The chosen model or what replaces it, else the vendor's quick one. Azure's is whatever its user has deployed. */
async function findModelId(connection: Reached, model: string | undefined): Promise<string> {
  const { vendor, deployment } = connection;
  if (vendor === "azure") return deployment ?? model ?? "deployment";
  if (model && (vendor === "ollama" || isOffered(connection, model))) return model;
  return model ? ((await findNext(connection, model)) ?? model) : smallModelOf(connection);
}

/** The tables of prices are large, and the window's start is not to wait for them. */
const findNext = async (...gone: Parameters<typeof findSuccessor>) =>
  (await import("#node/vendors/catalogue.ts")).findSuccessor(...gone);

/** The newest messages of the chat that the model can read beside the question. */
async function fitToModel(
  { connection, modelId }: { connection: Reached; modelId: string },
  { earlier, prompt }: { earlier: readonly Message[]; prompt: string },
): Promise<readonly Message[]> {
  if (earlier.length === 0) return earlier;
  const [{ keepReadable }, { refer }] = await Promise.all([
    import("#node/vendors/readableMessages.ts"),
    import("#node/vendors/catalogue.ts"),
  ]);
  return keepReadable(refer(connection, modelId), earlier, { texts: [prompt] });
}

/** Fewer of the chat's messages, where the vendor has refused the question as too long and there are any. */
async function fitToRefusal(
  failure: unknown,
  { earlier, prompt }: { earlier: readonly Message[]; prompt: string },
): Promise<readonly Message[] | undefined> {
  if (!isCodedError(failure) || !asksForLess(failure.message)) return undefined;
  const { dropRefused } = await import("#node/vendors/readableMessages.ts");
  const refusal = failure.message;
  return dropRefused([...earlier, { role: "user", content: prompt }], { refusal })?.slice(0, -1);
}

export function createPrivateModeProvider({
  keyring,
  fetchImpl = currentFetch,
  found = createFoundModels(fetchImpl),
  choices = createChoiceStore(),
  isOnline = () => true,
  idleTimeoutMs,
  record = async () => undefined,
  bookCall,
  liveAnswers = createLiveAnswers(),
  ...shaper
}: PrivateModeOptions): Provider<"primaryStage"> {
  /** What has arrived of the vendor's reply, and why it did not arrive whole. */
  async function sendOnce(
    question: VendorQuestion,
    patience: RunningPatience,
    onText: LiveAnswer["onText"],
  ): Promise<{ received: Received; failure: unknown }> {
    const { connection } = question;
    // It brings large tables, and the window's start is not to wait for them.
    const reading = import("#node/vendors/replies.ts");
    patience.awaitReply();
    let sent: SentQuestion;
    try {
      sent = await sendQuestion(question, { ...patience, fetch: fetchImpl });
    } catch (cause) {
      if (isCodedError(cause)) throw cause;
      throw new CodedError("PROVIDER_UNREACHABLE", "The vendor could not be reached.", { cause });
    }
    const { response } = sent;
    if (!response.ok) {
      const text = await response.text().catch(() => "");
      const { code, message } = await (await reading).readRefusal(connection, new Response(text, response));
      if (code === "PROVIDER_AUTH" || code === "PROVIDER_QUOTA") choices.refusing.add(connection.vendor);
      const own = readErrorReason(parseRefusal(text), connection.credential);
      // Of a busy moment the vendor knows more. Of a key and its limits it doesn't say what helps.
      const reason =
        code === "PROVIDER_UNAVAILABLE"
          ? own
          : code === "PROVIDER_RATE_LIMITED" && own
            ? `${message} ${own}`
            : message;
      throw new CodedError(
        code === "PROVIDER_MODEL_GONE" ? code : "PROVIDER_REJECTED",
        `The vendor rejected the request (status ${response.status}).${reason ? ` ${reason}` : ""}`,
      );
    }
    const reader = (await reading).createReplyReader(connection);
    patience.letThink();
    const readOn = (text: string) => {
      if (reader.isThinking()) patience.letThink();
      else patience.awaitSign();
      if (text) onText?.(text);
    };
    const failure: unknown = await reader.read(sent, readOn).then(
      () => undefined,
      (cause) => (isCodedError(cause) ? cause : reader.brokeOff()),
    );
    return { received: reader.received, failure };
  }

  /**
   * The same, and again where the vendor tells of a busy moment after it has begun to reply: before the first
   * word nobody has read anything. `onFailedTry` gets what had arrived.
   */
  async function send(
    question: VendorQuestion,
    { signal, onText }: LiveAnswer,
    onFailedTry: (received: Received) => Promise<unknown>,
  ) {
    const patience = createPatience(question.connection.vendor, { idleTimeoutMs });
    const stopping = signal ? AbortSignal.any([signal, patience.signal]) : patience.signal;
    try {
      for (let repeats = 0; ; repeats++) {
        const answered = await sendOnce(question, { ...patience, signal: stopping }, onText);
        const { received, failure } = answered;
        const isEarly = isCodedError(failure) && failure.code === "PROVIDER_BROKE_OFF" && !received.text;
        const pause = findUsualPause(repeats);
        if (!isEarly || stopping.aborted || pause === undefined || pause >= patience.timeLeft())
          return answered;
        await onFailedTry(received);
        await delay(pause, undefined, { signal: stopping });
      }
    } finally {
      patience.close();
    }
  }

  /** For a question: its user may have started Ollama a moment ago. */
  function findLocalModelsNow() {
    if (found.local.list().length === 0) found.local.forget();
    return found.local.refresh();
  }

  /** With the models that the key reaches. Undefined for a vendor that has no key here. */
  async function open(vendor: VendorId): Promise<VendorConnection | undefined> {
    if (vendor === "ollama") return found.local.connection();
    const key = await keyring.get(vendor);
    if (!key) return undefined;
    return found.lists.describe({ ...key, vendor });
  }

  async function describeChoice({ vendor, model }: ProviderChoice): Promise<string> {
    if (!isProvider(vendor)) return model ?? "";
    return findModelId((await open(vendor).catch(() => undefined)) ?? { vendor }, model);
  }

  /** Who has chosen nothing yet is offered the models on this computer. */
  const findChoice = (contextId?: string): ProviderChoice | undefined =>
    choices.get(contextId) ?? (found.local.list().length > 0 ? { vendor: "ollama" } : undefined);

  return {
    shapePrompt: (input) =>
      shapeQuestion(shaper, input, Boolean(input.localModel) || findChoice()?.vendor === "ollama"),

    async listProviders() {
      const online = isOnline();
      const providers = PROVIDER_VENDORS.map(async (vendor) => {
        const key = await keyring.get(vendor).catch(() => undefined);
        const connected = Boolean(key);
        // A locked credential store may hold one.
        const unavailableReason = !online ? "offline" : key === null ? "not-connected" : undefined;
        return {
          vendor,
          label: vendorLabel(vendor),
          connected,
          available: online && connected,
          ...(unavailableReason && ({ unavailableReason } as const)),
        };
      });
      const local = (await found.local.refresh()).length > 0;
      const here = { vendor: "ollama", label: vendorLabel("ollama"), connected: true, available: true };
      return { online, providers: [...(local ? [here] : []), ...(await Promise.all(providers))] };
    },

    async getProviderChoice({ contextId = DEFAULT_CONTEXT }) {
      await found.local.refresh();
      const choice = findChoice(contextId);
      return { contextId, ...(choice && { choice, model: await describeChoice(choice) }) };
    },

    async setProviderChoice({ contextId = DEFAULT_CONTEXT, vendor, model }) {
      if (!isProvider(vendor)) throw unsupportedProvider();
      const choice = { vendor, ...(model && { model }) };
      choices.set(contextId, choice);
      await found.local.refresh();
      return { contextId, choice, model: await describeChoice(choice) };
    },

    listRules: async () => ({ rules: listRules((await shaper.readRedactionMode?.()) ?? "off") }),

    dispatch: (params) => liveAnswers.run(params.turnId, (live) => answer(params, live)),
  };

  async function answer(
    { contextId, localModel, sessionId, turnId, messages = [], ...asked }: Payload<"primaryStage.dispatch">,
    live: LiveAnswer,
  ): Promise<Result<"primaryStage.dispatch">> {
    const choose = () => (localModel ? { vendor: "ollama", model: localModel } : findChoice(contextId));
    if (!choose()) await findLocalModelsNow();
    const choice = choose();
    if (!choice)
      throw new CodedError(
        "PROVIDER_NOT_CHOSEN",
        "No model is connected yet. Add a vendor's key, or start Ollama with a model on this computer and send again.",
      );
    const isLocal = choice.vendor === "ollama";
    if (isLocal && (await findLocalModelsNow()).length === 0)
      throw new CodedError(
        "PROVIDER_UNREACHABLE",
        "Ollama has no model ready on this computer. Start it, or pick another model.",
      );
    if (!isLocal && !isOnline())
      throw new CodedError(
        "PROVIDER_OFFLINE",
        "Cloud vendors are unavailable while this computer is offline. Local search and shaping still work.",
      );
    const { vendor, model } = choice;
    if (!isProvider(vendor)) throw unsupportedProvider();
    // Who asks again after refusing to unlock the keyring is asked for its password again.
    allowUnlockQuestion();
    const connection = await open(vendor);
    if (!connection)
      throw new CodedError("PROVIDER_NOT_CONNECTED", "That vendor has no stored key on this computer.");
    const hidden = createHiddenDetails();
    const { prompt, earlier, sourceCount, redactions, sources } = await shapeQuestion(
      shaper,
      { ...asked, messages },
      isLocal,
      hidden,
    );
    const written = live.onText && createStreamRevealer(hidden.createPieceRevealer(), live.onText);
    const reader = { ...live, ...(written && { onText: written.push }) };
    const started = performance.now();
    /** What the vendor has not refused yet for its length. */
    let taken: readonly Message[] = earlier;
    let sentEarlier = taken;
    const called = { vendor, modelId: await findModelId(connection, model) };
    let wanted = model ?? called.modelId;
    const refused: string[] = [];
    /** Before an answer is read: one that is empty, was stopped or is asked for again is paid for too. */
    const book = async ({ counts, writtenLength, stopReason }: Received) => {
      const usage = await priceCall({
        ...called,
        listed: found.lists.describe(connection).models?.find(({ modelId }) => modelId === called.modelId),
        counts,
        sentLength: [prompt, ...sentEarlier.map(({ content }) => content)].join("").length,
        receivedLength: writtenLength,
        isWhole: stopReason !== "",
        isStopped: live.signal?.aborted === true,
        latencyMs: Math.round(performance.now() - started),
      });
      if (usage.inputTokens + usage.outputTokens > 0)
        await bookCall?.({ ...called, ...usage }).catch(() => {});
      return usage;
    };
    /** A model that its vendor has retired, or that nobody has picked and the key can't ask, never ends a question. */
    const ask = async (): ReturnType<typeof send> => {
      sentEarlier = await fitToModel({ connection, modelId: called.modelId }, { earlier: taken, prompt });
      const question = { ...connection, prompt, earlier: sentEarlier, model: called.modelId };
      return send(buildVendorQuestion(question), reader, book).catch(async (failure) => {
        const fewer = await fitToRefusal(failure, { earlier: sentEarlier, prompt });
        if (fewer) {
          taken = fewer;
          return ask();
        }
        if (!isCodedError(failure)) throw failure;
        const isGone = failure.code === "PROVIDER_MODEL_GONE";
        const isBarred = isGone && isClosedHere(failure.message);
        const isClosed = !model && (isBarred || isClosedToKey(failure.message));
        // Whoever has picked a maker's model may want no other maker to read the question.
        if (!isClosed && (!isGone || isBarred)) throw failure;
        refused.push(called.modelId);
        const left = isBarred ? passOver(connection, refused) : connection;
        const reached = isClosed ? left : await found.lists.forgetModel(connection, called.modelId);
        const next = await findNext(reached, called.modelId, refused);
        if (!next) throw isClosed ? failure : explainNoneLeft(reached, failure);
        if (isClosed) wanted = next;
        called.modelId = next;
        return ask();
      });
    };
    const { received, failure } = await ask();
    choices.refusing.delete(vendor);
    written?.flush();
    const text = hidden.reveal(received.text);
    // Who was answered here stays here, also when a key is added while Ollama is closed.
    if (isLocal && !choices.get()) noteUse(() => choices.set(undefined, choice));
    void found.lists.refresh([connection]);
    const usage = await book(received);
    // What somebody has read already is not taken away again.
    const wasRead = live.onText !== undefined && received.text.trim() !== "";
    if (failure && !wasRead) throw failure;
    const cut = live.signal?.aborted ? "stopped" : "broken";
    const said = {
      content: failure ? withCutNote({ text, cut }) : finishAnswer(called.vendor, { ...received, text }),
      vendor,
      model: called.modelId,
      ...(wanted !== called.modelId && { retired: wanted }),
    };
    const unsaved =
      sessionId &&
      (await record({ ...said, turnId, sessionId, projectId: asked.projectId, prompt: asked.question }));
    return { ...said, usage, sourceCount, redactions, sources, ...(unsaved && { unsaved }) };
  }
}
