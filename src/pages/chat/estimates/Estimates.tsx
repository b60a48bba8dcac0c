/** The advanced composer's two lines: the settings that the next turn will use, and what it is expected to cost. */

import { WEB_SEARCH_TOKENS } from "#common/usage.ts";
import {
  costMultiplier,
  estimateFileTokens,
  estimateTokens,
  estimateTurnCost,
  RESEARCH_COSTS,
} from "../../../lib/chat/modeCosts.ts";
import { currentModelLabel, lastServedModel } from "../../../lib/chat/models.ts";
import { listTakenAlong, outboundText } from "../../../lib/chat/outbound.ts";
import { defaultQuickToggles } from "../../../lib/chat/quickToggles.ts";
import { projectsStore } from "../../../lib/stores/projects.ts";
import {
  useConversation,
  useConversationSettings,
  useConversationState,
  useModelNames,
  usePageState,
} from "../state/context.ts";
import { canSearch, hasCompanions, priceOf, settleModelPin } from "../state/modelPin.ts";
import { listFilesToResend } from "../turn/earlierFiles.ts";
import { injectionOptions } from "../turn/request.ts";
import { ContextSourcesLine } from "./ContextSourcesLine.tsx";
import { TokenPriceMeter } from "./TokenPriceMeter.tsx";
import { useExpectedMode } from "./useExpectedMode.ts";
import { useInjectionEstimate } from "./useInjectionEstimate.ts";
import "./estimates.css";

export default function Estimates() {
  const [settings, change] = useConversationSettings();
  const { composerPrivacy: privacy } = settings;
  const messages = useConversationState((state) => state.messages);
  const input = usePageState((state) => state.input);
  const prefs = usePageState((state) => state.prefs);
  const behaviorId = usePageState((state) => state.activeBehavior?.id);
  const conversation = useConversation();
  const projectId = projectsStore((state) => state.activeProject?.id);
  const modelPin = usePageState((state) => settleModelPin(state, settings));
  // A model set for this conversation wins over the pin that `settleModelPin` works out. Price,
  // companions and web search below all go by this result.
  const pin = settings.model ?? modelPin;
  const expectedMode = useExpectedMode();
  const modelNames = useModelNames();
  // The selector picks out the catalog, and the object that `priceOf` wants is built outside it. A
  // new object from within the selector would differ at each call.
  const price = priceOf({ catalog: usePageState(({ catalog }) => catalog) }, pin);
  const hasFurtherModels = usePageState((state) => hasCompanions(state, pin));
  const attachments = usePageState((state) => state.attachments);
  // A locked preference takes precedence over the user's own, even when it is false. On top of
  // that, the pinned model must be able to search.
  const searchesWeb = usePageState(
    (state) => (state.lockedPrefs.webSearch ?? state.prefs.webSearch) && canSearch(state, pin),
  );

  // Questions marked unsent or ephemeral are skipped, so the estimate falls back on one that has
  // really become part of the chat.
  const lastQuestion = messages.findLast(
    ({ role, _unsent, _ephemeral }) => role === "user" && !_unsent && !_ephemeral,
  );
  // Trimmed, so a draft of blanks counts as empty: the injection estimate then uses the last
  // question instead, and the estimated cost is null.
  const draft = input.trim();
  // In the private modes no draft leaves the device for an estimate.
  const injected = useInjectionEstimate(
    privacy === "smart"
      ? {
          input: draft || ((lastQuestion && outboundText(lastQuestion, privacy)?.trim()) ?? ""),
          prompt_options: injectionOptions(settings, prefs, projectId),
          session_id: conversation.id,
          behavior_id: behaviorId,
          quick_toggles: defaultQuickToggles(),
        }
      : null,
  );

  // Files of earlier turns may go out again and cost tokens again, so they are counted with the
  // new attachments. The next turn stands at the end of the conversation, hence no later messages.
  const earlierFiles = listFilesToResend({
    conversation,
    settings,
    privacy,
    plan: { attachments, injectContext: prefs.injectContext },
    earlierMessages: () => listTakenAlong(messages, privacy),
    laterMessages: () => [],
  });
  // The sum starts from what isn't message text: files, the flat figure for a web search, and what
  // the service would inject. While no injection estimate has arrived, that part counts as 0.
  const contextTokens = messages.reduce(
    (sum, { content }) => sum + estimateTokens(content.length),
    estimateFileTokens([...attachments, ...earlierFiles]) +
      (searchesWeb ? WEB_SEARCH_TOKENS : 0) +
      (injected?.total_tokens ?? 0),
  );
  // Everything but the mode is fixed here, because the same turn is priced twice: in its expected
  // mode and, for the checks, as a single answer.
  const estimate = (mode: string) => estimateTurnCost(input, mode, prefs.maxTokens, contextTokens, price);
  // Other models answer again to check an answer, as on the page "Compare".
  const checks = settings.verifyMode ? RESEARCH_COSTS.compare * estimate("single") : 0;
  // The checks come on top of the turn's own price. Without a draft this is null rather than 0,
  // which hides the amount in both lines.
  const estimatedCost = draft ? estimate(expectedMode) + checks : null;
  // When several models answer, the one that served last says little about the next turn, so it is
  // withheld from the label. " and others" is added only if the pinned model has companions to
  // ask.
  const asksSeveral = costMultiplier(expectedMode) > 1;

  return (
    <div className="estimates">
      <ContextSourcesLine
        settings={settings}
        readsMemory={privacy === "smart" && prefs.injectContext}
        onChange={change}
        modelLabel={currentModelLabel({
          turnModelOverride: settings.model,
          modelPin,
          lastServedModel: asksSeveral ? null : lastServedModel(messages),
          names: modelNames,
        }).concat(asksSeveral && hasFurtherModels ? " and others" : "")}
        estimatedCost={estimatedCost}
        sources={messages.findLast((message) => message.context_meta)?.context_meta?.sources ?? []}
      />
      <TokenPriceMeter
        expectedTokens={estimateTokens(input.length) + contextTokens}
        injected={injected}
        estimatedCost={estimatedCost}
        messages={messages}
      />
    </div>
  );
}
