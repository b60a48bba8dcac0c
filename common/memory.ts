/** Memory as the service and the pages both know it. */

export const MEMORY_SCOPE_TYPES = ["individual", "project", "team"] as const;
export const MEMORY_STATUSES = ["active", "pending_review", "expired", "tombstoned"] as const;
export const MEMORY_REVIEW_STATES = ["pending", "processing", "failed", "approved", "rejected"] as const;
export const MEMORY_DECISIONS = ["approve", "edit", "merge", "authoritative", "reject"] as const;
export const TOPIC_POLICIES = ["remember", "ask", "never"] as const;

/** In any language's letters. */
export const TOPIC = /^(?=.*[\p{L}\p{N}])[\p{L}\p{M}\p{N}_.-]{1,64}$/u;

/** What a statement that was found in a conversation is. */
export const MEMORY_KINDS = ["fact", "preference", "decision", "goal"] as const;
/** What a memory can name. */
export const NAMED_TYPES = ["person", "place", "project"] as const;

export type MemoryKind = (typeof MEMORY_KINDS)[number];
export interface NamedThing {
  name: string;
  type: (typeof NAMED_TYPES)[number];
}

export type MemoryScopeType = (typeof MEMORY_SCOPE_TYPES)[number];
export type MemoryStatus = (typeof MEMORY_STATUSES)[number];
export type MemoryReviewState = (typeof MEMORY_REVIEW_STATES)[number];
export type MemoryDecision = (typeof MEMORY_DECISIONS)[number];
export type TopicPolicy = (typeof TOPIC_POLICIES)[number];

export interface MemoryScope {
  scope_type: MemoryScopeType;
  scope_id: string;
}

export interface MemoryEvidence {
  source_type: string;
  source_id?: string;
  authority: string;
  relation: string;
  evidence_json?: unknown;
}

/** Those that tell what a memory says now: what was said before a correction is no longer in it. */
export const tellersOf = <Source extends Pick<MemoryEvidence, "relation">>(
  sources: readonly Source[],
): readonly Source[] =>
  sources.slice(
    Math.max(
      0,
      sources.findLastIndex(({ relation }) => relation === "refinement"),
    ),
  );

/** The words by which a statement is known again. Of a deleted one, their keyed hashes. */
export interface FactTrace {
  terms: string[];
  /** The names and rare words among them: each alone gives the fact away to whoever knows what was asked. */
  names: string[];
  /** Of its numbers, by which "My son is 9" is another fact than "My son is 8". Earlier versions kept none. */
  figures?: string;
}

/** A fact that its user has corrected, withdrawn or deleted, or that has expired. */
export interface RetiredFact {
  /** Empty where the user has deleted it. */
  wording: string;
  /** What holds now; empty when nothing took its place. */
  present: string;
  /** Only a model on the user's computer was told what holds now, so no vendor is. */
  is_held_back?: true;
  /** The conversations that it was learned from. */
  said_in: string[];
  /** Since when it no longer holds, in milliseconds since 1970; null where that was never said. */
  until: number | null;
  /** The project that alone has ever had it. What another one's conversations say is about something else. */
  only_in?: string;
  /** It stood in a team's memory, where others may have written and removed it. */
  is_shared?: true;
  /** Stands in for the wording of a deleted fact. */
  erased?: FactTrace & { key: string };
  /** Never to be remembered, whatever was said about it. Such an entry has no wording. */
  topic?: string;
}

export interface MemoryRecord extends MemoryScope {
  id: string;
  summary: string;
  /** Text, or the JSON value of a typed profile field. */
  body: unknown;
  status: MemoryStatus;
  pinned: boolean;
  current_revision?: number;
  topics_json?: string[];
  source_tool: string;
  sources?: MemoryEvidence[];
  trust?: number;
  confidence: number;
  authority: string;
  sensitivity: string;
  expires_at: string | null;
  use_count?: number;
  last_used_at: string | null;
  created_at: string;
  updated_at: string;
  /** When the user said what it says now; of an imported chat, that is long before it was recorded. */
  said_at?: string;
  can_mutate?: boolean;
  kind?: MemoryKind;
  /** Its words are gone; number, action, time and reason of its revisions are left. */
  deleted?: true;
}

