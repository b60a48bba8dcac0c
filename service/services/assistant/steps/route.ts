/** The step "route": chooses the mode and the models, says why, and works out what the turn is expected to cost. */

import { USUAL_PARTICIPANTS } from "#common/chat/modeCalls.ts";
import type { OrchestrateResult } from "#common/chat/wire.ts";
import type { PromptClassification } from "#common/classifier/classifyPrompt.ts";
import { sumBy } from "#common/figures.ts";
import { PICTURE_TOKENS, WEB_SEARCH_TOKENS } from "#common/usage.ts";
import { isLocalVendor, type VendorId } from "#common/vendors.ts";
import {
  dedupeCandidates,
  describeCandidate,
  isSameCandidate,
  modelOf,
  PANEL_SIZE,
} from "#node/models/askModels.ts";
import type { RunMode } from "#node/models/chatModes.ts";
import { countCalls, estimateCost, keepWithinLimit, OUTPUT_TOKENS, roundsOf } from "#node/models/estimate.ts";
import { describeKind, fitFiles } from "#node/models/readableFiles.ts";
import { findBlockedMaker } from "#node/vendors/blockedMakers.ts";
import { type AnswerSettings, supports } from "#node/vendors/capabilities.ts";
import {
  contextWindowOf,
  costOf,
  describeModel,
  estimateTokens,
  isPriceKnown,
  listModelsOf,
  type ModelRef,
} from "#node/vendors/catalogue.ts";
import { vendorOf } from "#node/vendors/chatModels.ts";
import { countTokens, readableTokens } from "#node/vendors/readableMessages.ts";
import type { ServiceContext } from "../../../context.ts";
import { Refusal, refuse } from "../../../errors.ts";
import { createBudgets } from "../../budgets/budgets.ts";
import { findAccountMode, findSoleVendor } from "../aiMode.ts";
import { isPicked } from "../audience.ts";
import { createKeys, findPayingTeam } from "../keys.ts";
import {
  isFree,
  type KeyedCandidate,
  leaveOutBlocked,
  listReachable,
  type ModelChoice,
  parsePin,
  pinOf,
  reach,
} from "../models.ts";
import { addressNotConfirmed, noKey, START_LOCAL_MODEL, vendorBlocked } from "../refusals.ts";
import type { StepResult, Turn } from "../types.ts";
import {
  canReadAll,
  createCandidates,
  findUnreadable,
  type RankedCandidate,
  type RoutingFacts,
} from "./candidates.ts";
import { BE_BRIEF } from "./instructions.ts";
import type { Retrieved } from "./retrieve.ts";

export interface Route extends StepResult {
  readonly mode: RunMode;
  readonly candidates: readonly [KeyedCandidate, ...KeyedCandidate[]];
  readonly fallbacks: readonly KeyedCandidate[];
  /** Nobody has picked the model for this. */
  readonly isAutomatic?: boolean;
  readonly settings: AnswerSettings;
  /** The budget is nearly used up, so the answer is kept short. */
  readonly isLimited?: boolean;
  /** Added to the instructions. */
  readonly instruction: string | undefined;
  readonly expectedUsd: number;
  /** What counts in the budgets while the call is under way, where a caller knows the most that it can take. */
  readonly held?: { readonly expectedUsd: number; readonly expectedTokens: number };
  readonly expectedTokens: number;
  /** How much of the conversation all of the models can read, with room for their answer. */
  readonly messageTokens: number;
  readonly callCount: number;
  /** How often each candidate is expected to be asked, a review of the answer included. */
  readonly rounds: readonly number[];
  readonly decision: string;
  /** What was asked for and the model cannot take, under the request's names. */
  readonly ignored: readonly string[];
  readonly notices: Pick<
    OrchestrateResult,
    "fallback" | "model_switched" | "budget_warning" | "may_ask_several"
  >;
}

export interface PanelPlan {
  /** A pin for each seat; null leaves the choice to the service. */
  readonly pins: readonly (string | null)[];
  /** Seats are added, as far as there are models, until this many can be asked. */
  readonly minCandidates: number;
  /** When the models run out, the first one takes the seats that are left; otherwise these are dropped. */
  readonly repeatsModels?: boolean;
  /** For the estimate. */
  readonly callsPerCandidate: number;
}

