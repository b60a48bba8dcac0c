/** The account's stored conversations, their traces, scopes and shares. */

import { type HistoryDelta, type HistoryListItem, historyApi, type Uploaded } from "#common/api/history.ts";
import { conversationMessageText, createTextMatcher } from "#common/chat/messageText.ts";
import { parseJson } from "#common/normalise.ts";
import { describeHistoryLock } from "#common/people/teams.ts";
import { isCapturedTool } from "#common/toolNames.ts";
import { isoDate } from "#node/commands.ts";
import { createYielder } from "#node/yielder.ts";
import { sealedBlobOf } from "../../bodies.ts";
import { notFound, refuse } from "../../errors.ts";
import { defineRoutes } from "../../routes.ts";
import { createAccessLog } from "../../services/accessLog.ts";
import { type Account, createAccounts } from "../../services/accounts.ts";
import { createBlobReplies } from "../../services/conversations/blobReplies.ts";
import {
  type ConversationRow,
  createConversations,
  type NewConversation,
} from "../../services/conversations/conversations.ts";
import { createConversationSearch } from "../../services/conversations/search.ts";
import { createConversationTurns } from "../../services/conversations/turns.ts";
import { createReadingLog } from "../../services/memories/learning/readingLog.ts";
import { createRecall } from "../../services/recall/recall.ts";
import { createRecords } from "../../services/records.ts";
import { createTeamSettings } from "../../services/teams/teamSettings.ts";
import { createConversationShares } from "./shares.ts";

/** A page of the delta ends with the conversation that takes it beyond this. */
const DELTA_CHARACTERS = 1_000_000;
/** As many are read for a search at once. */
const READ_CHARACTERS = 4_000_000;

/** A search answers after this time, and is asked again for the rest. */
const SEARCH_MS = 500;

/**
 * The form in which lists, searches and the delta show a conversation, without its text. The two
 * optional fields are left out when they are empty, so a client has to test for their presence and
 * can't expect null.
 */
const toHit = (row: ConversationRow): HistoryListItem => ({
  id: row.id,
  title: row.title,
  tool: row.tool,
  privacy: row.privacy,
  updated_at: isoDate(row.updated_at),
  vendor: row.vendor,
  model: row.model,
  storage_mode: row.encrypted ? "e2e" : "standard",
  ...(row.sealed_head && { sealed_head: row.sealed_head }),
  ...(row.earlier_salt && { earlier_salt: row.earlier_salt }),
});

