/** The requests of the history, sources and sharing pages. */
import type { InputOf } from "#common/api/contract.ts";
import type { historyApi } from "#common/api/history.ts";
import type { memoryApi } from "#common/api/memory.ts";
import type { sourcesApi } from "#common/api/sources.ts";
import { apiClient } from "../../lib/api/client.ts";
import { clientFor } from "../../lib/api/clientFor.ts";

/**
 * One typed caller for three contracts. The route's name, method included, selects the types of
 * params, query, body and answer, so a misspelt route or a wrong field fails at compile time.
 */
const call = clientFor<typeof historyApi & typeof sourcesApi & typeof memoryApi>();

export type HistoryQuery = InputOf<(typeof historyApi)["GET /v1/sync/search"], "query">;
/**
 * The limit is left out because listShares sets it; a page can choose only what to filter by.
 */
export type ShareFilter = Omit<InputOf<(typeof historyApi)["GET /v1/shares"], "query">, "limit">;
export type NewSource = InputOf<(typeof sourcesApi)["POST /v1/sources"], "body">;

export const searchHistory = (query: HistoryQuery) => call("GET /v1/sync/search", { query });
export const getHistoryChoices = () => call("GET /v1/sync/choices");
export const findInConversations = (
  body: InputOf<(typeof historyApi)["POST /v1/sync/conversations/find"], "body">,
) => call("POST /v1/sync/conversations/find", { body });
/**
 * `q` and `limit` stand after the spread and so win over the same fields in the filters. A
 * filter's page size of 50, for example, becomes 30 here.
 */
export const searchByMeaning = (q: string, filters: HistoryQuery) =>
  call("GET /v1/sync/semantic-search", { query: { ...filters, q, limit: 30 } });
export const deleteConversation = (id: string) => call("DELETE /v1/threads/:id", { params: { id } });
export const deleteConversations = (ids: string[]) => call("DELETE /v1/threads", { body: { ids } });
/**
 * Takes the list out of its envelope, as listShares, listSources and listCaptureTools do, so that
 * callers get a plain array.
 */
export const getSnapshots = async (id: string) =>
  (await call("GET /v1/sync/conversation/:id/snapshots", { params: { id } })).snapshots;
export const getTrace = (id: string) => call("GET /v1/sync/conversation/:id/trace", { params: { id } });

/**
 * The high limit makes one request enough for a long list: 201 shares, say, come back together.
 * ShareFilter has no limit of its own that could override it.
 */
export const listShares = async (filter: ShareFilter) =>
  (await call("GET /v1/shares", { query: { limit: 4_000, ...filter } })).shares;
export const revokeShare = (id: string) => call("DELETE /v1/shares/:id", { params: { id } });
export const revokeShares = (ids: string[]) => call("DELETE /v1/shares", { body: { ids } });

export const listSources = async () => (await call("GET /v1/sources")).sources;
export const addSource = (body: NewSource) => call("POST /v1/sources", { body });
export const reingestSource = (id: string) => call("POST /v1/sources/:id/reingest", { params: { id } });
/**
 * The content is plain text and not JSON, so `call` only builds the path, with the id put into it,
 * and apiClient fetches the text.
 */
export const getSourceText = (id: string) =>
  apiClient.getText(call.path("GET /v1/sources/:id/content", { params: { id } }));
export const deleteSource = (id: string) => call("DELETE /v1/sources/:id", { params: { id } });
/** It comes from another app, and goes to memory by its user's own word, whatever mode the last chat was in. */
export const saveSharedContent = (shared: { title: string; text: string; url: string }) =>
  call("POST /v1/sources/share-ingest", {
    body: { ...shared, tool: "pwa-share-target" },
    privacyMode: "smart",
  });

export const listConnectors = () => call("GET /v1/connectors");
export const startConnection = (kind: string) =>
  call("POST /v1/connectors/:kind/auth/start", { params: { kind } });
export const disconnectConnector = (kind: string) =>
  call("DELETE /v1/connectors/:kind", { params: { kind } });
export const listCaptureTools = async () => (await call("GET /v1/capture/sources")).sources;

/** The daemon on this computer is asked directly, without the account's cookies. */
const LOCAL_RUNTIME_URL = "http://127.0.0.1:7841";

/** The browser may ask its user first, who needs some seconds to answer. */
export const isDaemonRunning = (): Promise<boolean> =>
  fetch(`${LOCAL_RUNTIME_URL}/health`, { signal: AbortSignal.timeout(30_000), credentials: "omit" }).then(
    (reply) => reply.ok,
    () => false,
  );

/**
 * Unlike isDaemonRunning, this rejects when the daemon can't be reached, so callers must handle
 * that themselves. There is no time limit either.
 */
export async function importLocalFolder(path: string): Promise<{ count?: number; error?: string }> {
  const reply = await fetch(`${LOCAL_RUNTIME_URL}/local-import`, {
    method: "POST",
    credentials: "omit",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify({ path }),
  });
  // fetch resolves for error statuses too, so an `error` in the daemon's JSON reaches the caller
  // as a value. A body that is no JSON becomes an empty object, with neither count nor error.
  return reply.json().catch(() => ({}));
}
