/** What the web app and the service exchange in one AI turn. Field names are those on the wire. */
import type { ChatMode } from "../vocabulary.ts";

export type { ChatMode };

/** "auto", or "<vendor>:<model id>". */
export type ModelPin = string;

export interface WireAttachment {
  name: string;
  type: string;
  size: number;
  /** The file's whole data URL. */
  content_base64?: string;
  /** It came with an earlier question of the conversation, and goes along again where the model can read it. */
  earlier?: true;
}

export interface PromptOptions {
  primary_model?: string;
  /** Null lets the service choose. */
  model_pin: ModelPin | null;
  /** The pin is a default and nobody's choice: another model answers what it cannot read. */
  default_pin?: true;
  /** The pin comes from the user's settings, and was not picked for this conversation. */
  standing_pin?: true;
  temperature: number;
  top_p?: number;
  max_tokens?: number | undefined;
  system_prompt?: string;
  web_search: boolean;
  reasoning: string;
  /** The client stores the conversation itself. */
  save_history: false;
  /** The user keeps this turn out of the history. */
  unsaved?: true;
  inject_context: boolean;
  rag_breadth?: string;
  prompt_engineering: boolean;
  apply_policy: boolean;
  apply_memory: boolean;
  /** The routing plan comes first, and the turn waits for the user's agreement. */
  show_preview: boolean;
  /** The same, but only for a turn that will search the web. */
  preview_if_risky: boolean;
  project_id?: string;
  ephemeral: boolean;
  rephrase_mode?: string;
  context_strategy?: string;
  pinned_source_ids?: string[];
  excluded_source_ids?: string[];
  /** The memories that earlier answers of this conversation were given. */
  used_memory_ids?: string[];
  tone?: string;
  length_target?: string;
}

export interface PrefsOverride {
  preferred_vendor?: string;
  ai_preference?: string;
  __forced_model?: ModelPin;
  preferred_model?: ModelPin;
  privacy_sensitive?: true;
  blocked_vendors?: string[];
}

export type QuickToggles = Record<string, "on" | "off">;

/** The body of a chat turn. */
export interface OrchestrateRequest {
  prompt: string;
  session_id: string;
  /** A model on this computer has answered the conversation last. */
  answered_here?: true;
  turn_id: string;
  /** How many messages stand before this turn. */
  turn_idx: number;
  time_zone?: string;
  mode: ChatMode;
  context: { role: "user" | "assistant"; content: string }[];
  flags: { cheap?: true; careful?: true };
  /** The user's vendor keys in clear: never log or store them. */
  endpoints: Record<string, { api_key: string }>;
  task_class: string;
  attachments: WireAttachment[];
  earlier_pictures?: number | undefined;
  prompt_options: PromptOptions;
  quick_toggles: QuickToggles;
  behavior_id?: string;
  prefs_override?: PrefsOverride;
  verify_level: string;
  stream: boolean;
  redacted_instructions?: Record<string, string>;
  hidden_words?: string[];
  stand_ins?: Record<string, string> | undefined;
  compact?: false;
  attachment_memory?: true;
  retain_attachments?: true;
  confirm_token?: string;
}

export interface TraceStage {
  stage: string;
  label?: string;
  /** `running`, `done`, `skipped`, `failed`, `error`, `timeout` or `cancelled`. */
  status?: string;
  skipped?: boolean;
  ts?: number;
  started_at?: number;
  duration_ms?: number;
  detail?: string;
  tokens_in?: number;
  tokens_out?: number;
  cost?: number;
  model?: ModelPin;
  sources?: { title?: string; id?: string; score?: number; tokens?: number }[];
}

export interface TraceTiming {
  scope?: "first_safe_token" | "completion";
  total_ms?: number;
  provider_ms?: number;
  driftwell_overhead_ms?: number;
}

export interface Usage {
  input_tokens?: number;
  output_tokens?: number;
  total_tokens?: number;
  cost_usd?: number;
  /** A model's price is not known, so `cost_usd` is an estimate. */
  cost_unknown?: boolean;
  latency_ms?: number;
  cache_read_tokens?: number;
  cache_creation_tokens?: number;
  reasoning_tokens?: number;
  tool_calls?: number;
}

