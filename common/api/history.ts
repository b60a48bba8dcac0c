/** Stored conversations: uploading, finding, reading and removing them, their scopes and their shares. */
import { z } from "zod";
import { TEXT_MATCHES } from "../chat/messageText.ts";
import { type Contract, emptyReply, reply } from "./contract.ts";
import { knownEncryptionSalt, pageLimit } from "./schemas.ts";

export interface HistoryListItem {
  id: string;
  title?: string | null;
  tool: string;
  summary?: string;
  key_topics?: string[] | string;
  privacy?: string;
  privacy_level?: string;
  updated_at: string;
  vendor?: string | null;
  model?: string | null;
  storage_mode: "e2e" | "standard";
  /** Title and date of an end-to-end encrypted conversation, for its owner's browser to decrypt. */
  sealed_head?: string | undefined;
  /** The conversation is under an earlier passphrase, which this salt belongs to. */
  earlier_salt?: string | undefined;
  /** Of a search by meaning: from 0 to 1. */
  score?: number;
}

export interface HistoryDelta {
  /** One that is encrypted end to end comes without its blob. */
  conversations: (HistoryListItem & { project_id: string | null; blob?: string })[];
  removed: string[];
  cursor: number;
  has_more: boolean;
  /** Of all conversations. Who has followed the changes and has another number begins anew: a backup was restored. */
  total: number;
  /** The account takes no readable conversation. */
  end_to_end: boolean;
}

export interface TurnSnapshot {
  turn_index: number;
  persona_id?: string | undefined;
  vendor?: string | undefined;
  model?: string | undefined;
  privacy_mode?: string | undefined;
  call_mode?: "byok" | "managed" | undefined;
  tokens_in?: number | undefined;
  tokens_out?: number | undefined;
  cost_usd?: number | undefined;
  latency_ms?: number | undefined;
  artifacts_active: string[];
  fallback_chain: { vendor: string; model: string; reason: string; latency_ms?: number }[];
}

/** The latest turn's trace; empty when none is stored. The chat's inspector reads further fields. */
export interface ConversationTrace {
  model?: string;
  vendor?: string;
  cost_usd?: number;
  latency_ms?: number;
  tokens_in?: number;
  tokens_out?: number;
  cache_hit?: boolean;
  stages?: { label?: string; stage?: string }[];
}

export interface PromotableConversation {
  id: string;
  title?: string | null;
  tool: string;
  timestamp?: string;
  scope?: string;
}

export interface ConversationShare {
  id: string;
  mode: string;
  target_type: string;
  target_id: string;
  note?: string | null;
  created_at?: string;
}

const id = z.string().min(1).max(256);
const word = z.string().min(1).max(200).optional();
const time = z.iso.datetime({ offset: true }).transform(Date.parse).optional();
const listFilters = {
  tool: word,
  vendor: word,
  model: word,
  privacy: word,
  tesk_project_id: word,
  from: time,
  to: time,
};
const BLOB_BYTES = 64 * 1_024 * 1_024;
const sealedHead = z.string().min(1).max(8_000);
/** As many as one account may save in one go without holding up the others. */
const SAVED_TOGETHER = 10;
/** Whoever looks for an old link has to find it. */
const MOST_SHARES = 4_000;

const uploaded = z.object({
  conversationId: id.optional(),
  tool: z.string().min(1).max(64),
  // Cut and not refused: an imported conversation must not be lost over a long title.
  title: z
    .string()
    .transform((title) => title.slice(0, 500).toWellFormed())
    .nullish(),
  storageMode: z.enum(["e2e", "standard"]).optional(),
  encrypted: z.boolean().optional(),
  blob: z.string().min(1),
  sealedHead: sealedHead.optional(),
  privacyLevel: z.enum(["private", "personal", "team", "project", "public"]).optional(),
  teskProjectId: id.nullish(),
});
export type Uploaded = z.infer<typeof uploaded>;

/** Another form of a stored conversation. */
const storedForm = z.object({
  blob: z.string().min(1),
  encrypted: z.boolean(),
  sealedHead: sealedHead.optional(),
});