/** `candidate` is missing where no key reaches the model that was named. */
export interface Seat {
  readonly pin: string;
  readonly candidate: KeyedCandidate | undefined;
}

export interface PanelRoute extends Route {
  readonly seats: readonly Seat[];
}

export interface RelayRoute extends Pick<Route, "expectedUsd" | "expectedTokens"> {
  readonly candidate: KeyedCandidate;
}

const CRITICAL_MAX_TOKENS = 512;
/** Earlier messages can be left out; the rest must fit. */
const countFixedCharacters = ({ system, prompt }: Retrieved) => system.length + prompt.length;

function countMessageTokens(
  turn: Turn,
  candidates: readonly KeyedCandidate[],
  fixedCharacters: number,
): number {
  const rooms = candidates.map((candidate) => {
    const model = modelOf(candidate);
    const contextWindow = contextWindowOf(model);
    if (!contextWindow) return Number.POSITIVE_INFINITY;
    const { length } = fitFiles(model, "", turn.mediaFiles ?? []).content;
    return readableTokens(contextWindow, turn.settings?.maxTokens) - estimateTokens(fixedCharacters + length);
  });
  return Math.max(Math.min(...rooms), 0);
}

/** A scan, or a program's file, has no text that could be counted. */
const countFileTokens = ({ mediaFiles = [] }: Turn): number =>
  sumBy(mediaFiles, ({ text = "" }) => PICTURE_TOKENS + countTokens(text));

/** Tells what is paid for beside the answer, once the oldest messages are left out. */
function countInput(turn: Turn, { system, prompt, messages }: Retrieved) {
  const fixed = countTokens(system) + countTokens(prompt) + countFileTokens(turn);
  const earlier = sumBy(messages, ({ content }) => countTokens(content));
  return (messageTokens = Number.POSITIVE_INFINITY) => fixed + Math.min(earlier, Math.floor(messageTokens));
}

/** Perplexity's price for a request has its search in it. */
const countSearchTokens = (asked: readonly KeyedCandidate[], { webSearch }: AnswerSettings): number =>
  webSearch &&
  asked.map(modelOf).some((model) => model.vendor !== "perplexity" && supports(model, "webSearch"))
    ? WEB_SEARCH_TOKENS
    : 0;

function requirePrivate({ privacyMode }: Turn, model: ModelRef): void {
  if (privacyMode !== "smart" && isFree(model))
    throw refuse(
      403,
      "free_model_not_private",
      `Free models are disabled in ${privacyMode} mode. Pick another model.`,
    );
}

/** Why the model cannot read the turn. */
function findMisfit(turn: Turn, candidate: KeyedCandidate, characters: number): Refusal | undefined {
  const model = modelOf(candidate);
  const unreadable = findUnreadable(turn, candidate);
  if (unreadable)
    return refuse(
      400,
      "files_not_supported",
      `${describeCandidate(candidate)} cannot read ${describeKind(unreadable)}. Pick another model, or remove the file.`,
    );
  const length = fitFiles(model, "", turn.mediaFiles ?? []).content.length + characters;
  if (estimateTokens(length) > (describeModel(model).contextWindow ?? Number.POSITIVE_INFINITY))
    return refuse(
      413,
      "too_long",
      `This is more text than ${describeCandidate(candidate)} can read. Send less, or pick another model.`,
    );
  return undefined;
}

function requireFit(turn: Turn, candidate: KeyedCandidate, characters: number): void {
  requirePrivate(turn, modelOf(candidate));
  const misfit = findMisfit(turn, candidate, characters);
  if (misfit) throw misfit;
}

/** Those that can read the question with all files of the conversation, else the question at least, else anybody. */
function preferFitting(turn: Turn, ranked: readonly RankedCandidate[], characters: number) {
  const fitting = ranked.filter((candidate) => !findMisfit(turn, candidate, characters));
  const seeing = fitting.filter((candidate) => canReadAll(turn.mediaFiles ?? [], candidate));
  return [seeing, fitting].find(({ length }) => length > 0) ?? ranked;
}

const isBlocked = ({ routing }: Turn, vendor: string) => routing?.blockedVendors?.includes(vendor) === true;

