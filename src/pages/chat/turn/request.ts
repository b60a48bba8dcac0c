/** Builds the body of a turn. A field that is undefined here is absent on the wire. */
import type { OrchestrateRequest, PrefsOverride, PromptOptions } from "#common/chat/wire.ts";
import { isBinaryAttachment } from "../../../lib/chat/attachments.ts";
import { contextPinRequestFields } from "../../../lib/chat/contextPins.ts";
import type { ConversationSettings } from "../../../lib/chat/conversationSettings.ts";
import type { ChatMessage } from "../../../lib/chat/messages.ts";
import { chosenModel, isModelPinExplicit, vendorOfPin } from "../../../lib/chat/models.ts";
import { type ChatPrefs, loadVerificationPrefs } from "../../../lib/chat/preferences.ts";
import { PLACEHOLDER } from "../../../lib/chat/privacy/placeholders.ts";
import { defaultQuickToggles } from "../../../lib/chat/quickToggles.ts";
import { browserTimeZone } from "../../../lib/format.ts";
import { isHistoryEncrypted } from "../../../lib/stores/auth.ts";
import { getVendorKeys } from "../../../lib/vault/vendorKeys.ts";
import { ownWords } from "../state/forHistory.ts";
import { listEarlierPictures, listLaterFiles } from "./earlierFiles.ts";
import type { OutboundTexts } from "./localStep.ts";
import type { Turn } from "./turn.ts";

const unless = (value: string, usual: string) => (value === usual ? undefined : value);

/** The options that decide what the service adds to a prompt. The estimate sends the same. */
export const injectionOptions = (
  settings: ConversationSettings,
  prefs: Pick<ChatPrefs, "injectContext" | "ragBreadth" | "systemPrompt" | "applyMemory" | "applyPolicy">,
  projectId: string | undefined,
) => ({
  ...contextPinRequestFields(settings.contextPins),
  project_id: projectId,
  apply_memory: prefs.applyMemory,
  apply_policy: prefs.applyPolicy,
  inject_context: settings.contextStrategy !== "off" && prefs.injectContext,
  context_strategy: unless(settings.contextStrategy, "smart"),
  rag_breadth: unless(prefs.ragBreadth, "auto"),
  tone: unless(settings.tone, "match"),
  length_target: unless(settings.lengthTarget, "auto"),
  system_prompt: unless(prefs.systemPrompt, ""),
});

/** "Send as written", raw mode and a refusal of rewriting promise the user's own words, so nothing may rephrase them. */
export const keepsWording = ({ plan, settings }: Turn): boolean =>
  Boolean(plan._skipPreview) || plan.promptEngineering === false || settings.contextStrategy === "off";

const MOST_MEMORIES = 50;

/** The service gives them again as they are now, so that a correction holds over what an earlier answer says. */
function listUsedMemories(messages: readonly ChatMessage[]): string[] | undefined {
  const ids = messages.flatMap(({ context_meta }) =>
    (context_meta?.sources ?? []).flatMap(({ canonical_memory_id }) => canonical_memory_id ?? []),
  );
  return ids.length > 0 ? [...new Set(ids.reverse())].slice(0, MOST_MEMORIES) : undefined;
}

export function promptOptions(turn: Turn, systemPrompt: string): PromptOptions {
  const { plan, settings } = turn;
  const { modelOptions } = plan;
  const { pinned, excluded } = settings.contextPins;
  const later = listLaterFiles(turn).map((name) => `file:${name}`);
  const contextPins = { pinned, excluded: [...excluded, ...later] };
  return {
    ...injectionOptions({ ...settings, contextPins }, { ...plan, systemPrompt }, turn.projectId),
    used_memory_ids: listUsedMemories(turn.earlierMessages()),
    primary_model: unless(plan.primaryModel, "auto"),
    model_pin: chosenModel(plan.turnModelOverride, plan.modelPin),
    ...(!plan.turnModelOverride && { standing_pin: true }),
    ...(!plan.turnModelOverride && !isModelPinExplicit(turn.page.getState().prefs) && { default_pin: true }),
    temperature: modelOptions.temperature ?? plan.temperature,
    top_p: modelOptions.top_p,
    max_tokens: modelOptions.max_output_tokens || plan.maxTokens || undefined,
    web_search: plan.webSearch,
    reasoning: modelOptions.reasoning ?? plan.reasoning,
    save_history: false,
    ...(!plan.saveHistory && { unsaved: true }),
    prompt_engineering: plan.promptEngineering,
    show_preview: plan.showPreview || plan.approvalPolicy === "always",
    preview_if_risky: plan.approvalPolicy === "risky",
    ephemeral: turn.ephemeral,
    rephrase_mode: keepsWording(turn) ? "none" : unless(settings.rephraseMode, "light"),
  };
}