export interface Attribution {
  vendor?: string;
  model?: string;
  role?: string;
}

export interface ContextSource {
  id?: string;
  title?: string;
  score?: number;
  tokens?: number;
  snippet?: string;
  /** `canonical-memory` for a saved memory. */
  source?: string;
  scope_type?: string;
  scope_id?: string;
  project_id?: string;
  stale?: boolean;
  canonical_memory_id?: string;
  canonical_revision?: number;
  canonical_source_id?: string;
  can_mutate?: boolean;
}

/** The memory that went into a turn. */
export interface ContextMeta {
  retrieved_count?: number;
  chunks_used?: number;
  chunk_count?: number;
  top_score?: number;
  mean_score?: number;
  tokens_used?: number;
  tokens_injected?: number;
  strategy?: string;
  conversation_turns?: number;
  summary?: string;
  sources?: ContextSource[];
}

/** The service's check of one answer. */
export interface ReplyVerification {
  verdict?: string;
  score?: number;
  verify_level?: string;
  auto_upgraded?: boolean;
  claims?: {
    id?: string;
    status?: string;
    text?: string;
    type?: string;
    evidence?: { type?: string; supports?: boolean; verdict?: string; url?: string }[];
  }[];
  flags?: { code?: string; severity?: string; details?: string }[];
  evidence_summary?: {
    agreement_pct?: number;
    web_corroborated?: number;
    numerical_verified?: number;
    citations_validated?: number;
  };
}

/** What the chat reads of a comparison that it asked for to check an answer. */
export interface VerifyResult {
  claims?: {
    agreement?: string;
    text?: string;
    canonical_text?: string;
    representative?: string;
    contradiction?: { model: string; quote: string };
  }[];
  synthesis?: string;
  sources?: { model?: ModelPin; ok?: boolean; text?: string }[];
  meta?: { models_used?: number };
  /** What the check has cost, in US dollars and tokens. */
  cost?: number;
  input_tokens?: number;
  output_tokens?: number;
  /** In their place, of a check that failed. */
  usage?: Usage;
}

export interface ModelCall {
  vendor?: string;
  model?: string;
  role?: string;
  latency_ms?: number;
  cost_usd?: number;
}

/** What one of several models answered to a question. */
export interface ModelResponse {
  vendor?: string;
  model?: string;
  content?: string;
  cost_usd?: number;
  latency_ms?: number;
  /** Why it gave no answer. */
  error?: string;
}

export type Redaction = string | { type?: string; field?: string; reason?: string; count?: number };
export type PolicyAction = string | { action?: string; code?: string };

export interface PromptEngineering {
  rephrase_mode?: string;
  tone?: string;
  length_target?: string;
  original_prompt_tokens?: number;
  engineered_prompt_tokens?: number;
}

export interface CompactionStats {
  active?: boolean;
  /** The conversation's oldest messages, which the model did not get. */
  messages_left_out?: number;
  total_saved?: number;
  pct_saved?: number;
  phases?: {
    layer?: string;
    strategy?: string;
    tokens_before?: number;
    tokens_after?: number;
    lossless?: boolean;
  }[];
}

export interface ToolChainStep {
  step_id?: string;
  role?: string;
  action_name?: string;
  /** Other spellings of `action_name` in stored traces. */
  actionName?: string;
  tool_name?: string;
  vendor?: string;
  model?: string;
  duration_ms?: number;
  status?: string;
  descriptor_signature?: string;
  summary?: string;
}

export interface CaptureManifest {
  capture_path?: string;
  content_hash?: string;
}

export interface TraceDetails {
  timeline?: { t_ms?: number; stage?: string; status?: string; detail?: string }[] | null;
  routing_decision?: string | Record<string, unknown> | null;
  policy_actions?: PolicyAction[] | null;
  /** The rule whose text stands in the answer's place. Without an id it is a team's, which only its owner can open. */
  blocked_by?: { id?: string; name: string } | null;
  redactions?: Redaction[] | null;
}

