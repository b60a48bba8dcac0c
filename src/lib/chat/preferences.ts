/** The chat's choices that hold for all conversations in this browser. */
import type { ModelPin } from "#common/chat/wire.ts";
import { localStore, readStoredObject } from "#ui/helpers/storage.ts";
import { useStoredChoice } from "../preferences/useStoredChoice.ts";

export const DEFAULT_CHAT_PREFS = {
  budget: "balanced",
  showPreview: false,
  showCost: true,
  autoAccept: true,
  approvalPolicy: "risky",
  planShowRoute: true,
  planShowContext: true,
  planShowCost: true,
  planShowTools: true,
  saveHistory: true,
  temperatureAuto: true,
  temperature: 0.7,
  systemPrompt: "",
  reasoning: "auto",
  injectContext: true,
  ragBreadth: "auto",
  promptEngineering: true,
  applyPolicy: true,
  applyMemory: true,
  primaryModel: "auto",
  /** 0 for no limit: models think first, and what they think counts towards it. */
  maxTokens: 0,
  webSearch: false,
  ephemeral: false,
  modelPin: "auto" as ModelPin,
  modelPinExplicit: false,
};

/**
 * The inferred fields are wide: `budget` is any string, not just "balanced". Only `modelPin` is
 * narrowed, by its cast.
 */
export type ChatPrefs = typeof DEFAULT_CHAT_PREFS;

/** The entries that name a field of `defaults` and have its type. Stored values may be anything. */
export function pickLike<T extends object>(defaults: T, values: object): Partial<T> {
  // `Object.hasOwn` keeps out inherited names such as "toString". Only the kind of a value is
  // compared: for `verify_level`, a stored 3 is dropped while another string is kept.
  const fits = ([key, value]: [string, unknown]) =>
    Object.hasOwn(defaults, key) && typeof value === typeof defaults[key as keyof T];
  return Object.fromEntries(Object.entries(values).filter(fits)) as Partial<T>;
}

const DEFAULT_VERIFICATION = {
  verify_level: "off",
  web_grounding: "factual_only",
  citation_required: "off",
  topic_auto_trigger: false,
};

export type VerificationPrefs = typeof DEFAULT_VERIFICATION;

/**
 * The stored entries are spread last, so they win, and a field that is missing or of another type
 * keeps its default. Storage is read anew at each call.
 */
export const loadVerificationPrefs = (): VerificationPrefs => ({
  ...DEFAULT_VERIFICATION,
  ...pickLike(DEFAULT_VERIFICATION, readStoredObject(localStore, "dw_verification_prefs")),
});

const FREE_TIER_KEY = "dw_free_tier_disclosure_dismissed";

/**
 * Nothing but the exact string "1" counts as dismissed, so a missing entry means that the notice
 * is still due.
 */
export const isFreeTierDisclosureDismissed = (): boolean => localStore.get(FREE_TIER_KEY) === "1";
export const dismissFreeTierDisclosure = (): void => localStore.set(FREE_TIER_KEY, "1");

export type ChatDesign = "classic" | "clean";

const DESIGN_KEY = "dw_chat_design";
const DESIGN_CHANGED = "dw:chat-design-changed";

/**
 * Whatever is not exactly "clean", a missing entry included, gives "classic".
 */
const toDesign = (value: unknown): ChatDesign => (value === "clean" ? "clean" : "classic");
const readDesign = () => toDesign(localStore.get(DESIGN_KEY));

/**
 * The value is stored before the event goes out, because listeners run during `dispatchEvent` and
 * `readDesign` takes the design from storage. In the other order they would read the old one.
 */
function setChatDesign(value: string): void {
  const design = toDesign(value);
  localStore.set(DESIGN_KEY, design);
  window.dispatchEvent(new CustomEvent(DESIGN_CHANGED, { detail: { design } }));
}

export const useChatDesign = (): readonly [ChatDesign, typeof setChatDesign] => [
  useStoredChoice(readDesign, { changed: DESIGN_CHANGED }),
  setChatDesign,
];
