/** What a vendor's refusal is about, read from its status and its body: each vendor has its own words for it. */
import { asRecord, parseJson } from "#common/normalise.ts";
import { DAY_MS, HOUR_MS, MINUTE_MS } from "#common/periods.ts";
import type { VendorId } from "#common/vendors.ts";

export type RefusalCode =
  | "PROVIDER_AUTH"
  | "PROVIDER_QUOTA"
  | "PROVIDER_RATE_LIMITED"
  | "PROVIDER_UNAVAILABLE"
  | "PROVIDER_MODEL_GONE"
  | "PROVIDER_REFUSED";

const OUT_OF_CREDIT =
  /insufficient[_ ](?:quota|credit|balance)|credit balance is too low|(?:any|all available) credits|(?:spend|spending|usage) (?:limit|cap)|\bkey limit exceeded|credits are depleted|billing_(?:not_active|hard_limit)|free-models-per-day|calls \/ month/i;
/** Of a model that a free key can't ask at all, in Google's words and in our own. Waiting never helps. */
const NEEDS_BILLING = /\blimit: 0\b|only with billing/;

export const needsBilling = (reason: string): boolean => NEEDS_BILLING.test(reason);

/**
 * What a free key may ask this model in a day is used up. Google advises to ask again in some seconds all the same, and its
 * other models have a limit of their own.
 */
const USED_UP_TODAY = /PerDay|no more questions today/;

export const isUsedUpToday = (reason: string): boolean => USED_UP_TODAY.test(reason);

/** A router counts the questions to all of its free models together. Whoever asks only these has no balance to top up. */
export const hasNoFreeAnswersLeft = (reason: string): boolean => /free-models-per-day/.test(reason);

/**
 * Mistral's free keys may find one model busy for hours, and its others free. So may OpenRouter's users its free models. At
 * Groq and Cerebras each model has a limit for the day, which a long chat soon uses up.
 */
const NO_ROOM = new RegExp(
  [
    "tier capacity exceeded|rate-limited upstream|no room for more questions",
    "\\bon (?:tokens|requests) per day|per day limit exceeded",
  ].join("|"),
  "i",
);

export const hasNoRoom = (reason: string): boolean => NO_ROOM.test(reason);

/** Whether this model alone is closed to the key. */
export const isClosedToKey = (reason: string): boolean =>
  needsBilling(reason) || isUsedUpToday(reason) || hasNoRoom(reason);

/** In some countries, a router may not offer the models of some makers. They are there again once their user has left. */
const CLOSED_HERE = /\bnot (?:available|supported|offered) in your (?:country|region|location|territory)\b/i;

export const isClosedHere = (reason: string): boolean => CLOSED_HERE.test(reason);

/** Longer than what the account may ask within a minute. Some vendors call that a busy moment, and waiting never helps. */
const ABOVE_LIMIT = /request too large/i;

/** A "string too long" is a single field, such as a name, and what "took too long" a busy service. */
const TOO_LONG = new RegExp(
  [
    "context[_ ](?:length|window)|maximum (?:context|prompt)|request too large|(?<!string |took |service )too long",
    "exceeds? the (?:maximum|model's) .{0,200}token|tokens in the prompt cannot exceed",
    "reduce the length of (?:the|your) (?:input|messages|prompt)",
    "too many tokens:|max_new_tokens`? must be|exceed context limit",
  ].join("|"),
  "i",
);

/** Whether the question has more than the model can read. */
export const isTooLong = (reason: string): boolean => TOO_LONG.test(reason);

/** The longer the chat, the more of the computer's memory Ollama wants for it. */
const SHORT_OF_MEMORY = /requires more system memory|out of memory/i;

/** Whether the question may be answered with fewer of the messages before it. */
export const asksForLess = (reason: string): boolean => isTooLong(reason) || SHORT_OF_MEMORY.test(reason);

