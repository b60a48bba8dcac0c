/** The requests of the settings pages. */

import type { accountApi, recoveryApi, secondFactorApi } from "#common/api/account.ts";
import type { InputOf } from "#common/api/contract.ts";
import type { historyApi } from "#common/api/history.ts";
import type { AccessRequest, mcpApi } from "#common/api/mcp.ts";
import type { memoryApi } from "#common/api/memory.ts";
import type { modelsApi } from "#common/api/models.ts";
import type { apiKeysApi } from "#common/api/settings/apiKeys.ts";
import type { backupApi } from "#common/api/settings/backup.ts";
import type { encryptionApi } from "#common/api/settings/encryption.ts";
import type { learningApi } from "#common/api/settings/learning.ts";
import type { notificationSettingsApi } from "#common/api/settings/notifications.ts";
import type { preferencesApi } from "#common/api/settings/preferences.ts";
import type { storageApi } from "#common/api/settings/storage.ts";
import type { sourcesApi } from "#common/api/sources.ts";
import type { telemetryApi } from "#common/api/telemetry.ts";
import type { routinesApi } from "#common/api/work/routines.ts";
import type { StoredGuidelines } from "#common/guidelines.ts";
import { apiClient } from "../../lib/api/client.ts";
import { clientFor } from "../../lib/api/clientFor.ts";
import { continueModelInNewChats } from "../../lib/chat/conversationSettings.ts";
import { withOwnKeys } from "../../lib/vault/ownKeys.ts";

/**
 * The settings pages reach the service through the functions here, and each one sends a single
 * request or combines two that do. The route tables are joined into one type, so the route string
 * given to `call` decides which body, params and query the compiler accepts and what type comes
 * back. Some functions unwrap a single field of the answer and others return it whole, so look at
 * the return before moving a caller from one to another. No failure is caught here: a rejected
 * request reaches the page that asked. The module keeps no state of its own, but saving
 * preferences also changes which model new chats begin with.
 */
type Api = typeof preferencesApi &
  typeof notificationSettingsApi &
  typeof encryptionApi &
  typeof storageApi &
  typeof backupApi &
  typeof learningApi &
  typeof apiKeysApi &
  typeof mcpApi &
  typeof historyApi &
  typeof memoryApi &
  typeof modelsApi &
  typeof telemetryApi &
  typeof sourcesApi &
  typeof routinesApi &
  typeof accountApi &
  typeof recoveryApi &
  typeof secondFactorApi;
/**
 * The body that one route takes. `Key` is bound to the keys of `Api`, so a route that is renamed
 * or dropped in its table stops compiling here instead of failing at run time.
 */
type Body<Key extends keyof Api> = InputOf<Api[Key], "body">;

/**
 * The tables come in as type-only imports and the factory gets no argument, so they steer the
 * compiler and add nothing at run time.
 */
const call = clientFor<Api>();

/* Preferences */

export type PreferenceChange = Body<"POST /v1/account/preferences">;
export const loadPreferences = () => call("GET /v1/account/preferences");
/**
 * The request is awaited before the local choice is dropped, so a failed save throws first and
 * leaves this tab's model as it was. The test is against `undefined` on purpose: `default_model:
 * null`, which removes the default, also resets the choice, while a change to the favorites alone
 * does not touch it.
 */
export async function savePreferences(body: PreferenceChange): Promise<void> {
  await call("POST /v1/account/preferences", { body });
  // New chats begin with it again, whatever this tab picked last.
  if (body.default_model !== undefined) continueModelInNewChats(null);
}
export const loadAppPrefs = () => call("GET /v1/prefs");
export const saveAppPrefs = (body: Body<"PATCH /v1/prefs">) => call("PATCH /v1/prefs", { body });
/**
 * `withOwnKeys` wraps `call` anew for this one request, so the other requests made with `call` go
 * out without that wrapper.
 */
export const loadModels = async () => (await withOwnKeys(call)("GET /v1/models")).models;
/**
 * Both requests start together. If either fails, the whole promise rejects, so a caller gets the
 * pair or nothing.
 */
export async function loadPreferencesWithModels() {
  const [stored, models] = await Promise.all([loadPreferences(), loadModels()]);
  return { stored, models };
}
/** Only with the keys does the service learn of models that are newer than itself. */
export const loadStaleFavorites = async () =>
  (await withOwnKeys(call)("GET /v1/models/favorites/validate")).stale;
/**
 * The `body` read here is a field inside the parsed answer, not the HTTP body itself.
 */
export const loadGuidelines = async () => (await call("GET /v1/rooms/users/me/guidelines")).body;
/**
 * There are two levels of `body`: the outer one is the request's, the inner one is a field that
 * holds the guidelines together with their `base`. The assertion stands in for the compiler's full
 * check of this shape, so keep it in step with the route by hand.
 */
