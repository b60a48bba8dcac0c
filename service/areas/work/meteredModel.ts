/** The model as a run asks it: every call is booked under the run, and none may take it past its cost limit. */
import { roundUsd, sumBy } from "#common/figures.ts";
import { askInTurn } from "#node/models/askInTurn.ts";
import { modelOf } from "#node/models/askModels.ts";
import { describeModel } from "#node/vendors/catalogue.ts";
import type { ServiceContext } from "../../context.ts";
import { Refusal, refuse } from "../../errors.ts";
import { createAssistant } from "../../services/assistant/assistant.ts";
import { createKeys } from "../../services/assistant/keys.ts";
import { limitCost } from "../../services/assistant/limitCost.ts";
import { createLocalChoice } from "../../services/assistant/localChoice.ts";
import { parsePin, pinOf } from "../../services/assistant/models.ts";
import { noKey, requireAnswer, vendorBlocked } from "../../services/assistant/refusals.ts";
import type { TurnRequest, TurnResult } from "../../services/assistant/types.ts";
import { LOCAL_VENDOR } from "../../services/conversations/localConversations.ts";
import { createCalls } from "../../services/ledger/calls.ts";
import { createPreferences } from "../../services/preferences.ts";

/** Who pays for a run, how much at the most, and the model that answers it from its start to its end, if that is fixed. */
export interface RunBudget
  extends Pick<TurnRequest, "accountId" | "purpose" | "projectId" | "workItemId" | "pin" | "timeZone"> {
  readonly runId: string;
  /** The project whose memory the run reads, whatever is active by now. Empty for none. */
  readonly placeId?: string | undefined;
  readonly limitUsd: number;
}

/** What runs while nobody looks on begins with its task, and with no conversation. */
type Question = Omit<TurnRequest, "accountId" | "purpose" | "conversationId">;

/** Whoever reads why a run has failed may have chosen the model long ago. */
const WHY_LOCAL = "It is the answer model in your settings, so no vendor was asked in its place.";
const BECAUSE_OF_MODEL = ["local_model_unavailable", "too_long"];

export function createMeteredModel({ use }: ServiceContext) {
  const [assistant, calls, findLocalPin] = [use(createAssistant), use(createCalls), use(createLocalChoice)];
  const [preferences, keys] = [use(createPreferences), use(createKeys)];

  const sumSpent = ({ accountId, runId }: Pick<RunBudget, "accountId" | "runId">) =>
    roundUsd(sumBy(calls.listOfTurn(accountId, runId), ({ costUsd }) => costUsd));

  /**
   * Unlike the chat, a run has nobody to tell that another vendor stood in for the one that was named. What replaces a
   * model that its vendor has retired is another thing: without it, everything that names a model would stop in a year.
   */
  async function plan(request: Omit<TurnRequest, "conversationId">) {
    // The choice goes by the models that are there now.
    await keys.findLocalModels();
    const localPin = findLocalPin(request.accountId);
    const pin = request.pin ?? localPin;
    // Whoever wants privacy for every chat means it for what runs by itself, too.
    const isPrivate = preferences.get(request.accountId).default_privacy_mode === "private";
    const redaction = isPrivate ? "always" : request.redaction;
    const asked = { ...request, pin, redaction, conversationId: undefined };
    const routed = await assistant.plan(asked).catch((failure) => {
      const isChoices =
        localPin && pin === localPin && failure instanceof Refusal && BECAUSE_OF_MODEL.includes(failure.code);
      throw isChoices ? refuse(failure.status, failure.code, `${failure.message} ${WHY_LOCAL}`) : failure;
    });
    const { fallback, model_switched } = routed.route.notices;
    if (fallback)
      throw fallback.reason === "vendor_blocked" ? vendorBlocked(fallback.from) : noKey(fallback.from);
    if (model_switched && !parsePin(model_switched.previous_vendor))
      throw refuse(400, "unknown_model", `There is no model called "${request.pin}".`);
    return routed;
  }

  return {
    sumSpent,

    /**
     * The model on this computer that is to answer a whole run: the one of the user's settings, or the first choice where there
     * are no others. What it reads of chats that stay here is then for no vendor, whichever key comes while the run waits.
     */
    async findLocal(accountId: string): Promise<string | undefined> {
      await keys.findLocalModels();
      const chosen = findLocalPin(accountId);
      if (chosen) return chosen;
      if (assistant.listVendors({ accountId }).some((vendor) => vendor !== LOCAL_VENDOR)) return undefined;
      // Where there is none at all, the run's first question says so.
      const routed = await plan({ accountId, purpose: "agent", prompt: "Begin." }).catch(() => undefined);
      return routed && pinOf(modelOf(routed.route.candidates[0]));
    },

    /** The model that would answer, and what one answer is expected to cost. */
    async estimate(request: Omit<TurnRequest, "conversationId">) {
      const { route } = await plan({ ...request, isOnlyPlanned: true });
      const model = modelOf(route.candidates[0]);
      return { pin: pinOf(model), name: describeModel(model).displayName, stepUsd: route.expectedUsd };
    },

    async ask({ limitUsd, placeId: _, ...run }: RunBudget, question: Question): Promise<TurnResult> {
      const routed = await plan({ ...run, ...question });
      const route = limitCost(routed.route, limitUsd - sumSpent(run));
      if (!route)
        throw refuse(
          402,
          "run_cost_limit",
          `The run stopped before it went over its cost limit of $${limitUsd.toFixed(2)}.`,
        );
      const answer = () => assistant.run({ ...routed, route });
      const isLocal = modelOf(route.candidates[0]).vendor === LOCAL_VENDOR;
      return requireAnswer(await (isLocal ? askInTurn(answer, question.signal) : answer()));
    },
  };
}