export const historyApi = {
  "POST /v1/sync/upload": {
    access: "account",
    maxBodyBytes: BLOB_BYTES,
    sealsBlob: true,
    body: uploaded.extend({
      encryption_salt: knownEncryptionSalt,
      /** Of the copy that this one builds on. A conversation that was saved anew since then answers 409. */
      revision: z.string().optional(),
      /** It replaces nothing: one that is there by now answers 409. */
      isNew: z.boolean().optional(),
    }),
    reply: reply<{ id: string }>(),
  },
  /**
   * For an import, which brings thousands. Their words are found a little later than those of a single one. Answers which are
   * saved: one that is there by now is left alone, since it may have gone on.
   */
  "POST /v1/sync/uploads": {
    access: "account",
    // Chinese takes three bytes a letter.
    maxBodyBytes: 2 * 1_024 * 1_024,
    body: z.object({
      conversations: z
        .array(uploaded.required({ conversationId: true }))
        .min(1)
        .max(SAVED_TOGETHER),
      encryption_salt: knownEncryptionSalt,
    }),
    reply: reply<{ ids: string[] }>(),
  },
  /** The newest conversations; with `since`, what has changed after that cursor (0 for everything). */
  "GET /v1/sync/delta": {
    access: "account",
    alias: ["GET /v1/conversations"],
    query: z.object({
      limit: pageLimit(50, 500),
      since: z.coerce.number().int().min(0).optional(),
      /** Leaves out the blobs, for who only lists. */
      heads: z.literal("only").optional(),
    }),
    reply: reply<Pick<HistoryDelta, "conversations"> | HistoryDelta>(),
  },
  "GET /v1/sync/search": {
    access: "account",
    query: z.object({
      q: z.string().max(1_000).optional(),
      ...listFilters,
      limit: pageLimit(50, 500),
      cursor: z.string().max(64).optional(),
    }),
    reply: reply<{ hits: HistoryListItem[]; cursor?: string | null }>(),
  },
  /** What the list can be filtered by. */
  "GET /v1/sync/choices": {
    access: "account",
    reply: reply<{ tools: string[]; vendors: string[]; models: string[] }>(),
  },
  "GET /v1/sync/semantic-search": {
    access: "account",
    query: z.object({ q: z.string().max(1_000), ...listFilters, limit: pageLimit(30, 100) }),
    reply: reply<{
      /** "unavailable" when there is nothing that the service may read. */
      mode: "meaning" | "no_embeddings" | "unavailable";
      /** Each with its best passage as the summary. */
      hits: HistoryListItem[];
      /** How many conversations are found by their words only, because they wait for their turn. */
      waiting: number;
    }>(),
  },
  /** Which conversations lie under the account's passphrase, or under an earlier one. Their owner reads them in groups. */
  "GET /v1/sync/conversations": {
    access: "account",
    query: z.object({ encrypted: z.literal("true"), earlier_salt: z.string().max(64).optional() }),
    reply: reply<{ conversations: { id: string }[] }>(),
  },
  /** Several conversations to read. Those that no longer fit into the reply are named in `rest`, and deleted ones in `removed`. */
  "POST /v1/sync/conversations/read": {
    access: "account",
    isIdempotent: true,
    body: z.object({ ids: z.array(id).min(1).max(200) }),
    reply: reply<{
      conversations: { id: string; blob: string; encrypted: boolean; revision: string }[];
      removed: string[];
      rest: string[];
    }>(),
  },
  /** Which of these say the text. What could not be searched in time is named in `rest`. */
  "POST /v1/sync/conversations/find": {
    access: "account",
    isIdempotent: true,
    body: z.object({
      ids: z.array(id).min(1).max(500),
      text: z.string().min(1).max(1_000),
      match: z.enum(TEXT_MATCHES),
    }),
    reply: reply<{ found: string[]; rest: string[] }>(),
  },
  "PUT /v1/sync/conversation/:id/head": {
    access: "account",
    body: z.object({ sealedHead }),
    reply: emptyReply,
  },
  "GET /v1/sync/conversation/:id": {
    access: "account",
    reply: reply<
      HistoryListItem & {
        blob: string;
        encrypted: boolean;
        storageMode: "e2e" | "standard";
        revision: string;
        project_id?: string | undefined;
      }
    >(),
  },
  /** Another one after every save, for who has the conversation already. */
  "GET /v1/sync/conversation/:id/revision": { access: "account", reply: reply<{ revision: string }>() },
  "PATCH /v1/sync/conversation/:id": {
    access: "account",
    maxBodyBytes: BLOB_BYTES,
    sealsBlob: true,
    /** With the `revision` of the list, a conversation that was saved anew since then is left alone. */
    body: storedForm.extend({
      revision: z.string().optional(),
      encryption_salt: knownEncryptionSalt,
    }),
    reply: emptyReply,
  },
  /** The same for several small ones. Those that are gone or were saved anew are left alone. */
  "PATCH /v1/sync/conversations": {
    access: "account",
    body: z.object({
      changes: z
        .array(storedForm.extend({ id, revision: z.string() }))
        .min(1)
        .max(SAVED_TOGETHER),
      encryption_salt: knownEncryptionSalt,
    }),
    reply: emptyReply,
  },
  "GET /v1/sync/conversation/:id/snapshots": {
    access: "account",
    reply: reply<{ snapshots: TurnSnapshot[] }>(),
  },
  "GET /v1/sync/conversation/:id/trace": { access: "account", reply: reply<ConversationTrace>() },
  "DELETE /v1/threads/:id": { access: "account", reply: emptyReply },
  /** Those that are gone already count as deleted. */
  "DELETE /v1/threads": {
    access: "account",
    body: z.object({ ids: z.array(id).min(1).max(500) }),
    reply: emptyReply,
  },
  "POST /v1/contexts/:id/hard-delete": {
    access: "account",
    erases: true,
    reply: reply<{ status: "confirmed" }>(),
  },
  "GET /v1/contexts/:id/hard-delete": { access: "account", reply: reply<{ status: string; at: string }>() },

  "GET /v1/context/promotable": {
    access: "account",
    query: z.object({ cursor: z.string().max(64).optional() }),
    reply: reply<{ conversations: PromotableConversation[]; cursor: string | null }>(),
  },
  "POST /v1/context/promote": {
    access: "account",
    isIdempotent: true,
    body: z.object({ conversation_id: id, scope: z.enum(["private", "team", "org", "public"]) }),
    reply: emptyReply,
  },

  "GET /v1/shares": {
    access: "account",
    query: z.object({
      limit: pageLimit(200, MOST_SHARES),
      mode: z.enum(["copy", "link"]).optional(),
      target_type: z.enum(["user", "group", "room", "space", "public"]).optional(),
    }),
    reply: reply<{ shares: ConversationShare[] }>(),
  },
  "DELETE /v1/shares/:id": { access: "account", reply: emptyReply },
  "DELETE /v1/shares": {
    access: "account",
    body: z.object({ ids: z.array(id).max(MOST_SHARES) }),
    reply: emptyReply,
  },
} satisfies Contract;