export const saveGuidelines = (body: StoredGuidelines & { base: Record<string, unknown> }) =>
  call("POST /v1/rooms/users/me/guidelines", {
    body: { body } as Body<"POST /v1/rooms/users/me/guidelines">,
  });

/* The account */

export const loadUser = async () => (await call("GET /v1/auth/me")).user;
/**
 * The confirming word is filled in here, so any question to the user has to come before this call.
 */
export const deleteAccount = () => call("DELETE /v1/auth/me", { body: { confirm: "DELETE" } });
/**
 * The answer is fetched as a blob, so it goes through `apiClient` directly. `call.path` still
 * takes the address from a typed route key, and `onReceived` is handed on so that a page can show
 * progress in bytes.
 */
export const loadExport = (onReceived: (bytes: number) => void) =>
  apiClient.getBlob(call.path("GET /v1/auth/export"), { onReceived });
export const loadSecondFactor = () => call("GET /v1/auth/corvane-2fa/status");
export const startSecondFactorSetup = () => call("POST /v1/auth/corvane-2fa/setup");
/**
 * The code is sent exactly as it was passed in; trimming typed input is up to the caller.
 */
export const enableSecondFactor = (code: string) =>
  call("POST /v1/auth/corvane-2fa/enable", { body: { code } });
export const disableSecondFactor = (code: string) =>
  call("POST /v1/auth/corvane-2fa/disable", { body: { code } });
export const requestPasswordReset = (email: string) =>
  call("POST /v1/auth/password-reset/request", { body: { email } });
export const loadDevices = async () => (await call("GET /v1/auth/devices")).devices;
export const removeDevice = (id: string) => call("DELETE /v1/auth/devices/:id", { params: { id } });

/* Notifications */

export const loadNotificationPrefs = () => call("GET /v1/account/notification-prefs");
export const saveNotificationPrefs = (body: Body<"PATCH /v1/account/notification-prefs">) =>
  call("PATCH /v1/account/notification-prefs", { body });
export const loadNotificationKinds = async () => (await call("GET /v1/account/notification-kinds")).kinds;
export const loadNotificationChannels = () => call("GET /v1/account/notification-channels");
export const loadMutes = async () => (await call("GET /v1/rooms/mutes")).mutes;
/**
 * A mute has no id of its own in this request: the pair of kind and id names it, and both go into
 * the path.
 */
export const unmute = (scopeKind: string, scopeId: string) =>
  call("DELETE /v1/rooms/mutes/:scopeKind/:scopeId", { params: { scopeKind, scopeId } });
/**
 * Records the narrowest consent: analytics and marketing are sent as `false` whatever the page
 * shows, and just the version varies.
 */
export const recordConsent = (version: string) =>
  call("POST /v1/consent", { body: { necessary: true, analytics: false, marketing: false, version } });
export const linkTelegram = (body: Body<"POST /v1/account/notification-channels/telegram/link">) =>
  call("POST /v1/account/notification-channels/telegram/link", { body });
/**
 * Sends an empty object rather than no body at all.
 */
export const testTelegram = () => call("POST /v1/account/notification-channels/telegram/test", { body: {} });
export const disconnectTelegram = () => call("DELETE /v1/account/notification-channels/telegram");

/* Private encryption */

export const enableEncryption = (body: Body<"POST /v1/user/encryption/enable">) =>
  call("POST /v1/user/encryption/enable", { body });
export const disableEncryption = (body: Body<"POST /v1/user/encryption/disable">) =>
  call("POST /v1/user/encryption/disable", { body });

export const loadEarlierPassphrases = async () => (await call("GET /v1/user/encryption/earlier")).passphrases;
/**
 * The filter runs in the service, and the flag is the string "true" because it travels in the
 * query. Everything but the ids is dropped, and no matches give an empty array.
 */
export const listEncryptedIds = async () =>
  (await call("GET /v1/sync/conversations", { query: { encrypted: "true" } })).conversations.map(
    ({ id }) => id,
  );
/** What stands, or is to stand, in place of a conversation's revision. */
export interface ConversationText {
  /**
   * Goes into the path when one conversation is stored, but stays in the body when several are
   * stored together.
   */
  id: string;
  revision: string;
  blob: string;
}
/**
 * `id` is split off for the path, so the body holds the rest. `encrypted: false` comes after the
 * spread, so it wins over a field of that name that an object might carry along.
 */
export const storeDecrypted = ({ id, ...change }: ConversationText) =>
  call("PATCH /v1/sync/conversation/:id", { params: { id }, body: { ...change, encrypted: false } });
