/**
 * The service's only way to a model, but for requests in a vendor's own form (`relay.ts`). Whatever asks, its question
 * passes the same steps, each a module in `steps/`: classify, policy_pre, retrieve, route, generate, policy_post, save.
 * So keys, budgets, redaction and booking hold for all. Failures are refusals (`refusals.ts`) whose message is for the
 * user.
 */
import type { OrchestrateResult, TraceStage } from "#common/chat/wire.ts";
import type { PromptClassification } from "#common/classifier/classifyPrompt.ts";
import { describeHeld } from "#common/knownTricks.ts";
import { noteUse } from "#node/errors.ts";
import type { Questions } from "#node/models/askModels.ts";
import { isTooLong } from "#node/vendors/refusals.ts";
import type { ServiceContext } from "../../context.ts";
import { Refusal } from "../../errors.ts";
import { createAttachedTexts } from "./attachedTexts.ts";
import { createKeys, type KeyRequest } from "./keys.ts";
import { createLedger, type TurnLedger } from "./ledger.ts";
import { buildReply } from "./reply.ts";
import { createReservation } from "./reservation.ts";
import { createTurnResolver } from "./resolveTurn.ts";
import { createPanelRoute, type PanelPlan, type Seat } from "./routing/panelRoute.ts";
import { createBoundActions } from "./rules/boundActions.ts";
import type { TurnPolicies } from "./rules/policies.ts";
import { classify } from "./steps/classify.ts";
import { createGenerate, type RoutedTurn } from "./steps/generate.ts";
import { createPolicyPost, type Show } from "./steps/policyPost.ts";
import { createPolicyPre } from "./steps/policyPre.ts";
import { createRetrieve, type Retrieved } from "./steps/retrieve.ts";
import { createRoute, type Route } from "./steps/route.ts";
import { createSave, type Saved } from "./steps/save.ts";
import { createTrace } from "./trace.ts";
import type { Turn, TurnListener, TurnRequest, TurnResult } from "./types.ts";

/** What a caller of `askPanel` works with. */
export interface Panel {
  /** Asks the candidates; each question carries the turn's instructions and is booked. */
  readonly questions: Questions;
  readonly seats: readonly Seat[];
  readonly candidates: Route["candidates"];
  /** The request's prompt, fit to leave. Any other text of the user must pass `hide` first. */
  readonly prompt: string;
  /** What the models are told besides. */
  readonly contextMeta: Retrieved["contextMeta"];
  hide(text: string): Promise<string>;
  /** Every text of a model must pass `show` before the user sees it. `build` may run twice, so it only builds. */
  present<Result>(build: (show: Show) => Result): Promise<Result>;
  /** Names the rule that has stopped a text which was presented. */
  describeBlocker: TurnPolicies["describeBlocker"];
  /** For an answer of the chat: keeps what is kept of any, and tells its page. */
  save(reply: OrchestrateResult): Pick<OrchestrateResult, "message_id" | "kept_files">;
  /** What the calls so far have used. */
  readonly sum: TurnLedger["sum"];
  readonly booked: TurnLedger["booked"];
  elapsedMs(): number;
}

/** The answer comes all the same. The client hears of the full disk as it saves the conversation. */
const NOT_SAVED: Saved = { trace: { status: "failed", detail: "the disk is full" } };

const describeSaved = ({ messageId, keptFiles }: Saved) => ({
  ...(messageId && { message_id: messageId }),
  ...(keptFiles && { kept_files: [...keptFiles] }),
});