export interface MemoryRevision {
  revision_number: number;
  action: string;
  created_at: string;
  rationale: string;
}

export interface MemoryCitation {
  authority?: string;
  type?: string;
  quote?: string;
  evidence?: unknown;
}

/** A candidate that is not stored before the user has decided on it. */
export interface MemoryReview {
  id: string;
  reason: string;
  scopeType?: string;
  scope_type?: string;
  sourceTool?: string;
  source_tool?: string;
  state: MemoryReviewState;
  updatedAt: string;
  resolutionAction?: MemoryDecision | null;
  sourceAvailable?: boolean;
  candidate?: {
    content: unknown;
    saidAt?: string;
    targetMemoryId?: string | null;
    /** What that memory says at present. */
    known?: { content: unknown; saidAt: string };
    relation?: string;
    confidence?: number;
    trust?: number;
    sensitivity?: string;
    citations?: MemoryCitation[];
  };
}

export interface ProfileFieldDefinition {
  type: string;
  label?: string;
  sensitivity?: string;
}

export interface ProfileSchema {
  id: string;
  version: number;
  display_name: string;
  migration_rules?: unknown;
  definition: { fields: Record<string, ProfileFieldDefinition> };
}

export interface ProfileFieldValue {
  value: unknown;
  confidence: number;
  expiresAt: string | null;
  trace: { memoryId: string; revision: number };
}

export interface MemoryProfile {
  schema?: ProfileSchema;
  fields: Record<string, ProfileFieldValue>;
}

export interface TopicPreference {
  topic: string;
  policy: TopicPolicy;
  sensitiveConsent: boolean;
}

export interface VendorMemoryEntry {
  id: string;
  vendor_name: string;
  content?: string;
  imported_at?: string;
  created_at?: string;
  excluded?: boolean;
}

export interface VendorMemoryStatus {
  vendors: Record<string, { count: number; last_sync: string | null }>;
}

/** Names all that a team has noted, which goes along as one. It is no saved memory. */
export const TEAM_MEMORY_ID = "team-memory";

/** For a model, which else answers "Forget that" with "I have forgotten it". */
export const HOW_TO_FORGET =
  "You can't change what is saved: whoever wants something forgotten or corrected does it in the settings, under “What Corvane remembers”.";
/** The same in the window, which shows conversations alone. */
export const HOW_TO_FORGET_IN_WINDOW =
  "You can't change what is saved: whoever wants something forgotten removes its conversation under “Memory”, and corrects what their account remembers in the web app's settings, under “What Corvane remembers”.";

const FORGET =
  /(?<!\p{L})(?<!(?:n['’]t|not|never|nicht|non?|não|niet) )(?:forget|vergiss|vergess|oubli|olvid|diment|esque[cç]|vergeet|zapomn|zapome|glöm|glem|unohd|felejts|unut|lupakan|quên|[اإ]نس[ىي]?(?!\p{L}))|забуд|ξ[εέ]χ|שכח|فراموش|भूल जा|भुला|忘|잊|ลืม/iu;
/** "Forget that" shares no word with what is saved, so that nothing goes along with it which would tell the model how. */
export const asksToForget = (question: string): boolean => FORGET.test(question);

/** As a form shows it: a text unchanged, any other value as indented JSON. */
export const editableText = (value: unknown): string =>
  typeof value === "string" ? value : (JSON.stringify(value, null, 2) ?? "");

/** A text body unchanged, any other as compact JSON. */
export function memoryBodyText(body: unknown): string {
  if (body == null) return "";
  return typeof body === "string" ? body : JSON.stringify(body);
}

/** With quoted chats: a letter that was translated there says "I" too, and is newer than most memories. */
export const OF_OTHERS_TEXTS =
  "In earlier conversations the user also hands over texts, such as letters to be translated, or writes sentences to practise a language. The “I” of such a text is mostly somebody else, so take what it says for no fact about the user, unless it is an allergy.";

/** For whoever asks for all of it. What is delicate must be asked for by itself, and of many memories not all have room. */
export const NOT_ALL_TOLD =
  "What stands here may not be all that is remembered about the user: what is sensitive is left out, and so are the oldest of many memories. Tell them so, and that the web app's settings list all of it under “What Corvane remembers”.";
