/** Keeps in view what the next message may cost: the estimate of the text in the composer, and the account's limits. */
import { answersHere } from "#common/residency.ts";
import type { DataPlane } from "../../../planes/planes.ts";
import { earlierMessages, findReader, isAnonymous, strategyInForce } from "../chatState.ts";
import type { OpenChat } from "../openChat.ts";
import { isPrivatePlane, planeToChatMode } from "../preferences.ts";
import type { SpendingApi } from "./api.ts";
import { createEstimateRequester, type EstimateState, localCostEstimate, NO_ESTIMATE } from "./estimate.ts";

interface CostOptions extends Pick<OpenChat, "store" | "draft"> {
  planeOfDraft(): DataPlane;
  spending: SpendingApi;
}

export function createExpectedCost({ store, draft, planeOfDraft, spending }: CostOptions) {
  const { getState: get, setState: set } = store;

  const estimates = createEstimateRequester({
    api: spending,
    onState: showEstimate,
    estimateHere: () => {
      const { activeModel: model, contextEnabled } = get();
      const [prompt, strategy] = [draft.get(), strategyInForce(get())];
      const earlier = earlierMessages(get());
      return localCostEstimate({ prompt, earlier, contextEnabled, strategy, model });
    },
  });

  function showEstimate(estimateState: EstimateState): void {
    const { status, estimate } = get().estimateState;
    if (status !== estimateState.status || estimate || estimateState.estimate) set({ estimateState });
  }

  function estimateDraft(): void {
    const { activeModel, contextPlane } = get();
    const strategy = strategyInForce(get());
    const prompt = draft.get();
    const isPickedHere = activeModel !== null && answersHere(activeModel.vendor);
    /** A chat can go on with a model on this computer while a vendor's is picked for all others. */
    const staysHere = !isPickedHere && findReader(get(), draft.store.getState()) !== undefined;
    const tokensOnly = isPickedHere || staysHere;
    // The service is told nothing of a private draft, not even to estimate it.
    if (!isAnonymous(get()) && !tokensOnly && !isPrivatePlane(planeOfDraft())) {
      const model = activeModel ? { vendor: activeModel.vendor, modelId: activeModel.modelId } : undefined;
      estimates.request({ prompt, model, strategy, mode: planeToChatMode(contextPlane) });
      return;
    }
    estimates.cancel();
    const earlier = earlierMessages(get());
    const estimate = localCostEstimate({ prompt, earlier, model: staysHere ? null : activeModel });
    showEstimate(prompt.trim() ? { status: "ready", estimate, tokensOnly } : NO_ESTIMATE);
  }

  async function loadLimits(): Promise<void> {
    const anonymous = isAnonymous(get());
    if (anonymous) set({ limits: null });
    else {
      const limits = await spending.getLimits().catch(() => undefined);
      if (limits && !isAnonymous(get())) set({ limits });
    }
  }

  return { estimateDraft, loadLimits, cancelEstimate: estimates.cancel };
}