function prefsOverride(pin: string | null, { privacy }: Turn): PrefsOverride | undefined {
  const vendor = vendorOfPin(pin) ?? pin ?? undefined;
  if (!pin && privacy === "smart") return undefined;
  return {
    preferred_vendor: vendor,
    ai_preference: vendor,
    __forced_model: pin ?? undefined,
    privacy_sensitive: privacy === "smart" ? undefined : true,
  };
}

const MOST_STAND_INS = 500;

/**
 * The contact details and numbers that this device has replaced in what leaves. They are for the service alone, and only
 * where it gets them with the chat that it saves: nothing that was said in private, and none where it can't read the chat.
 */
export function listStandIns(
  { conversation, plan, privacy }: Turn,
  { prompt, context }: Pick<OutboundTexts, "prompt" | "context">,
) {
  if (privacy !== "smart" || !plan.saveHistory || isHistoryEncrypted()) return undefined;
  const sent = [prompt, ...context.map(({ content }) => content)].join("\n").match(PLACEHOLDER);
  const open = conversation.getState().messages.filter(({ _privacy }) => _privacy !== "private");
  // In a later answer, the page has put back what was hidden in private.
  const said = [plan.prompt, ...open.map(ownWords)].join("\n");
  const found: [string, string][] = [];
  // A pasted list of customers has tens of thousands: those of the question come first, and the search ends with the last.
  for (const token of new Set(sent)) {
    if (found.length === MOST_STAND_INS) break;
    const value = /^\[(?:EMAIL|PHONE|SSN|CARD|NUMBER)_/.test(token) && conversation.reversalMap.get(token);
    if (value && said.includes(value)) found.push([token, value]);
  }
  return found.length > 0 ? Object.fromEntries(found) : undefined;
}

const FLAGS_BY_BUDGET = new Map<string, OrchestrateRequest["flags"]>([
  ["cheap", { cheap: true }],
  ["quality", { careful: true }],
]);

export function buildRequest(turn: Turn, texts: OutboundTexts): OrchestrateRequest {
  const { page, plan, privacy } = turn;
  const options = promptOptions(turn, texts.systemPrompt);
  const asWritten = plan._skipPreview && privacy !== "private";
  // The service has them from the first time. Kept once more, a text would take the place of a version that came later.
  const later = listLaterFiles(turn);
  const isOutdated = plan.attachments.some((file) => !isBinaryAttachment(file) && later.includes(file.name));
  const keepsFiles = privacy === "smart" && !isOutdated;
  return {
    prompt: texts.prompt,
    ...turn.name(),
    turn_id: turn.answerId,
    turn_idx: turn.countEarlier(),
    time_zone: browserTimeZone(),
    mode: plan.mode,
    context: texts.context,
    flags: FLAGS_BY_BUDGET.get(plan.budget) ?? {},
    endpoints: getVendorKeys(),
    task_class: plan.classified.task_class,
    attachments: texts.attachments,
    earlier_pictures: listEarlierPictures(turn).length || undefined,
    stand_ins: listStandIns(turn, texts),
    prompt_options: options,
    quick_toggles: { ...defaultQuickToggles(), ...(asWritten && { "redact-secrets": "off" }) },
    behavior_id: page.getState().activeBehavior?.id,
    prefs_override: prefsOverride(options.model_pin, turn),
    verify_level: loadVerificationPrefs().verify_level,
    stream: true,
    compact: page.host?.isCompactDisabled() ? false : undefined,
    attachment_memory: keepsFiles ? true : undefined,
    retain_attachments:
      keepsFiles && page.getState().keepOriginalFiles && plan.attachments.length > 0 ? true : undefined,
  };
}