/** Who is blocked, and would get the question through the router that has the chosen model. */
function findBehindRouter(
  { vendor, modelId = "" }: ModelChoice,
  keys: RoutingFacts["keys"],
): VendorId | undefined {
  const router = keys.find((key) => key.vendor === vendor);
  return router && findBlockedMaker(router, modelId);
}

/** Whoever has chosen a free model is not to pay for what takes its place. */
const findFreeInstead = ({ vendor, modelId = "" }: ModelChoice, keys: RoutingFacts["keys"]) =>
  isFree({ vendor, modelId })
    ? listReachable(keys.filter((key) => key.vendor === vendor)).find((other) => isFree(modelOf(other)))
    : undefined;

const explainNoVendor = (turn: Turn, vendor: VendorId) =>
  isBlocked(turn, vendor) ? vendorBlocked(vendorOf(vendor).label) : noKey(vendorOf(vendor).label);

function explainNoCandidate(turn: Turn, { keys, offersLocalModels }: RoutingFacts) {
  const { mediaFiles = [] } = turn;
  const soleVendor = findSoleVendor(turn);
  if (soleVendor && isBlocked(turn, soleVendor)) return explainNoVendor(turn, soleVendor);
  if (soleVendor && !keys.some(({ vendor }) => vendor === soleVendor))
    return noKey(`${vendorOf(soleVendor).label}, which your AI mode names`);
  if (keys.length === 0) return noKey(undefined, offersLocalModels ? START_LOCAL_MODEL : "");
  return mediaFiles.length > 0
    ? refuse(
        400,
        "files_not_supported",
        "None of your models can read these files. Remove them, or add a vendor whose models can.",
      )
    : refuse(400, "no_model", "None of your models may answer this.");
}

/** The pinned model. Where it cannot be had, its vendor's default or nobody, with a notice that says so. */
function resolvePin(
  { pin, isDefaultPin }: Pick<Turn, "isDefaultPin"> & { readonly pin: string },
  { keys }: RoutingFacts,
): { pinned?: RankedCandidate; missing?: VendorId; unknown?: string } {
  const choice = parsePin(pin, keys);
  const blocked = choice && findBehindRouter(choice, keys);
  if (blocked) {
    const free = findFreeInstead(choice, keys);
    return { missing: blocked, ...(free && { pinned: { ...free, reason: "another free model" } }) };
  }
  const candidate = reach(choice, keys);
  if (candidate) {
    const isReplaced = choice?.modelId !== undefined && choice.modelId !== candidate.modelId;
    return {
      pinned: { ...candidate, reason: isDefaultPin ? "the default model" : "the model that you picked" },
      ...(isReplaced && candidate.connection.vendor !== "azure" && { unknown: pin }),
    };
  }
  if (choice && keys.length > 0 && keys.every(({ source }) => source === "shared")) {
    const allowed = keys.flatMap(listModelsOf).filter(({ further }) => !further);
    throw refuse(
      403,
      "keyless_model_not_allowed",
      "The shared key does not reach that model. Pick another one, or add your own key under Settings, Models and connections.",
      { allowed_models: allowed.map(pinOf) },
    );
  }
  // Whoever picks a model on this computer may do so to keep the question here.
  if (choice?.vendor === "ollama") throw explainNoLocalModel(choice.modelId);
  return choice ? { missing: choice.vendor } : { unknown: pin };
}

function listIgnored({ settings = {}, routing }: Turn, candidate: KeyedCandidate): string[] {
  const asked = [
    ["top_p", "topP", settings.topP !== undefined],
    ["reasoning", "reasoning", settings.reasoning !== undefined],
    ["web_search", "webSearch", routing?.webSearch === true],
  ] as const;
  return asked.flatMap(([name, needs, isSet]) =>
    isSet && !supports(modelOf(candidate), needs) ? [name] : [],
  );
}

/** What a tight budget does to any turn. */
function applyBudget({ settings: asked = {}, routing }: Turn, { budgetMode }: RoutingFacts) {
  const settings = { ...asked, webSearch: routing?.webSearch };
  if (budgetMode !== "critical") return { settings, instruction: undefined };
  const maxTokens = Math.min(settings.maxTokens ?? CRITICAL_MAX_TOKENS, CRITICAL_MAX_TOKENS);
  return { settings: { ...settings, maxTokens }, instruction: BE_BRIEF, isLimited: true };
}