/**
 * One path serves the whole batch, so here each entry keeps its `id`. The entries are copied,
 * which leaves the caller's objects unchanged, and an empty list still sends a request.
 */
export const storeDecryptedTogether = (changes: readonly ConversationText[]) =>
  call("PATCH /v1/sync/conversations", {
    body: { changes: changes.map((change) => ({ ...change, encrypted: false })) },
  });

/* Knowledge graph and connectors */

export const loadKnowledgeNodes = async (text: string, type: string) =>
  (
    await call("GET /v1/context-graph/nodes", {
      query: { limit: 30, q: text || undefined, "types[]": type || undefined },
    })
  ).nodes;
export const loadConnectors = () => call("GET /v1/connectors");
/**
 * Derived from the request itself, so it follows the route's answer without a second declaration
 * to maintain.
 */
export type Connectors = Awaited<ReturnType<typeof loadConnectors>>;
export const startConnection = (kind: string) =>
  call("POST /v1/connectors/:kind/auth/start", { params: { kind } });
export const disconnect = (kind: string) => call("DELETE /v1/connectors/:kind", { params: { kind } });

/* Storage */

export const loadSyncSettings = () => call("GET /v1/sync/settings");
export const saveSyncSettings = (body: Body<"PATCH /v1/sync/settings">) =>
  call("PATCH /v1/sync/settings", { body });
export const loadBackup = () => call("GET /v1/sync/backup");
export const loadOwnBucket = () => call("GET /v1/auth/storage-config");
export const saveOwnBucket = (body: Body<"PUT /v1/auth/storage-config">) =>
  call("PUT /v1/auth/storage-config", { body });
/**
 * Uses the same route and method as saving. The missing body is what sets removal apart, so do not
 * add an empty object here for symmetry.
 */
export const removeOwnBucket = () => call("PUT /v1/auth/storage-config");
export const loadMigration = async () => (await call("GET /v1/byok/migrate")).migration;
/**
 * Shares its path with `loadMigration`; the method decides whether a migration is read or started.
 */
export const startMigration = () => call("POST /v1/byok/migrate", { body: {} });
/**
 * The trailing slash belongs to the route key. Without it the string no longer matches the one
 * that its siblings use.
 */
export const loadSharedBucket = () => call("GET /v1/storage/");
export const saveSharedBucket = (body: Body<"PUT /v1/storage/">) => call("PUT /v1/storage/", { body });
export const testSharedBucket = (body: Body<"POST /v1/storage/test">) =>
  call("POST /v1/storage/test", { body });
export const removeSharedBucket = () => call("DELETE /v1/storage/");

/* Learning */

export const loadBanditStates = async () => (await call("GET /v1/telemetry/bandit-state")).states;
/**
 * The class is part of the path, so resetting several classes takes one call for each.
 */
export const resetLearning = (taskClass: string) =>
  call("DELETE /v1/telemetry/bandit-state/:taskClass", { params: { taskClass } });
export const clearRoutingTelemetry = () => call("DELETE /v1/telemetry/crowd-wisdom");
export const loadEvalDatasets = () => call("GET /v1/eval-datasets");
export const revokeEvalConsent = () => call("DELETE /v1/eval-datasets/consent");

/* API keys, and the programs that were let in */

export const loadApplicationKeys = async () => (await call("GET /v1/api-keys")).keys;
export const createApplicationKey = (body: Body<"POST /v1/api-keys">) => call("POST /v1/api-keys", { body });
export const revokeApplicationKey = (id: string) => call("DELETE /v1/api-keys/:id", { params: { id } });

export const loadAccessQuestion = (query: AccessRequest) => call("GET /v1/program-access", { query });
/**
 * Sends back the same request that the question was loaded with, now in the body. A refusal is
 * sent too, as `allow: false`, and `allow` stands after the spread so that the decision given here
 * counts.
 */
export const answerProgram = (request: AccessRequest, allow: boolean) =>
  call("POST /v1/program-access", { body: { ...request, allow } });

/* Routines */

export const loadRoutines = async () => (await call("GET /v1/routines")).routines;
/**
 * One request moves all the listed routines; `ids` is renamed to the `routine_ids` that the route
 * expects.
 */
export const moveRoutines = (timezone: string, ids: string[]) =>
  call("PATCH /v1/routines/bulk-timezone", { body: { timezone, routine_ids: ids } });
/**
 * Reads `topics` from the same path that `clearInterests` deletes.
 */
export const loadInterests = async () => (await call("GET /v1/routines/feedback/memory")).topics;
export const clearInterests = () => call("DELETE /v1/routines/feedback/memory");