/** What a finished answer says about itself; the chat keeps all of it with the message. */
export interface ReplyDetails extends TraceDetails {
  message_id?: string;
  model?: string | null;
  vendor?: string | null;
  mode?: string;
  usage?: Usage | null;
  summary?: { escalations?: number; total_cost_usd?: number; total_ms?: number };
  latency_ms?: number | null;
  attribution?: Attribution[];
  trace?: TraceDetails & { steps?: { kind?: string }[] };
  trace_text?: string;
  trace_stages?: TraceStage[];
  timing?: TraceTiming | null;
  stages?: { draft?: string; critique?: string; refined?: string };
  model_calls?: ModelCall[] | number;
  council_responses?: ModelResponse[];
  /** One model has answered, and the question is one on which several answers are worth having. */
  may_ask_several?: boolean;
  /** Several models were to answer, and this is the answer of one that no other has added to or checked. */
  lone_answer?: boolean;
  search_results?: { sources?: { url?: string; title?: string }[] };
  verification?: ReplyVerification | null;
  context_meta?: ContextMeta | null;
  alternate_costs?: unknown;
  cache_hit?: boolean;
  degraded?: boolean;
  degraded_reason?: string;
  cutoff_flagged?: boolean;
  cutoff_date?: string | null;
  /** Text for the user when the answer broke off. */
  interrupted?: string | null;
  /** It only reached its length limit, so the model can go on where it stopped. */
  can_continue?: boolean;
  plan_steps?: unknown[];
  prompt_engineering?: PromptEngineering | null;
  compaction_stats?: CompactionStats | null;
  /** Names of the conversation's files that the service has, and gives to later questions by itself. */
  kept_files?: string[];
  /** Names of earlier files that went along with this question again. */
  earlier_files?: string[];
  /** Names of earlier files that came along again and that this model can't read. */
  unread_files?: string[];
  tool_chain?: ToolChainStep[] | null;
  capture_manifest?: CaptureManifest | null;
}

/** A finished answer: the JSON body, or the last event of a stream. */
export interface OrchestrateResult extends ReplyDetails {
  /** Wins over `content`. */
  answer?: string;
  content?: string;
  /** Whose key paid for the answer. */
  key_owner?: "own" | "team" | "shared";
  cost_usd?: number;
  ttft_ms?: number;
  vendor_ttft_ms?: number;
  engine_overhead_ms?: number;
  flush_ms?: number;
  fallback?: { from: string; to: string; reason?: string };
  rate_limit_fallback?: { original_vendor: string; fallback_vendor: string };
  /** Web search was on, and the model that had to answer in place of the first one has none. */
  unsearched?: boolean;
  model_switched?: { previous_vendor: string; new_vendor: string };
  byok_fallback?: boolean;
  byok_fallback_reason?: string;
  byok_error_code?: string;
  free_tier_notice?: string;
  budget_warning?: string;
  policy_redacted_count?: number;
}

/** Sent in place of an answer when the turn would be expensive. */
export interface ConfirmationRequired {
  type: "confirmation_required";
  estimated_cost_cents?: number;
  /** The limit that the turn would go over, in a sentence. */
  reason?: string;
  confirm_token: string;
  cached_match_available?: boolean;
  cached_match?: string | null;
  /** Which model would answer and why, for an account that wants to see this before every turn. */
  routing_plan?: string;
}

export interface CapViolationAction {
  label?: string;
  /** "pick_model" asks the question again of the model that `target` names. */
  kind?: "navigate" | "external" | "unlock" | "pick_model";
  target_web?: string;
  target?: string;
}

/** The body of a refusal that the chat shows as a card. */
export interface CapViolation {
  error?: string;
  message?: string;
  /** The parts of `message`, for a page that knows the user's time. */
  budget?: { reason: string; starts_anew: string; advice: string };
  action?: { primary?: CapViolationAction; secondary?: CapViolationAction };
}

/** One finding of the service's pseudonymiser. Offsets count UTF-16 units; the end is exclusive. */
export interface PseudonymSpan {
  start: number;
  end: number;
  token: string;
  pattern_id: string;
  pattern_label?: string;
  /** `built-in`, `custom` or `pack:<name>`. */
  source?: string;
}

/** The tokens that the service expects to add to a prompt. */
export interface InjectionEstimate {
  total_tokens?: number;
  memory_tokens?: number;
  persona_tokens?: number;
  goals_tokens?: number;
  family_tokens?: number;
  primitives_tokens?: number;
  other_tokens?: number;
}