export default defineRoutes(historyApi, ({ now, use }) => {
  const [conversations, search] = [use(createConversations), use(createConversationSearch)];
  const [turns, shares] = [use(createConversationTurns), use(createConversationShares)];
  const answerWithBlobs = use(createBlobReplies);
  const [records, recall] = [use(createRecords), use(createRecall)];
  const readingLog = use(createReadingLog);

  const [accounts, accessLog] = [use(createAccounts), use(createAccessLog)];
  const teamSettings = use(createTeamSettings);

  // Throws when a team of the account has locked its history, and names the first such team in the
  // reason. The deletion routes call it before anything else, so a refused request neither removes
  // a conversation nor leaves an entry in the access log.
  function requireDeletable(accountId: string): void {
    const team = teamSettings.listBindingLocks(accountId).find(({ locks }) => locks.save_history);
    if (team) throw refuse(403, "history_locked", describeHistoryLock(team.title));
  }

  const savedAnew = () => refuse(409, "conversation_changed", "That conversation was saved anew meanwhile.");
  // A client sends the revision its change is based on, and the change is refused when another one
  // is stored by now. Without a revision nothing is compared, and the later write wins.
  function requireRevision(accountId: string, id: string, revision: string | undefined): void {
    if (revision && revision !== conversations.revisionOf(conversations.get(accountId, id)))
      throw savedAnew();
  }

  /** Either word is enough to keep the service from reading a blob. */
  const isEndToEnd = ({ encrypted, storageMode }: Pick<Uploaded, "encrypted" | "storageMode">) =>
    encrypted === true || storageMode === "e2e";

  const toConversation = (body: Uploaded): NewConversation => ({
    id: body.conversationId,
    tool: body.tool,
    title: body.title ?? null,
    blob: body.blob,
    sealedHead: body.sealedHead,
    encrypted: isEndToEnd(body),
    privacy: body.privacyLevel,
    // Also one that was deleted or left, or lies on a computer alone: without it, all others would draw on the conversation.
    projectId: body.teskProjectId,
  });

  // Builds one page of what has changed after `since`. One change more than the limit is fetched,
  // just to learn whether another page follows. With a limit of 2 and the changes 6, 7 and 8, the
  // page covers 6 and 7, the cursor becomes 7, and 8 lies beyond it, so `has_more` is true.
  const readDelta = (account: Account, since: number, limit: number, headsOnly: boolean) =>
    answerWithBlobs(account.id, async (blobs): Promise<HistoryDelta> => {
      const changes = conversations.listChanges(account.id, since, limit + 1);
      const page: Pick<HistoryDelta, "conversations" | "removed" | "cursor"> = {
        conversations: [],
        removed: [],
        // A restored backup knows fewer changes than who asks.
        cursor: Math.min(since, conversations.latestChange(account.id)),
      };
      for (const { id, sequence } of changes.slice(0, limit)) {
        // Stops before the next conversation is begun. The cursor then still points to the last
        // one on the page, so the following page starts with the one that was held back.
        if (blobs.length() > DELTA_CHARACTERS) break;
        const row = conversations.find(account.id, id);
        // Encrypted conversations come without their blob, and so do all others when just the
        // heads were asked for.
        const stored = row && !row.encrypted && !headsOnly ? await blobs.read(row) : undefined;
        // A change whose conversation is no longer found is reported as a removal, so that clients
        // can drop their copy.
        if (row)
          page.conversations.push({
            ...toHit(row),
            project_id: row.project_id,
            ...(stored?.blob && { blob: stored.blob }),
          });
        else page.removed.push(id);
        // Moved on only after the conversation has found its place on the page. Doing it earlier
        // would skip a conversation whose reading fails or is put off.
        page.cursor = sequence;
      }
      const has_more = changes.some(({ sequence }) => sequence > page.cursor);
      const total = conversations.count(account.id);
      return { ...page, has_more, total, end_to_end: account.encryption_salt !== null };
    });

  return {
    "POST /v1/sync/upload": async ({ account, body, c }) => {
      const encryption = { knownSalt: body.encryption_salt, isReadable: !isEndToEnd(body) };
      // Asked before anything of a large one is stored, and again: the mode can be switched meanwhile.
      accounts.requireCurrentEncryption(account.id, encryption);
      // Sealing a large blob takes time and is awaited, so it happens before the checks that
      // follow. Other requests may be answered in the meantime.
      const ahead = await conversations.sealAhead(account.id, body.blob, sealedBlobOf(c));
      accounts.requireCurrentEncryption(account.id, encryption);
      // From here to the save nothing is awaited, so no other request can come between these
      // checks and the write they guard.
      if (body.conversationId) requireRevision(account.id, body.conversationId, body.revision);
      const stored = conversations.find(account.id, body.conversationId ?? "");
      // Who read it before its passphrase was given up would now store it readable.
      if (stored && (body.isNew || stored.earlier_salt)) throw savedAnew();
      // A later export has more of it, which can be read for memory too.
      if (stored && isCapturedTool(body.tool)) readingLog.unmarkConversation(account.id, stored.id);
      return { id: conversations.save(account.id, { ...toConversation(body), ahead }) };
    },
    "POST /v1/sync/uploads": ({ account, body }) => {
      // One readable conversation among them is enough for the whole request to count as readable.
      accounts.requireCurrentEncryption(account.id, {
        knownSalt: body.encryption_salt,
        isReadable: !body.conversations.every(isEndToEnd),
      });
      // Leaves out what is already stored, so that repeating an import can't overwrite a newer
      // version. The reply names the ids that were stored by this request, and a client can tell
      // from it which ones were left alone.
      const arrived = body.conversations
        .filter(({ conversationId }) => !conversations.find(account.id, conversationId))
        .map((one) => ({ id: one.conversationId, conversation: toConversation(one) }));
      conversations.saveTogether(account.id, arrived);
      return { ids: arrived.map(({ id }) => id) };
    },
    "GET /v1/sync/delta": ({ account, query: { since, limit, heads } }) =>
      since === undefined
        ? {
            conversations: search
              .list(account.id, { limit })
              .rows.map((row) => ({ ...toHit(row), project_id: row.project_id })),
          }
        : readDelta(account, since, limit, heads === "only"),
    "GET /v1/sync/search": ({ account, query: { tesk_project_id, ...filter } }) => {
      const { rows, cursor } = search.list(account.id, { ...filter, projectId: tesk_project_id });
      return { hits: rows.map(toHit), cursor };
    },
    "GET /v1/sync/choices": ({ account }) => search.listChoices(account.id),
    "GET /v1/sync/semantic-search": async ({ account, query: { q, limit, tesk_project_id, ...filter } }) => {
      const { waiting, total } = recall.progress(account.id);
      // The filters are turned into a list of conversations to leave out, which goes into the
      // search. If they were applied to its result, a limit of 1 could be used up by a better
      // match outside the filters, and the reply would be empty.
      const except = search.listLeftOut(account.id, { ...filter, projectId: tesk_project_id });
      const found = await recall.search({
        ...{ accountId: account.id, query: q, kinds: ["conversation"], except, limit },
      });
      // The index can still name a conversation that is gone. Such a hit is dropped, so fewer than
      // `limit` may come back. The summary loses the mark of its speaker: "A: The timber joists
      // hold." becomes "The timber joists hold."
      const hits = found.flatMap(({ id, text, score }) => {
        const row = conversations.find(account.id, id);
        return row ? { ...toHit(row), summary: text.replace(/^[QA]: /, ""), score } : [];
      });
      // An empty result means little while conversations wait to be indexed. With 12 in total, 3
      // waiting and no hit the mode is "no_embeddings". With none waiting it is "meaning", and the
      // empty result is final.
      const isTooEarly = hits.length === 0 && waiting > 0;
      return { mode: total === 0 ? "unavailable" : isTooEarly ? "no_embeddings" : "meaning", hits, waiting };
    },
    "GET /v1/sync/conversations": ({ account, query }) => ({
      conversations: conversations.listEncrypted(account.id, query.earlier_salt),
    }),

    "POST /v1/sync/conversations/read": ({ account, body: { ids } }) =>
      answerWithBlobs(account.id, async (blobs) => {
        const read: { id: string; blob: string; encrypted: boolean; revision: string }[] = [];
        let at = 0;
        // Reads in the order of the ids until their blobs reach the limit, which is checked before
        // each one. If the first two of three ids come to 4,100,000 characters, the third goes
        // back in `rest`, and the client asks for it again.
        for (; at < ids.length && blobs.length() < READ_CHARACTERS; at++) {
          const row = conversations.find(account.id, ids[at] as string);
          const stored = row && (await blobs.read(row));
          if (stored) read.push({ id: row.id, ...stored, encrypted: row.encrypted === 1 });
        }
        // Looks at the ids this round got to, after the last blob was read, so that a deletion
        // during the reading is reported too. An id that is neither found nor known as removed
        // appears in none of the three lists.
        const removed = ids.slice(0, at).filter((id) => conversations.stateOf(account.id, id) === "removed");
        return { conversations: read, removed, rest: ids.slice(at) };
      }),
    "POST /v1/sync/conversations/find": async ({ account, body: { ids, text, match } }) => {
      const matches = createTextMatcher(text, match);
      const yieldIfDue = createYielder();
      // The time is checked before a conversation is begun, so a long one may run over it. Ids
      // that were not reached go back in `rest`.
      const until = performance.now() + SEARCH_MS;
      const found: string[] = [];
      let at = 0;
      for (; at < ids.length && performance.now() < until; at++) {
        const row = conversations.find(account.id, ids[at] as string);
        // Encrypted conversations are passed over without a word: they are neither in `found` nor
        // in `rest`.
        if (row && !row.encrypted) {
          // A large conversation is searched by the service, which can be awaited. A small one is
          // parsed and matched in one go, as that holds up other requests just briefly.
          const isFound = conversations.isLarge(row)
            ? await conversations.findIn(account.id, row, text, match)
            : matches(conversationMessageText(parseJson(conversations.blobOf(account.id, row))));
          if (isFound) found.push(row.id);
        }
        // Gives other requests a turn during a long list, also after conversations that were
        // passed over.
        await yieldIfDue();
      }
      return { found, rest: ids.slice(at) };
    },
    "PUT /v1/sync/conversation/:id/head": ({ account, params, body }) => {
      conversations.setSealedHead(account.id, params.id, body.sealedHead);
      return {};
    },

    "GET /v1/sync/conversation/:id": ({ account, params: { id } }) =>
      answerWithBlobs(account.id, async (blobs) => {
        const stored = await blobs.read(conversations.get(account.id, id));
        // Looked up again, because the conversation can be changed or deleted while its blob is
        // being read. If it is gone, this line ends the request with a 404.
        const row = conversations.get(account.id, id);
        const hit = toHit(row);
        return {
          ...hit,
          ...(stored ?? conversations.readBlob(account.id, row)),
          encrypted: row.encrypted === 1,
          storageMode: hit.storage_mode,
          ...(row.project_id && { project_id: row.project_id }),
        };
      }),
    "GET /v1/sync/conversation/:id/revision": ({ account, params }) => ({
      revision: conversations.revisionOf(conversations.get(account.id, params.id)),
    }),
    "PATCH /v1/sync/conversation/:id": async ({
      account,
      params,
      body: { revision, encryption_salt, ...change },
      c,
    }) => {
      // Comes first for the same reason as in an upload: the salt and the revision are checked
      // after the wait, directly before the blob is replaced.
      const ahead = await conversations.sealAhead(account.id, change.blob, sealedBlobOf(c));
      accounts.requireCurrentEncryption(account.id, { knownSalt: encryption_salt });
      requireRevision(account.id, params.id, revision);
      conversations.replaceBlob(account.id, params.id, { ...change, ahead });
      return {};
    },
    "PATCH /v1/sync/conversations": ({ account, body }) => {
      accounts.requireCurrentEncryption(account.id, { knownSalt: body.encryption_salt });
      // A change whose conversation is gone or has another revision by now is dropped, and the
      // others are still saved. The reply doesn't name the dropped ones, so a client learns of
      // them by reading the conversations again.
      const current = body.changes.flatMap(({ revision, ...change }) => {
        const row = conversations.find(account.id, change.id);
        return row && conversations.revisionOf(row) === revision
          ? [conversations.replacementOf(row, change)]
          : [];
      });
      conversations.saveTogether(account.id, current);
      return {};
    },
    "GET /v1/sync/conversation/:id/snapshots": ({ account, params }) => {
      const snapshots = turns.snapshotsOf(account.id, params.id);
      // Called for its error alone: an id without snapshots gets an empty list if the conversation
      // exists, and a 404 if it doesn't.
      if (snapshots.length === 0) conversations.get(account.id, params.id);
      return { snapshots };
    },
    // A trace is there before the page has uploaded its conversation.
    "GET /v1/sync/conversation/:id/trace": ({ account, params }) => {
      const trace = turns.traceOf(account.id, params.id);
      if (!trace) conversations.get(account.id, params.id);
      return trace ?? {};
    },
    "DELETE /v1/threads/:id": ({ account, params }) => {
      requireDeletable(account.id);
      // The access log gets its entry after this line, so an attempt on a conversation that is
      // already gone isn't recorded as a deletion.
      if (!conversations.remove(account.id, params.id)) throw notFound("That conversation no longer exists.");
      accessLog.add(account.id, "deletion");
      return {};
    },

    "DELETE /v1/threads": async ({ account, body }) => {
      requireDeletable(account.id);
      // Logged once for the whole selection and before the removal. Ids that no longer exist are
      // no error here, so there is no result to wait for.
      accessLog.add(account.id, "deletion");
      await conversations.removeAll(account.id, body.ids);
      return {};
    },

    "POST /v1/contexts/:id/hard-delete": ({ account, params }) => {
      requireDeletable(account.id);
      accessLog.add(account.id, "deletion");
      conversations.remove(account.id, params.id);
      // Kept under the id of the conversation, so that the route below can still confirm the
      // removal when the conversation itself is gone. It is written even if there was nothing to
      // remove.
      records.put(account.id, "removal", { status: "confirmed", at: isoDate(now()) }, params.id);
      return { status: "confirmed" };
    },
    "GET /v1/contexts/:id/hard-delete": ({ account, params }) =>
      records.get<{ status: string; at: string }>(account.id, "removal", params.id),

    "GET /v1/context/promotable": ({ account, query }) => {
      // Gives 100 conversations at a time, and the cursor in the reply leads to the next ones.
      const { rows, cursor } = search.list(account.id, { cursor: query.cursor, limit: 100 });
      return {
        conversations: rows.map(({ id, title, tool, scope, updated_at }) => ({
          id,
          title,
          tool,
          scope,
          timestamp: isoDate(updated_at),
        })),
        cursor,
      };
    },
    "POST /v1/context/promote": ({ account, body }) => {
      conversations.setScope(account.id, body.conversation_id, body.scope);
      return {};
    },

    "GET /v1/shares": ({ account, query }) => ({ shares: shares.list(account.id, query) }),
    "DELETE /v1/shares/:id": ({ account, params }) => {
      if (!shares.revoke(account.id, params.id)) throw notFound("That share no longer exists.");
      return {};
    },
    "DELETE /v1/shares": ({ account, body }) => {
      // Whether a share was still there is not looked at, unlike in the route for a single one, so
      // repeating the request does no harm.
      for (const id of body.ids) shares.revoke(account.id, id);
      return {};
    },
  };
});