/** One model answers unless the user asks for several, whatever keys there are. */
function chooseMode(turn: Turn, { budgetMode }: RoutingFacts, pinned: boolean): RunMode {
  const { mode, routing } = turn;
  if (mode !== "auto") return mode === "ensemble" ? "drift" : mode;
  const staysSingle = pinned || budgetMode !== "normal" || routing?.quality === "cheap";
  return staysSingle ? "single" : (findAccountMode(turn) ?? "single");
}

/** Whether several answers are worth an offer: the question is one for them, and there are models to ask. */
const isForSeveral = (turn: Turn, { budgetMode, recommendedMode }: RoutingFacts, models: number): boolean =>
  turn.purpose === "chat" &&
  turn.mode === "auto" &&
  budgetMode === "normal" &&
  recommendedMode !== "single" &&
  models >= USUAL_PARTICIPANTS;

const pickModel = (label: string, model: ModelRef) => ({ label, kind: "pick_model", target: pinOf(model) });

/** Whoever has picked a model in a chat may want nobody but its vendor to read it, so another one is only offered. */
const offerOther = ({ status, code, message }: Refusal, other: KeyedCandidate): Refusal =>
  refuse(status, code, message, {
    action: { secondary: pickModel(`Ask ${describeCandidate(other)}`, modelOf(other)) },
  });

/** Who could answer that is not on this computer, so that the user can say whether the conversation may go there. */
function askToLeave(failure: Refusal, { candidates, mode }: Route): Refusal {
  const others = candidates.filter(({ connection }) => !isLocalVendor(connection.vendor));
  const [first] = others;
  if (!first) return failure;
  const vendors = [...new Set(others.map(({ connection }) => vendorOf(connection.vendor).label))];
  const label = mode === "single" ? describeCandidate(first) : vendors.join(", ");
  return refuse(
    403,
    "stays_here",
    `A model on this computer has answered this chat, so nothing of it was sent. ${failure.message}`,
    { action: { primary: pickModel(`Send it to ${label}`, modelOf(first)) } },
  );
}

function chooseCandidates(
  { preferences }: Turn,
  mode: Route["mode"],
  [first, ...others]: readonly [RankedCandidate, ...RankedCandidate[]],
) {
  const { count = USUAL_PARTICIPANTS, vendors = [] } = preferences.mode_config?.[mode] ?? {};
  const named = others.filter(({ connection }) => vendors.includes(connection.vendor));
  // Where those vendors have lost their keys, the first model would be the only one.
  const allowed = named.length > 0 ? named : others;
  // Several opinions are worth more from several vendors, unless the user has wished for a model.
  const isSecond = ({ connection, isWished }: RankedCandidate) =>
    !isWished && connection.vendor === first.connection.vendor;
  const seated = [...allowed.filter((candidate) => !isSecond(candidate)), ...allowed.filter(isSecond)];
  return [first, ...seated.slice(0, Math.min(Math.max(count, 2), PANEL_SIZE) - 1)] as const;
}

/**
 * The account's own fallback chain, then one model of each other vendor: what failed at one model of a vendor mostly fails
 * at the next.
 */
function chooseFallbacks({ preferences }: Turn, ranked: readonly RankedCandidate[]): RankedCandidate[] {
  const chain = (preferences.fallback_models ?? []).flatMap(
    ({ vendor, model_id }) =>
      ranked.find((candidate) => pinOf(modelOf(candidate)) === `${vendor}:${model_id}`) ?? [],
  );
  const firstOfEach = ranked.filter(
    ({ connection }, at) => ranked.findIndex((other) => other.connection.vendor === connection.vendor) === at,
  );
  return dedupeCandidates([...chain, ...firstOfEach]).filter((candidate) => candidate !== ranked[0]);
}

const explainUnreachable = ({ modelId }: ModelChoice) =>
  refuse(
    404,
    "model_not_found",
    `The model "${modelId}" is not available. The shared key does not reach it.`,
  );

