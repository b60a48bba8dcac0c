/** Memory: its records with their revisions, reviews, profiles and topic policies, and other assistants' memory. */
import { z } from "zod";
import {
  MEMORY_DECISIONS,
  MEMORY_REVIEW_STATES,
  MEMORY_SCOPE_TYPES,
  MEMORY_STATUSES,
  type MemoryProfile,
  type MemoryRecord,
  type MemoryReview,
  type MemoryRevision,
  type RetiredFact,
  TOPIC_POLICIES,
  type TopicPreference,
  type VendorMemoryEntry,
  type VendorMemoryStatus,
} from "../memory.ts";
import { earlierMessages } from "./chat.ts";
import { type Contract, emptyReply, reply } from "./contract.ts";
import { pageLimit, saveBase } from "./schemas.ts";

/** `abort` ends the check of a long list at its first fault. */
const id = z.string().trim().min(1, { abort: true }).max(256, { abort: true });
const word = z.string().trim().max(500).optional();
const rationale = z.string().max(1_000).default("");
/** Why, and the revision that the page shows: whoever calls a memory wrong means the words that they see. */
const reason = { rationale, revision: z.int().optional() };
const scope = { scope_type: z.enum(MEMORY_SCOPE_TYPES), scope_id: id };
const vendor = z.enum(["openai", "anthropic", "google"]);

/** `review`: nothing is remembered before the user has decided. */
export type AssertionOutcome = { action: "created" | "corrected" | "review"; memory_id: string };

/** A memory that was drawn from a conversation. */
export interface LearnedFact {
  memory_id: string;
  /** The memory's present one. */
  revision: number;
  conversation_id: string;
  learned_at: string;
  text: string;
  quote?: string;
  /** The revision that holds again once this is undone: it took another memory's place, or was merged into it. */
  restores?: number;
}

/** The team on whose key a vendor is asked. Whoever has entered the key can read there what is sent. */
interface KeyTeam {
  id: string;
  name: string;
}

/** Conversations that were imported and not read for facts yet. */
export interface UnreadImport {
  tool: string;
  conversations: number;
  /** What it costs to have them read, by vendor. The one that answered them stands first. */
  estimates: { vendor: string; cost_usd: number; team?: KeyTeam | undefined }[];
}

export interface ImportReading {
  tool: string;
  vendor: string;
  state: "running" | "paused" | "done" | "stopped";
  /** Whose key reads: the user's own, a team's or the operator's. */
  paid_by?: "own" | "team" | "shared";
  team?: KeyTeam | undefined;
  /** Why it paused by itself. */
  reason?: string;
  total: number;
  read: number;
  stored: number;
  waiting: number;
  cost_usd: number;
}

export interface KnowledgeNode {
  id: string;
  label: string;
  nodeType: "topic" | "fact" | "goal" | "entity" | "place";
  /** Of a memory, how often the user has said it; else the memories that are about it. */
  mentionCount: number;
  /** The memory that a fact or goal stands in. */
  memory_id?: string;
}

const exportedMemory = z.object({
  id,
  content: z.unknown(),
  /** Its earlier wordings, the oldest first: what they say is quoted from no old conversation. */
  earlier: z.array(z.unknown()).max(20),
  status: z.enum(["active", "expired", "tombstoned"]),
  title: z.string().max(200).optional(),
  pinned: z.boolean(),
  sensitive: z.boolean(),
  /** Only a model on the user's computer was told. */
  is_held_back: z.boolean().default(false),
  said_at: z.iso.datetime({ offset: true }).transform(Date.parse).optional(),
  expires_at: z.iso.datetime({ offset: true }).transform(Date.parse).optional(),
  /** The account's own, unless a project is named. */
  project_id: id.optional(),
});
export type ExportedMemory = z.infer<typeof exportedMemory>;

