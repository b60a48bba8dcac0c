/** Conversation bundles as they lie in a vault. `tesk-conversation.schema.json` holds their exact bounds. */

export type TeskModelRef = string | { id: string; provider?: string; snapshot_date?: string };

/**
 * Only `type` is required, and the compiler ties no other field to it: a "text" block without
 * `text` still type-checks, so a reader has to allow for the gap.
 */
export interface TeskContentBlock {
  type:
    | "text"
    | "image"
    | "file"
    | "code"
    | "thinking"
    | "artifact_ref"
    | "audio"
    | "video"
    | "pdf"
    | "latex";
  text?: string;
  code?: string;
  url?: string;
  /** Base64. */
  data?: string;
  id?: string;
  language?: string;
  filename?: string;
  signature?: string;
  model_visibility?: "visible" | "hidden";
  tokens?: number;
  mime_type?: string;
  duration_s?: number;
  title?: string;
  display?: boolean;
  size_bytes?: number;
}

/**
 * Both `url` and `data` may be absent, so an attachment can be a mere description without any
 * content to load.
 */
export interface TeskAttachment {
  id: string;
  mime_type: string;
  filename?: string;
  size_bytes?: number;
  url?: string;
  data?: string;
  sha256?: string;
}

/**
 * Code points are not string indexes. In "a😀b" the emoji has the span [1, 2], but it fills the
 * UTF-16 indexes 1 and 2, so `slice(1, 2)` would cut it in half; split with `Array.from` first.
 */
export interface TeskCitation {
  /** Half-open range of code points in the message's flattened text. */
  span: [number, number];
  source: { url: string; title?: string; snippet?: string; retrieved_at?: string };
}

export interface TeskArtifact {
  id: string;
  type: "code" | "html" | "svg" | "markdown" | "react" | "text";
  title: string;
  content: string;
  language?: string;
  version?: number;
  created_at?: string;
  updated_at?: string;
}

export interface TeskMessage {
  role: "user" | "assistant" | "system" | "tool";
  /**
   * Tell the two forms apart before measuring: `length` and `slice` exist on both, and count
   * UTF-16 units in one and blocks in the other.
   */
  content: string | TeskContentBlock[];
  id?: string;
  parent_id?: string;
  branch_parent_id?: string;
  branch_label?: string;
  timestamp?: string;
  model?: TeskModelRef;
  tokens?: { input?: number; output?: number };
  status?: "complete" | "in_progress" | "error";
  /**
   * `arguments` is unknown, so its shape has to be checked before a field of it is read.
   */
  tool_calls?: { call_id: string; name: string; arguments?: unknown }[];
  call_id?: string;
  tool_call_id?: string;
  name?: string;
  attachments?: TeskAttachment[];
  citations?: TeskCitation[];
  artifacts?: TeskArtifact[];
  redactions?: {
    count: number;
    placeholder_format: string;
    categories?: ("pii" | "credential" | "financial" | "health" | "custom")[];
  };
  metadata?: Record<string, unknown>;
  provenance?: "extracted" | "inferred" | "system" | "tool_output";
  confidence?: number;
  provenance_source?: string;
}

export interface TeskConversation {
  tesk: string;
  id: string;
  /**
   * Comparing this with one name misses a conversation that lists several.
   */
  tool: string | string[];
  messages: TeskMessage[];
  tool_chain?: string[];
  model?: TeskModelRef;
  title?: string;
  extensions?: string[];
  created_at?: string;
  updated_at?: string;
  tags?: string[];
  project?: string;
  branches?: string[];
  metadata?: Record<string, unknown>;
}