const explainNoLocalModel = (modelId = "") =>
  refuse(
    503,
    "local_model_unavailable",
    `Ollama has no model ${modelId} ready on this computer. Start it, or pick another model.`,
  );

/** No list of models names those for vectors, and none can take another's place. */
function reachVectors(choice: ModelChoice | undefined, keys: RoutingFacts["keys"]): KeyedCandidate {
  const connection = keys.find(({ vendor }) => vendor === choice?.vendor);
  if (!connection || !choice?.modelId)
    throw refuse(400, "model_required", "Name the model for embeddings. No other one's would fit to them.");
  const model = { vendor: choice.vendor, modelId: choice.modelId };
  if (connection.source === "shared" && !isPriceKnown(model)) throw explainUnreachable(choice);
  return { connection, modelId: choice.modelId };
}

/** The best of those that can serve the request as it is. Where none can, the best one's refusal says what is in the way. */
const preferServing = (ranked: readonly KeyedCandidate[], canServe = (_candidate: KeyedCandidate) => true) =>
  ranked.find(canServe) ?? ranked[0];

export function createRoute({ use }: ServiceContext) {
  const [keys, budgets, ranking] = [use(createKeys), use(createBudgets), use(createCandidates)];

  function gatherFacts(turn: Turn, { task_class, recommended_graph }: PromptClassification): RoutingFacts {
    const resolved = keys.resolve(turn);
    if (resolved.length === 0 && keys.awaitsConfirmation(turn.accountId)) throw addressNotConfirmed();
    const open = leaveOutBlocked(turn, resolved);
    if (resolved.length > 0 && open.length === 0) throw vendorBlocked();
    return {
      keys: open,
      budgetMode: budgets.readState(turn.accountId).mode,
      taskClass: task_class,
      recommendedMode: recommended_graph,
      offersLocalModels: keys.offersLocalModels,
    };
  }

  /** Whom nobody has picked doesn't answer on somebody else's key whose budget has no room for it. */
  function leaveOutSpentKeys<C extends KeyedCandidate>(
    turn: Turn,
    candidates: readonly C[],
    inputTokens: number,
  ): C[] {
    const { accountId, projectId } = turn;
    return candidates.filter((candidate) => {
      const teamId = findPayingTeam(turn, candidate.connection);
      const expectedUsd = costOf(modelOf(candidate), inputTokens, OUTPUT_TOKENS);
      const { source: keySource } = candidate.connection;
      return (
        keySource === "own" || budgets.hasOthersRoom({ accountId, projectId, teamId, keySource, expectedUsd })
      );
    });
  }

  /** The best one stays where no key has room: its refusal says what is in the way. */
  function listPayable<C extends KeyedCandidate>(turn: Turn, ranked: readonly C[], inputTokens: number) {
    const payable = leaveOutSpentKeys(turn, ranked, inputTokens);
    return payable.length > 0 ? payable : ranked.slice(0, 1);
  }

  /** A team's key fails for all its members at once, and they can't mend it: the operator's keys answer then. */
  function listStandby(
    turn: Turn,
    facts: RoutingFacts,
    { first, inputTokens, fixed }: { first: RankedCandidate; inputTokens: number; fixed: number },
  ): RankedCandidate[] {
    if (first.connection.source !== "team") return [];
    const keys = facts.keys.filter(({ source }) => source === "shared");
    return leaveOutSpentKeys(turn, ranking.list(turn, { ...facts, keys }), inputTokens).filter(
      (candidate) => !findMisfit(turn, candidate, fixed),
    );
  }

  function choose(turn: Turn, retrieved: Retrieved, classification: PromptClassification): Route {
    const facts = gatherFacts(turn, classification);
    const { pinned, missing, unknown } = turn.pin
      ? resolvePin({ ...turn, pin: turn.pin }, facts)
      : ({} as ReturnType<typeof resolvePin>);
    const fixed = countFixedCharacters(retrieved);
    const countInputTokens = countInput(turn, retrieved);
    const ranked = dedupeCandidates([...(pinned ? [pinned] : []), ...ranking.list(turn, facts)]);
    const payable = listPayable(turn, ranked, countInputTokens());
    const [first, ...others] =
      pinned && !turn.isDefaultPin
        ? dedupeCandidates([pinned, ...payable])
        : preferFitting(turn, payable, fixed);
    if (!first) throw explainNoCandidate(turn, facts);
    if (missing && turn.purpose === "chat" && isPicked(turn))
      throw offerOther(explainNoVendor(turn, missing), first);
    requireFit(turn, first, fixed);

    const mode = chooseMode(turn, facts, pinned !== undefined);
    const candidates = chooseCandidates(turn, mode, [first, ...others]);
    const asked = mode === "single" ? [first] : candidates;
    const messageTokens = countMessageTokens(turn, asked, fixed);
    const budgeted = applyBudget(turn, facts);
    const inputTokens = countInputTokens(messageTokens) + countSearchTokens(asked, budgeted.settings);
    const isReviewed = turn.verifyLevel === "full";
    const planned = { mode, candidates, inputTokens, maxTokens: budgeted.settings.maxTokens, isReviewed };
    const expectedUsd = estimateCost(planned);
    const limitUsd = budgets.findMessageLimit(turn.accountId);
    const isAutomatic = !pinned || turn.isDefaultPin === true;
    const fallbacks = isAutomatic
      ? chooseFallbacks(turn, [first, ...others, ...listStandby(turn, facts, { first, inputTokens, fixed })])
      : [];
    const model = modelOf(first);
    const replaced =
      unknown ?? (pinned && !isSameCandidate(pinned, first) ? pinOf(modelOf(pinned)) : undefined);
    const warning = budgets.findWarning(turn);
    const takesNoTemperature = turn.settings?.temperature !== undefined && !supports(model, "temperature");
    return {
      mode,
      candidates,
      fallbacks: keepWithinLimit(fallbacks, planned, { limitUsd, expectedUsd }),
      isAutomatic,
      ...budgeted,
      expectedUsd,
      expectedTokens: countCalls(planned) * (inputTokens + OUTPUT_TOKENS),
      messageTokens,
      callCount: countCalls({ mode, candidates }),
      rounds: roundsOf(planned),
      decision: `${describeCandidate(first)}: ${first.reason}.${takesNoTemperature ? " It takes no temperature." : ""}`,
      ignored: listIgnored(turn, first),
      notices: {
        ...(missing && {
          fallback: {
            from: missing,
            to: model.vendor,
            reason: isBlocked(turn, missing) ? "vendor_blocked" : "no_vendor_key",
          },
        }),
        ...(replaced && { model_switched: { previous_vendor: replaced, new_vendor: pinOf(model) } }),
        ...(warning && { budget_warning: warning }),
        ...(isForSeveral(turn, facts, ranked.length) && mode === "single" && { may_ask_several: true }),
      },
      trace: { detail: `${mode} · ${first.reason}`, model: pinOf(model) },
    };
  }

  /** Where no model on this computer can go on with a conversation that has stayed here, its user is asked first. */
  function run(turn: Turn, retrieved: Retrieved, classification: PromptClassification): Route {
    if (!turn.mayBeAsked) return choose(turn, retrieved, classification);
    try {
      const route = choose(turn, retrieved, classification);
      if (route.mode !== "single" && route.candidates.length < 2)
        throw refuse(400, "no_model", "There is only one model on this computer to ask.");
      return route;
    } catch (failure) {
      if (!(failure instanceof Refusal)) throw failure;
      let elsewhere: Route;
      try {
        const { pin: _, ...unpinned } = turn;
        elsewhere = choose({ ...unpinned, staysHere: false }, retrieved, classification);
      } catch {
        throw failure;
      }
      throw askToLeave(failure, elsewhere);
    }
  }

  /** The same for a caller that names its seats and conducts the models itself. */
  function runForPanel(
    turn: Turn,
    retrieved: Retrieved,
    classification: PromptClassification,
    plan: PanelPlan,
  ): PanelRoute {
    const facts = gatherFacts(turn, classification);
    const named = plan.pins.map((pin) => (pin ? reach(parsePin(pin, facts.keys), facts.keys) : undefined));
    const fixed = countFixedCharacters(retrieved);
    const countInputTokens = countInput(turn, retrieved);
    const ranked = listPayable(turn, ranking.list(turn, facts), countInputTokens());
    const unseated = ranked.filter(
      (candidate) => !named.some((other) => other && isSameCandidate(other, candidate)),
    );
    const seatOf = (candidate: KeyedCandidate): Seat => ({ pin: pinOf(modelOf(candidate)), candidate });
    const seats = plan.pins.flatMap((pin, at) => {
      const candidate = pin ? named[at] : (unseated.shift() ?? (plan.repeatsModels ? ranked[0] : undefined));
      return candidate ? [seatOf(candidate)] : pin ? [{ pin, candidate }] : [];
    });
    const lacking = plan.minCandidates - seats.filter(({ candidate }) => candidate).length;
    seats.push(...unseated.slice(0, Math.max(lacking, 0)).map(seatOf));

    const [first, ...others] = seats.flatMap(({ candidate }) => candidate ?? []);
    if (!first) {
      const vendor = parsePin(seats[0]?.pin ?? "")?.vendor;
      throw vendor ? explainNoVendor(turn, vendor) : explainNoCandidate(turn, facts);
    }
    const candidates = [first, ...others] as const;
    const messageTokens = countMessageTokens(turn, candidates, fixed);
    const budgeted = applyBudget(turn, facts);
    const inputTokens = countInputTokens(messageTokens) + countSearchTokens(candidates, budgeted.settings);
    for (const candidate of candidates) requireFit(turn, candidate, fixed);
    const onceUsd = candidates.reduce(
      (sum, candidate) => sum + costOf(modelOf(candidate), inputTokens, OUTPUT_TOKENS),
      0,
    );
    const decision = candidates.map(describeCandidate).join(", ");
    return {
      mode: "compare",
      seats,
      candidates,
      fallbacks: [],
      ...budgeted,
      expectedUsd: onceUsd * plan.callsPerCandidate,
      expectedTokens: candidates.length * plan.callsPerCandidate * (inputTokens + OUTPUT_TOKENS),
      messageTokens,
      callCount: candidates.length * plan.callsPerCandidate,
      rounds: candidates.map(() => plan.callsPerCandidate),
      decision,
      ignored: [],
      notices: {},
      trace: { detail: decision },
    };
  }

  /**
   * The one model that answers a request in a vendor's own form: the pinned one, or no other. Whether it can read so
   * much is left to its vendor, whose words the calling program knows how to handle.
   */
  function runForRelay(
    turn: Turn,
    characters: number,
    task: PromptClassification,
    canServe?: (candidate: KeyedCandidate) => boolean,
  ): RelayRoute {
    const { keys: known, ...gathered } = gatherFacts(turn, task);
    const { refusedModels = [], refusedVendors = [] } = turn;
    const facts = {
      ...gathered,
      keys: known
        .filter(({ vendor }) => !refusedVendors.includes(vendor))
        .map((key) => ({ ...key, retiredModels: [...(key.retiredModels ?? []), ...refusedModels] })),
    };
    const choice = turn.pin ? parsePin(turn.pin, facts.keys) : undefined;
    if (choice && !facts.keys.some(({ vendor }) => vendor === choice.vendor))
      throw choice.vendor === "ollama" && !isBlocked(turn, "ollama")
        ? explainNoLocalModel(choice.modelId)
        : explainNoVendor(turn, choice.vendor);
    const blocked = choice && findBehindRouter(choice, facts.keys);
    if (blocked) throw explainNoVendor(turn, blocked);
    const candidate = turn.wantsVectors
      ? reachVectors(choice, facts.keys)
      : choice
        ? reach(choice, facts.keys, { isForProgram: true })
        : preferServing(ranking.list(turn, facts), canServe);
    if (!candidate && choice)
      throw choice.vendor === "ollama" ? explainNoLocalModel(choice.modelId) : explainUnreachable(choice);
    if (!candidate) throw explainNoCandidate(turn, facts);
    requirePrivate(turn, modelOf(candidate));
    const inputTokens = estimateTokens(characters) + countFileTokens(turn);
    const outputTokens = turn.wantsVectors ? 0 : OUTPUT_TOKENS * (turn.answerCount ?? 1);
    return {
      candidate,
      expectedUsd: costOf(modelOf(candidate), inputTokens, outputTokens),
      expectedTokens: inputTokens + outputTokens,
    };
  }

  return { run, runForPanel, runForRelay };
}