export const memoryApi = {
  "GET /v1/tesk/memory": {
    access: "account",
    query: z.object({
      status: z.enum(MEMORY_STATUSES).optional(),
      expiry: z.enum(["active", "expired", "never"]).optional(),
      scope_type: scope.scope_type.optional(),
      scope_id: id.optional(),
      topic: word,
      source_tool: word,
      q: word,
      minimum_trust: z.coerce.number().min(0).max(1).optional(),
      limit: pageLimit(24, 200),
      cursor: z
        .string()
        .regex(/^\d{1,15}$/)
        .optional(),
    }),
    reply: reply<{ memories: MemoryRecord[]; next_cursor: string | null }>(),
  },
  /**
   * What no longer holds, for the account's computers, which quote its conversations too. While `known` is the list's
   * `revision`, the list is left empty.
   */
  "GET /v1/tesk/memory/retired": {
    access: "account",
    query: z.object({ known: z.string().max(100).optional() }),
    reply: reply<{
      facts: RetiredFact[];
      /** The conversations that speak of health, money and the like. */
      sensitive_chats: string[];
      revision: string;
    }>(),
  },
  /** For the window's chat: what is set for every answer, and the memories that its question needs. */
  "POST /v1/tesk/memory/recall": {
    access: "account",
    body: z.object({
      question: z.string().max(100_000),
      /** Of what was said before, the command alone that has started a playbook. */
      context: earlierMessages,
      /** The memories that the answer before this question was given. */
      used_memory_ids: z.array(id).max(200).optional(),
      /** The chat that goes on: its stored answers tell what they were given, whichever device has asked. */
      conversation_id: id.optional(),
      project_id: id.nullable(),
      time_zone: z.string().max(100).optional(),
      /** Only models on the user's computer get the question, and what goes along. */
      stays_here: z.boolean().optional(),
    }),
    reply: reply<{
      instructions: string;
      /** The instructions for any question, with which the window goes on while the service can't be reached. */
      standing: string;
      memories: { id: string; title: string; text: string }[];
      /** The active persona, which stands in the instructions. Left out for the built-in one. */
      persona?: string;
    }>(),
  },
  /** The present titles of what answers were given, by the ids that those keep: memories, conversations and sources. */
  "POST /v1/tesk/memory/titles": {
    access: "account",
    isIdempotent: true,
    body: z.object({ ids: z.array(id).max(200) }),
    reply: reply<{ titles: Record<string, string> }>(),
  },
  "GET /v1/tesk/memory/:id": { access: "account", reply: reply<{ memory: MemoryRecord }>() },
  "GET /v1/tesk/memory/:id/revisions": { access: "account", reply: reply<{ revisions: MemoryRevision[] }>() },
  "PATCH /v1/tesk/memory/:id": {
    access: "account",
    body: z.object({ action: z.enum(["expire", "pin", "unpin"]), ...reason }),
    reply: emptyReply,
  },
  "POST /v1/tesk/memory/:id/withdraw": {
    access: "account",
    isIdempotent: true,
    body: z.object(reason),
    reply: emptyReply,
  },
  "DELETE /v1/tesk/memory/:id": { access: "account", body: z.object(reason), reply: emptyReply },
  "POST /v1/tesk/memory/:id/reparent": {
    access: "account",
    isIdempotent: true,
    body: z.object({ ...scope, ...reason }),
    reply: emptyReply,
  },
  "POST /v1/tesk/memory/:id/promote": {
    access: "account",
    body: z.object({ ...scope, rationale }),
    reply: reply<{ memory_id: string }>(),
  },
  "POST /v1/tesk/memory/:id/rollback": {
    access: "account",
    isIdempotent: true,
    body: z.object({ target_revision: z.int().min(1), ...reason }),
    reply: emptyReply,
  },
  "POST /v1/tesk/memory/assert": {
    access: "account",
    maxBodyBytes: 256 * 1_024,
    body: z.object({
      content: z.unknown(),
      title: z.string().max(200).optional(),
      intent: z.enum(["assertion", "correction"]).default("assertion"),
      relation: z.enum(["new", "refinement"]).optional(),
      target_memory_id: id.optional(),
      ...scope,
      sensitive_consent: z.boolean().optional(),
      profile_schema_id: id.optional(),
      profile_schema_version: z.int().optional(),
      profile_field: id.optional(),
      sensitivity: z.string().max(32).optional(),
      /** The `content` that a correction began with, as its form showed it. */
      base: saveBase,
    }),
    reply: reply<AssertionOutcome>(),
  },
  /** From an account's own export. What this account has, or had, is left alone. */
  "POST /v1/tesk/memory/imports": {
    access: "account",
    maxBodyBytes: 4 * 1_024 * 1_024,
    body: z.object({ memories: z.array(exportedMemory).min(1).max(50) }),
    /** `waiting` for a decision in the review inbox. `refused` stand against what the account wants remembered. */
    reply: reply<{ added: number; waiting: number; present: number; refused: number }>(),
  },
  "POST /v1/capture": {
    access: "account",
    body: z.object({
      envelope: z.looseObject({ capture_id: id, source: z.string().max(64), content: z.string() }),
    }),
    reply: reply<AssertionOutcome>(),
  },
  "POST /v1/sources/share-ingest": {
    access: "account",
    body: z.object({
      title: z.string().max(500).default(""),
      text: z.string().default(""),
      url: z.string().max(2_000).default(""),
      tool: z.string().max(64).default("pwa-share-target"),
    }),
    reply: reply<AssertionOutcome & { capture_manifest: { capture_path: string; content_hash: string } }>(),
  },

  "GET /v1/tesk/memory/learned": {
    access: "account",
    query: z.object({ conversation_id: id.optional(), days: z.coerce.number().min(1).max(365).default(7) }),
    /** Of one conversation, however long ago. `waiting`: what it has told and the user has to decide on. */
    reply: reply<{ learned: LearnedFact[]; waiting: MemoryReview[] }>(),
  },
  /** Of conversations that were deleted: counts what memory has from them alone, or erases it. */
  "POST /v1/tesk/memory/learned/of-deleted": {
    access: "account",
    erases: true,
    // A whole history of years can be deleted at once.
    maxBodyBytes: 16 * 1_024 * 1_024,
    body: z.object({ conversation_ids: z.array(id).max(200_000), erase: z.boolean().default(false) }),
    reply: reply<{ memories: number }>(),
  },
  "GET /v1/tesk/memory/learning": {
    access: "account",
    reply: reply<{
      enabled: boolean;
      cost_this_month_usd: number;
      imports: UnreadImport[];
      reading: ImportReading | null;
    }>(),
  },
  /** Starts, or goes on after a pause. A team's key reads only for whoever names the team. */
  "POST /v1/tesk/memory/learning/imports": {
    access: "account",
    body: z.object({ tool: z.string().max(64), vendor: z.string().max(32), team_id: id.optional() }),
    reply: reply<{ reading: ImportReading }>(),
  },
  "PATCH /v1/tesk/memory/learning/imports": {
    access: "account",
    body: z.object({ state: z.enum(["paused", "stopped"]) }),
    reply: reply<{ reading: ImportReading | null }>(),
  },

  "GET /v1/tesk/memory/reviews": {
    access: "account",
    query: z.object({ state: z.enum(MEMORY_REVIEW_STATES).default("pending") }),
    /** `unlisted`: how many older ones there are. */
    reply: reply<{ reviews: MemoryReview[]; unlisted: number }>(),
  },
  "GET /v1/tesk/memory/reviews/:id": { access: "account", reply: reply<{ review: MemoryReview }>() },
  "POST /v1/tesk/memory/reviews/:id/decision": {
    access: "account",
    body: z.object({
      decision: z.enum(MEMORY_DECISIONS),
      rationale,
      content: z.string().optional(),
      target_memory_id: id.optional(),
      /** Who reads the memory, as the page says. */
      scope_type: z.string().max(20).optional(),
    }),
    reply: emptyReply,
  },

  "GET /v1/tesk/memory/profiles/:scopeType/:scopeId": { access: "account", reply: reply<MemoryProfile>() },
  "GET /v1/tesk/memory/preferences": {
    access: "account",
    reply: reply<{ preferences: TopicPreference[] }>(),
  },
  "PUT /v1/tesk/memory/preferences/:topic": {
    access: "account",
    body: z.object({
      policy: z.enum(TOPIC_POLICIES),
      sensitive_consent: z.boolean().default(false),
      base: saveBase,
    }),
    reply: reply<{ preference: TopicPreference }>(),
  },
  /** What the active memories are about: themselves, their topics, and the people, places and projects that they name. */
  "GET /v1/context-graph/nodes": {
    access: "account",
    query: z.object({ q: word, "types[]": word, limit: pageLimit(30, 200) }),
    reply: reply<{ nodes: KnowledgeNode[] }>(),
  },
} satisfies Contract;