export function createAssistant({ now, use }: ServiceContext) {
  const [resolveTurn, keys, ledgers, reserve] = [
    use(createTurnResolver),
    use(createKeys),
    use(createLedger),
    use(createReservation),
  ];
  const applyBoundActions = use(createBoundActions);
  const [policyPre, retrieve, route] = [use(createPolicyPre), use(createRetrieve), use(createRoute)];
  const routePanel = use(createPanelRoute);
  const [generate, policyPost, save] = [use(createGenerate), use(createPolicyPost), use(createSave)];
  const attachedTexts = use(createAttachedTexts);

  /**
   * The request without the files of earlier questions, where their texts are more than a model can read. They come again with
   * each question, and would end the conversation for good. Any other failure is thrown on.
   */
  function withoutEarlierFiles(request: TurnRequest, failure: unknown): TurnRequest {
    const { accountId, conversationId, textFiles = [], mediaFiles = [], retrieval } = request;
    const { code = "", message = "" } = failure instanceof Refusal ? failure : {};
    if (code !== "too_long" && !(code === "provider_refused" && isTooLong(message))) throw failure;
    const excluded = retrieval?.excludedSourceIds ?? [];
    const sent = [...textFiles, ...mediaFiles].filter(({ isEarlier }) => isEarlier);
    const kept = conversationId ? attachedTexts.list(accountId, conversationId) : [];
    const ids = [...sent, ...kept].map(({ name }) => `file:${name}`).filter((id) => !excluded.includes(id));
    if (sent.length + ids.length === 0) throw failure;
    return {
      ...request,
      textFiles: textFiles.filter((file) => !sent.includes(file)),
      mediaFiles: mediaFiles.filter((file) => !sent.includes(file)),
      retrieval: { ...retrieval, excludedSourceIds: [...excluded, ...ids] },
    };
  }

  type ChooseRoute<R> = (turn: Turn, retrieved: Retrieved, classification: PromptClassification) => R;

  /** The steps that cost nothing. */
  const plan = <R extends Route>(
    request: TurnRequest,
    chooseRoute: ChooseRoute<R>,
    onStage?: (stage: TraceStage) => void,
  ): Promise<RoutedTurn<R>> =>
    prepare(request, chooseRoute, onStage).catch((failure) =>
      prepare(withoutEarlierFiles(request, failure), chooseRoute, onStage),
    );

  async function prepare<R extends Route>(
    request: TurnRequest,
    chooseRoute: ChooseRoute<R>,
    onStage?: (stage: TraceStage) => void,
  ): Promise<RoutedTurn<R>> {
    await keys.findLocalModels();
    const turn = applyBoundActions(resolveTurn(request));
    const trace = createTrace(now, turn.signal);
    if (onStage) trace.watch(onStage);
    const { classification } = await trace.step("classify", () => classify(turn));
    const screened = await trace.step("policy_pre", () => policyPre.run(turn, classification));
    const found = await trace.step("retrieve", () => retrieve.run(turn, screened));
    const { heldBack } = found;
    if (heldBack.length > 0)
      trace.report({ stage: "injection_scan", status: "done", detail: describeHeld(heldBack) });
    const chosen = await trace.step("route", () =>
      chooseRoute(screened.policies.restrictVendors(), found, classification),
    );
    const retrieved = await retrieve.fitToModel(turn, screened, found, chosen.messageTokens);
    const ledger = ledgers.open(turn, {
      taskClass: classification.task_class,
      countRedactions: screened.countRedactions,
      compactedTokens: retrieved.compaction?.total_saved ?? 0,
      heldBack: heldBack.length,
      repeatedTokens: retrieved.repeatedTokens,
    });
    return { request, turn, screened, retrieved, route: chosen, ledger, trace };
  }

  async function answer(routed: RoutedTurn, listener: TurnListener): Promise<TurnResult> {
    const { trace, ledger } = routed;
    const generated = await trace.step("generate", () => generate.run(routed, listener));
    const presented = await trace.step("policy_post", () => policyPost.run(routed, generated.answer));
    const reply = { ...buildReply(routed, presented.answer), ...presented.blocker };
    const saved = await trace.step("save", () => noteUse(() => save.run(routed, reply)) ?? NOT_SAVED);
    const { content, cut, vendor, modelId, latencyMs } = presented.answer;
    return {
      text: content,
      cut,
      vendor,
      modelId,
      usage: {
        inputTokens: ledger.sum("inputTokens"),
        outputTokens: ledger.sum("outputTokens"),
        costUsd: ledger.sum("costUsd"),
        latencyMs,
      },
      reply: {
        ...reply,
        ...describeSaved(saved),
        trace_stages: trace.stages(),
        timeline: trace.timeline(),
      },
    };
  }

  /** Over a budget this throws at once, so that a caller can refuse before it opens a stream. */
  function run(routed: RoutedTurn, listener: TurnListener = {}): Promise<TurnResult> {
    const reserved = reserve(routed);
    return (async () => {
      const release = await reserved;
      return answer(routed, listener).finally(release);
    })().catch(async (failure) => {
      const again = await plan(withoutEarlierFiles(routed.request, failure), route.run);
      // To whoever follows the turn, and asks what it has cost, it stays the same one.
      const { turn, ledger, trace } = routed;
      return run({ ...again, turn: { ...again.turn, id: turn.id }, ledger, trace }, listener);
    });
  }

  const planPanel = (request: TurnRequest, panel: PanelPlan) =>
    plan(request, (...given) => routePanel(...given, panel));

  return {
    /** One question and its answer. */
    ask: async (request: TurnRequest): Promise<TurnResult> => run(await plan(request, route.run)),

    /** The two halves of `ask`, for a caller that shows the route or the expected cost first. */
    plan: (request: TurnRequest, onStage?: (stage: TraceStage) => void) => plan(request, route.run, onStage),
    run,

    /** Several models, conducted by the caller: comparisons, debates, reviews. */
    async askPanel<Result>(
      request: TurnRequest,
      seating: PanelPlan,
      conduct: (panel: Panel) => Promise<Result>,
    ) {
      const routed = await planPanel(request, seating);
      const release = await reserve(routed);
      const panel: Omit<Panel, "questions"> = {
        seats: routed.route.seats,
        candidates: routed.route.candidates,
        prompt: routed.retrieved.prompt,
        contextMeta: routed.retrieved.contextMeta,
        hide: routed.screened.hide,
        present: (build) => policyPost.present(routed, build),
        describeBlocker: routed.screened.policies.describeBlocker,
        save: (reply) => describeSaved(noteUse(() => save.run(routed, reply)) ?? NOT_SAVED),
        sum: routed.ledger.sum,
        booked: routed.ledger.booked,
        elapsedMs: routed.trace.elapsedMs,
      };
      const conducted = generate.runPanel(routed, (questions) => conduct({ ...panel, questions }));
      return (await conducted.finally(release)).result;
    },
    planPanel,

    /** The vendors whose models the account can be given at the moment. */
    listVendors: (request: KeyRequest) => keys.resolve(request).map(({ vendor }) => vendor),
  };
}
