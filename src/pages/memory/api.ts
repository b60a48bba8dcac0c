/** The requests of the memory centre. Every change carries the sentence that says why it was made. */
import type { InputOf } from "#common/api/contract.ts";
import type { historyApi } from "#common/api/history.ts";
import type { memoryApi } from "#common/api/memory.ts";
import type { teamsApi } from "#common/api/people/teams.ts";
import type { MemoryReviewState, MemoryScope, TopicPreference } from "#common/memory.ts";
import { isReadingRole } from "#common/people/teams.ts";
import { clientFor } from "../../lib/api/clientFor.ts";
import { randomId } from "../../lib/randomId.ts";
import { authStore } from "../../lib/stores/auth.ts";

/**
 * Turns each action of the memory pages into one typed call. The client takes its routes from
 * three contracts, so the route string decides which params, query, body and reply fit. Some
 * functions hand on the whole reply, others unwrap the one field that pages need. No result is
 * kept here: a page that has changed something must update its own copy or load again.
 */
const call = clientFor<typeof memoryApi & typeof historyApi & typeof teamsApi>();

/**
 * These types are taken from the contracts and not written out, so a change there shows up in the
 * pages as a type error.
 */
export type MemoryListQuery = InputOf<(typeof memoryApi)["GET /v1/tesk/memory"], "query">;
export type MemoryAssertion = InputOf<(typeof memoryApi)["POST /v1/tesk/memory/assert"], "body">;
export type ContextScope = InputOf<(typeof historyApi)["POST /v1/context/promote"], "body">["scope"];

/**
 * Shared as one object on purpose: the library compares its filters with it by identity to know
 * that nothing has been changed. A copy with the same values would fail that test. `as const`
 * keeps the literal types that the query asks for.
 */
export const IN_FORCE = { status: "active", expiry: "active" } as const;

export const listMemories = (query: MemoryListQuery) => call("GET /v1/tesk/memory", { query });
export const assertMemory = (body: MemoryAssertion) => call("POST /v1/tesk/memory/assert", { body });

/** A new fact about the user, by a press on its button, whatever mode the last chat was in. */
export const rememberText = (content: string) =>
  call("POST /v1/tesk/memory/assert", {
    body: {
      content: content.trim(),
      intent: "assertion",
      relation: "new",
      scope_type: "individual",
      scope_id: authStore.getState().user?.id ?? "",
    },
    privacyMode: "smart",
  });

export const getMemory = async (id: string) =>
  (await call("GET /v1/tesk/memory/:id", { params: { id } })).memory;

/**
 * Both requests run at once, and one failure rejects the whole, so a caller never gets a memory
 * without its history.
 */
export async function getMemoryWithRevisions(id: string) {
  const [memory, { revisions }] = await Promise.all([
    getMemory(id),
    call("GET /v1/tesk/memory/:id/revisions", { params: { id } }),
  ]);
  return { memory, revisions };
}

/** `revision` is the one on the page. */
export function mutationsOf(id: string, revision?: number) {
  const params = { id };
  // These three differ only in action and rationale, and share one route. The revision goes along
  // with them, as it does with withdraw and delete, but not with restore, promote and move.
  const patch = (action: "pin" | "unpin" | "expire", rationale: string) =>
    call("PATCH /v1/tesk/memory/:id", { params, body: { action, rationale, revision } });
  // Nothing is sent until one of these is called. The id and revision are fixed when mutationsOf
  // runs, so a page that shows a newer revision needs a new set, or it sends the old number.
  return {
    pin: () => patch("pin", "User pinned this memory"),
    unpin: () => patch("unpin", "User removed pin"),
    expire: () => patch("expire", "User expired this memory"),
    withdraw: () =>
      call("POST /v1/tesk/memory/:id/withdraw", {
        params,
        body: { rationale: "User withdrew this memory", revision },
      }),
    delete: () =>
      call("DELETE /v1/tesk/memory/:id", {
        params,
        body: { rationale: "User deleted this memory", revision },
      }),
    // The number here is the revision to go back to, not the one on the page. restore(3) sends
    // target_revision 3 with the rationale "User restored revision 3".
    restore: (target_revision: number) =>
      call("POST /v1/tesk/memory/:id/rollback", {
        params,
        body: { target_revision, rationale: `User restored revision ${target_revision}` },
      }),
    // The scope is the destination: its type and id are spread into the body beside the rationale.
    // `move` sends the same fields to another route, for the memory itself and not for a copy.
    promote: (scope: MemoryScope) =>
      call("POST /v1/tesk/memory/:id/promote", {
        params,
        body: { ...scope, rationale: "User promoted a visible copy" },
      }),
    move: (scope: MemoryScope) =>
      call("POST /v1/tesk/memory/:id/reparent", {
        params,
        body: { ...scope, rationale: "User moved this memory scope" },
      }),
  };
}

/** Typed on the library's page for memory alone, whatever mode the last chat was in. */
export const captureText = (content: string) =>
  call("POST /v1/capture", {
    body: {
      envelope: {
        tesk_version: "0.3",
        capture_id: randomId(),
        captured_at: new Date().toISOString(),
        source: "web",
        kind: "text",
        content,
        tags: [],
        context_hint: "none",
      },
    },
    privacyMode: "smart",
  });

export const listReviews = (state: MemoryReviewState) =>
  call("GET /v1/tesk/memory/reviews", { query: { state } });
export const getReview = async (id: string) =>
  (await call("GET /v1/tesk/memory/reviews/:id", { params: { id } })).review;

/**
 * The scope's fields are renamed because the placeholders in the path are in camel case and params
 * are matched to them by name.
 */
export const getProfile = ({ scope_type: scopeType, scope_id: scopeId }: MemoryScope) =>
  call("GET /v1/tesk/memory/profiles/:scopeType/:scopeId", { params: { scopeType, scopeId } });

export const listTopicPolicies = async () => (await call("GET /v1/tesk/memory/preferences")).preferences;
/** `seen` is the row that the user has changed. */
export const setTopicPolicy = async (wanted: TopicPreference, seen: TopicPreference) => {
  // One mapping serves both rows, so `base` has the same shape as the wanted values and the two
  // can be compared field by field. The topic is not in it, as it stands in the path.
  const toBody = ({ policy, sensitiveConsent }: TopicPreference) => ({
    policy,
    sensitive_consent: sensitiveConsent,
  });
  const reply = await call("PUT /v1/tesk/memory/preferences/:topic", {
    params: { topic: wanted.topic },
    body: { ...toBody(wanted), base: toBody(seen) },
  });
  // Gives back the row from the reply and not `wanted`, so the caller can show what was stored and
  // use it as `seen` for the next change.
  return reply.preference;
};

/**
 * Called without a cursor it asks for the first page; the cursor of each reply leads to the next.
 */
export const listPromotable = (cursor?: string) => call("GET /v1/context/promotable", { query: { cursor } });
export const setContextScope = (conversation_id: string, scope: ContextScope) =>
  call("POST /v1/context/promote", { body: { conversation_id, scope } });

/** The names of the teams that a promoted conversation reaches. */
export const listPromotedTo = async () =>
  (await call("GET /v1/teams")).teams.filter(({ role }) => !isReadingRole(role)).map(({ name }) => name);