export const vendorMemoryApi = {
  "GET /v1/vendor-memory": {
    access: "account",
    alias: ["GET /v1/vendor-memory/entries"],
    query: z.object({ project_id: id.optional() }),
    reply: reply<{ entries: VendorMemoryEntry[] }>(),
  },
  "PUT /v1/vendor-memory/:id": {
    access: "account",
    body: z.object({
      content: z.string().max(20_000).optional(),
      excluded: z.boolean().optional(),
      /** Its words have moved into memory: the entry is listed no more, and comes back with no further import. */
      remembered: z.literal(true).optional(),
      base: saveBase,
    }),
    reply: reply<VendorMemoryEntry>(),
  },
  "DELETE /v1/vendor-memory/:id": { access: "account", reply: emptyReply },
  "GET /v1/vendor-memory/status": { access: "account", reply: reply<VendorMemoryStatus>() },
  "POST /v1/vendor-memory/sync": {
    access: "account",
    body: z.object({ vendor, apiKey: z.string().optional() }),
    reply: reply<{ synced?: number; error?: string }>(),
  },
  /** What an export holds of an assistant's memory. A note that is here already is left as it is. */
  "POST /v1/vendor-memory/notes": {
    access: "account",
    body: z.object({ vendor, notes: z.array(z.string().min(1).max(20_000)).max(2_000) }),
    reply: reply<{ added: number }>(),
  },
  "DELETE /v1/vendor-memory/disconnect/:vendor": { access: "account", reply: emptyReply },
} satisfies Contract;
