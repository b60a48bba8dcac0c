/** Translates the body of a chat turn into a request to the assistant. */

import { type TurnBody, turnBody } from "#common/api/chat.ts";
import { dropInvisible } from "#common/knownTricks.ts";
import { oneOf } from "#common/normalise.ts";
import { isLocalVendor } from "#common/vendors.ts";
import { CHAT_MODES } from "#common/vocabulary.ts";
import { REASONING_EFFORTS } from "#node/vendors/capabilities.ts";
import { readConversation, readKeys, stayWith } from "../../../services/assistant/callers.ts";
import { chooseLayers } from "../../../services/assistant/contextLayers.ts";
import { parsePin } from "../../../services/assistant/models.ts";
import type { ContextLayer, PrivacyMode, TurnRequest } from "../../../services/assistant/types.ts";
import { readAttachments } from "./attachments.ts";

export type Caller = Pick<TurnRequest, "accountId" | "signal" | "program"> & {
  readonly privacyMode: PrivacyMode;
};

type ContextFields = Pick<
  TurnBody,
  "session_id" | "answered_here" | "project_id" | "prompt_options" | "quick_toggles" | "behavior_id"
>;

/** The part of a request that decides which instructions and memories the model gets. */
export function readContextOptions(body: ContextFields & { compact?: boolean | undefined }) {
  const { prompt_options: options, quick_toggles: toggles } = body;
  return {
    layers: chooseLayers(options),
    profile: options.system_prompt,
    ...readConversation(body),
    projectId: options.project_id,
    personaId: body.behavior_id ?? undefined,
    retrieval: {
      strategy: options.context_strategy,
      pinnedSourceIds: options.pinned_source_ids,
      excludedSourceIds: options.excluded_source_ids,
      usedMemoryIds: options.used_memory_ids,
      keepsAllMessages: body.compact === false,
    },
    style: {
      tone: options.tone,
      length: options.length_target,
      toggles: Object.keys(toggles).filter((id) => toggles[id] === "on"),
    },
  } satisfies Partial<TurnRequest>;
}

/** The header and the body can each ask for privacy; the stricter one holds. */
function choosePrivacyMode({ prompt_options, prefs_override }: TurnBody, header: PrivacyMode): PrivacyMode {
  if (prompt_options.ephemeral) return "incognito";
  return header === "smart" && prefs_override.privacy_sensitive ? "private" : header;
}

const isChosen = (pin: string | null | undefined): pin is string => Boolean(pin) && pin !== "auto";

function readChatTurn(body: TurnBody, caller: Caller): TurnRequest {
  const { prompt_options: options, prefs_override: override, flags } = body;
  const privacyMode = choosePrivacyMode(body, caller.privacyMode);
  // A private turn that is also ephemeral counts as incognito, and must keep its redaction.
  const isPrivate = privacyMode === "private" || caller.privacyMode === "private";
  const asWritten = body.quick_toggles["redact-secrets"] === "off" ? "as-written" : undefined;
  return {
    ...caller,
    ...readContextOptions(body),
    ...readAttachments(body.attachments),
    earlierPictures: body.earlier_pictures,
    purpose: "chat",
    prompt: body.prompt,
    messages: body.context.flatMap(({ role, content }) => (content === "" ? [] : { role, content })),
    askedAt: body.context.flatMap(({ role, at }) => (role === "user" ? Date.parse(at ?? "") : [])),
    turnIndex: body.turn_idx ?? body.context.length,
    timeZone: body.time_zone,
    mode: oneOf(body.mode, CHAT_MODES, "auto" as const),
    verifyLevel: body.verify_level,
    // A chat turn names all keys that the user has: with none, the remembered ones are dropped.
    keys: body.endpoints && (readKeys(body.endpoints) ?? []),
    pin: [options.model_pin, override.__forced_model].find(isChosen),
    isDefaultPin: options.default_pin,
    isStandingPin: options.standing_pin,
    routing: {
      preferred: [options.primary_model, override.preferred_model, override.preferred_vendor].filter(
        isChosen,
      ),
      blockedVendors: override.blocked_vendors,
      quality: flags.cheap ? "cheap" : flags.careful ? "careful" : undefined,
      webSearch: options.web_search,
    },
    settings: {
      temperature: options.temperature,
      topP: options.top_p,
      maxTokens: options.max_tokens,
      reasoning: oneOf(options.reasoning, REASONING_EFFORTS, undefined),
    },
    privacyMode,
    redaction: isPrivate ? "always" : asWritten,
    redactedInstructions: isPrivate ? body.redacted_instructions : undefined,
    hiddenWords: body.hidden_words,
    standIns: body.stand_ins,
    appliesPolicies: options.apply_policy,
    remembersFiles: body.attachment_memory,
    keepsOriginals: body.retain_attachments,
    isUnsaved: options.unsaved,
  };
}