/** Not only with 404: a model that is retired or not open to this account is a plain wrong request to some. */
const GONE_MODEL = [
  /"(?:model_not_found|model_decommissioned|model_not_available|invalid_model)"/,
  // Whoever owns the account has to do something for this model alone.
  /"model_(?:permission_blocked|terms_required)|must be verified to use/i,
  /(?:invalid|unknown) model|model not (?:exist|found)|not a valid model|no endpoints found/i,
  /\bmodel (?:\S+ )?(?:is|was|has been) (?:no longer|not (?:available|supported)|retired|deprecated|decommissioned|removed|shut down)/i,
];
/** Many vendors let an account choose which models a key may ask, and some say so in a sentence alone. */
const NO_ACCESS =
  /(?:\bno|\bnot|n't) (?:\w+ ){0,3}(?:access|authori[sz]ed|permission|allowed) to .{0,60}\bmodel\b/i;
/** A router has the model, but not for this question or with these settings of the account. */
const NOT_FOR_THIS = /no endpoints found (?:that|matching)|no allowed providers|data policy/i;
/** Another thing that is missing, such as a deployment at Azure or a file, is its user's to mend. */
const NAMES_A_MODEL = /\bmodels?\b/i;

const isModelGone = (status: number, text: string): boolean =>
  !NOT_FOR_THIS.test(text) &&
  (GONE_MODEL.some((words) => words.test(text)) ||
    (status === 403 && NO_ACCESS.test(text)) ||
    (status === 404 && NAMES_A_MODEL.test(text)));

/** Google and xAI tell of a wrong or expired key as of any other wrong request. */
const WRONG_KEY = /"API_KEY_INVALID"|\bAPI key (?:not valid|expired)\b|\bincorrect API key provided/i;

/** A right key that its owner has made for other things: another one would not help, but what the vendor says does. */
const LACKS_PERMISSION = /"missing_scope"|\bmissing scopes?:/i;

/** Where a refusal repeats what was asked: words such as "unknown model" are the user's there. */
const REPEATED = ["flagged_input", "input"];

/** `reply` is the refusal's body, parsed or as it came. */
export function readRefusalCode(status: number, reply: unknown): RefusalCode {
  const leaveOut = (name: string, value: unknown) => (REPEATED.includes(name) ? undefined : value);
  const text = typeof reply === "string" ? reply : (JSON.stringify(reply, leaveOut) ?? "");
  if (
    status === 402 ||
    OUT_OF_CREDIT.test(text) ||
    (status === 429 && (needsBilling(text) || isUsedUpToday(text)))
  )
    return "PROVIDER_QUOTA";
  if (status === 401 && LACKS_PERMISSION.test(text)) return "PROVIDER_REFUSED";
  if (status === 401 || (status === 400 && WRONG_KEY.test(text))) return "PROVIDER_AUTH";
  if (status === 429) return ABOVE_LIMIT.test(text) ? "PROVIDER_REFUSED" : "PROVIDER_RATE_LIMITED";
  if (status >= 500) return "PROVIDER_UNAVAILABLE";
  return isModelGone(status, text) ? "PROVIDER_MODEL_GONE" : "PROVIDER_REFUSED";
}

const UNITS_MS = { d: DAY_MS, h: HOUR_MS, m: MINUTE_MS, s: 1_000, ms: 1 } as const;
/** "Please try again in 13m32.5s." Google says it in its words alone, and others there more exactly. */
const NAMED_PAUSE = /\b(?:retry|try again) in ((?:\d+(?:\.\d+)?(?:ms|[dhms]))+)/i;

/** How long the vendor asks to wait; undefined where it doesn't say. */
export function readPauseMs(headers: Headers, reply: string): number | undefined {
  const ms = Number.parseFloat(headers.get("retry-after-ms") ?? "");
  if (Number.isFinite(ms)) return ms;
  const after = headers.get("retry-after");
  const seconds = Number(after);
  const pause = after && (Number.isFinite(seconds) ? seconds * 1_000 : Date.parse(after) - Date.now());
  if (typeof pause === "number" && Number.isFinite(pause)) return pause;
  const named = NAMED_PAUSE.exec(reply)?.[1]?.toLowerCase();
  return named
    ?.match(/(?<![\d.])[\d.]+[a-z]+/g)
    ?.reduce(
      (sum, part) =>
        sum + Number.parseFloat(part) * UNITS_MS[part.replace(/[\d.]+/, "") as keyof typeof UNITS_MS],
      0,
    );
}

/**
 * Longer than what the key may ask within a minute. Anthropic calls that a busy moment too: its headers alone tell that nothing
 * of the minute was used.
 */
export function isAboveMinute(headers: Headers, reply: string): boolean {
  const [limit, left] = ["limit", "remaining"].map((what) =>
    headers.get(`anthropic-ratelimit-input-tokens-${what}`),
  );
  return Boolean(limit) && limit === left && /input tokens per minute/i.test(reply);
}

/** A vendor's reply without the key that some repeat in it. A model on this computer has none. */
export const hideCredential = (text: string, credential: string): string =>
  credential ? text.replaceAll(credential, "…") : text;

/** What an error gives as its reason: a whole reply, an event, or a part of one. Each vendor puts it elsewhere. */
export function readReason(reply: unknown): string | undefined {
  if (typeof reply === "string") return reply.trim() || undefined;
  if (Array.isArray(reply)) return reply.map(readReason).find(Boolean);
  const { error, message, detail, loc, msg, metadata } = asRecord(reply);
  // A router only says that a vendor has refused, and puts the vendor's own reply beside that.
  const { raw } = asRecord(metadata);
  if (typeof raw === "string" && raw.trim()) return readReason(parseRefusal(raw)) ?? raw;
  // Whoever checks a request field by field names the one that is wrong.
  if (typeof msg === "string" && Array.isArray(loc)) return `${loc.slice(1).join(".")}: ${msg}`;
  const places = [typeof error === "object" ? error : undefined, message, error, detail, msg];
  return places.map((place) => (place ? readReason(place) : undefined)).find(Boolean);
}

/** A refusal's body. A server between here and the vendor answers with a web page, whose title says what it wants. */
export function parseRefusal(text: string): unknown {
  if (!text.trimStart().startsWith("<")) return parseJson(text) ?? text;
  return /<title[^<>]*>([^<]*)/i.exec(text)?.[1]?.trim() || "It came as a web page, maybe from a firewall.";
}

/** The reason fit to be shown. */
export function readErrorReason(reply: unknown, credential: string): string | undefined {
  const reason = readReason(reply);
  return reason && hideCredential(reason, credential).slice(0, 300);
}

/**
 * Whether the vendor takes this question in OpenAI's newer form alone: GPT-6 with tools, and the "pro" models always. A
 * deployment's name at Azure doesn't tell which model it stands for, so only the refusal does.
 */
export const asksForNewerForm = (vendor: VendorId, refusal: string): boolean =>
  (vendor === "openai" || vendor === "azure") && /\bv1\/responses\b|\bnot a chat model\b/.test(refusal);