/** Everybody on a board reads the answer, so it draws on no personal memory. */
const BOARD_LAYERS: readonly ContextLayer[] = ["guidelines", "goals"];

export function readTurnRequest(body: TurnBody, caller: Caller): TurnRequest {
  const bare = {
    ...{ ...caller, ...readConversation(body) },
    // A whiteboard's notes are also others', and what can't be seen nobody has read.
    ...{ prompt: dropInvisible(body.prompt), keys: readKeys(body.endpoints) },
  };
  if (body.purpose) {
    const pin = [body.prompt_options.model_pin].find(isChosen);
    const vendor = pin && parsePin(pin)?.vendor;
    // The cheapest model of the picked one's vendor will do, and no further vendor reads it.
    const routing = { quality: "cheap", ...stayWith(pin) } as const;
    const own = isLocalVendor(vendor) ? pin : undefined;
    return { ...bare, purpose: "command", redaction: "always", pin: own, routing };
  }
  if (body.whiteboard_id !== undefined) {
    const isRaw = body.prompt_options.context_strategy === "off";
    const context = { layers: BOARD_LAYERS, personaId: body.behavior_id ?? undefined };
    return { ...bare, ...(!isRaw && context), purpose: "whiteboard", redaction: "always" };
  }
  if (!body.mode && !body.stream) return { ...bare, purpose: "whiteboard", redaction: "always" };
  const isSecondLook = body.verify_level === "full" && body.stream === undefined && !body.endpoints;
  if (isSecondLook) return { ...bare, purpose: "verification", verifyLevel: "full" };
  return readChatTurn(body, caller);
}

/** What the request asks for and the service never does, whichever model answers. */
export function listUnsupported({ prompt_options: { reasoning = "auto" } }: TurnBody): string[] {
  return oneOf(reasoning, ["auto", ...REASONING_EFFORTS], undefined) ? [] : ["reasoning"];
}

/** For a simple API key: what is asked stays, while how it is answered is left to the account's settings. */
export function withoutAdvancedParameters(body: TurnBody): TurnBody {
  const { prompt, context, attachments, endpoints, session_id, turn_idx, stream, confirm_token, mode } = body;
  const { project_id, ephemeral } = body.prompt_options;
  return {
    ...turnBody.parse({
      prompt,
      prompt_options: { project_id, ephemeral },
      prefs_override: { privacy_sensitive: body.prefs_override.privacy_sensitive },
    }),
    ...{ context, attachments, endpoints, session_id, turn_idx, stream, confirm_token, mode: mode && "auto" },
  };
}

/** For a program: rules and redaction bound what it may send. Only the account's own settings lift them. */
export function withoutExemptions(body: TurnBody): TurnBody {
  const { apply_policy: isWanted, ...options } = body.prompt_options;
  return {
    ...body,
    prompt_options: isWanted ? body.prompt_options : options,
    quick_toggles: { ...body.quick_toggles, "redact-secrets": "on" },
  };
}
