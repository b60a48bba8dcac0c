/**
 * What the page fetches when it opens, and again before a turn, since another device may have changed it. Nothing here
 * blocks the page, and a load that fails leaves what was known.
 */

import { summarizeBanditStates } from "#common/learning.ts";
import { type AccountPreferences, DEFAULT_MODEL_SURFACE } from "#common/preferences.ts";
import { isOnline, nextChance } from "../../../lib/api/connection.ts";
import { isConnectionFailure } from "../../../lib/api/errors.ts";
import {
  continueModelInNewChats,
  isPickOutdated,
  readConversationSettings,
  settingsOfNewChat,
} from "../../../lib/chat/conversationSettings.ts";
import { pinOfDefault, vendorOfPin } from "../../../lib/chat/models.ts";
import { loadLockedPrefs } from "../../../lib/chat/teamLocks.ts";
import { getEncryptionKey, restoreEncryptionKey } from "../../../lib/crypto/contentKey.ts";
import { followActivePersona } from "../../../lib/stores/personas.ts";
import { followActiveProject } from "../../../lib/stores/projects.ts";
import { listVendorRecords, syncVendorKeysFromServer } from "../../../lib/vault/vendorKeySync.ts";
import {
  getAccountPreferences,
  getAppPrefs,
  getBanditStates,
  getCommandState,
  getModelCatalog,
  OPENING,
} from "../api.ts";
import { changeSettings } from "../state/conversation.ts";
import { followStoredTurns, sendOutbox } from "../state/history.ts";
import { findLocalModel } from "../state/modelPin.ts";
import { type ChatPage, changePrefs, hasVendorKeys } from "../state/page.ts";
import { modeOfStrategy, pinOfVendor } from "./settingsCommands.ts";
import {
  applyAccountPrivacy,
  followMemory,
  followPickedModel,
  followPrivacy,
  isPickedSince,
} from "./switching.ts";

const RETRY_MS = 2_000;
const MOST_TRIES = 4;

const prefsOf = (account: Partial<AccountPreferences> | null): Record<string, unknown> => ({
  ...account?.prompt_defaults,
  systemPrompt: account?.system_prompt,
});

async function loadAccountPreferences(page: ChatPage): Promise<void> {
  const account = await getAccountPreferences();
  if (!page.host) return;
  page.setState({ account });
  changePrefs(page, prefsOf(account));
  // It may have been chosen while this tab showed another page, or before it was loaded again.
  if (isPickOutdated(pinOfDefault(account))) leaveContinuedModel(page, account);
  applyDefaultModel(page, account);
  applyAccountPrivacy(page);
}

/** What was chosen on this page since it opened stays, unless another device has changed the same. */
async function followAccountPreferences(page: ChatPage): Promise<void> {
  const account = await getAccountPreferences();
  const { account: earlier, conversation, input, attachments } = page.getState();
  if (!page.host) return;
  const findLocal = () => findLocalModel(page.getState(), conversation.getState().settings);
  const begunFor = input !== "" || attachments.length > 0 ? findLocal() : undefined;
  page.setState({ account });
  const known = prefsOf(earlier);
  changePrefs(
    page,
    Object.fromEntries(Object.entries(prefsOf(account)).filter(([key, value]) => value !== known[key])),
  );
  if (account.default_model?.model_id !== earlier?.default_model?.model_id) {
    if (earlier) leaveContinuedModel(page, account);
    applyDefaultModel(page, account);
    // What was begun for a default model on this computer must not go to the vendor that has taken its place.
    if (begunFor && !findLocal()) changeSettings(conversation, { model: begunFor, modelOptions: {} });
  }
  if (account.default_privacy_mode !== earlier?.default_privacy_mode) applyAccountPrivacy(page);
}

function applyDefaultModel(page: ChatPage, account: AccountPreferences): void {
  // This browser's pin was saved as the account's default too, so another default, or none, is the later choice.
  const { modelPin, modelPinExplicit } = page.getState().prefs;
  const accountPin = pinOfDefault(account);
  if (accountPin !== modelPin && (account.default_model || modelPinExplicit))
    changePrefs(page, { modelPin: "auto", modelPinExplicit: false });
}

/** A default that was chosen elsewhere is a later choice than the model that this tab goes on with in new chats. */
function leaveContinuedModel(page: ChatPage, account: AccountPreferences): void {
  const { prefs, conversation, input } = page.getState();
  const accountPin = pinOfDefault(account);
  // It was chosen here, in the run settings.
  if (prefs.modelPinExplicit && prefs.modelPin === accountPin) return;
  // Whoever has picked a model on this computer wants no vendor in its place before they pick one here.
  const isPickedLocal = vendorOfPin(settingsOfNewChat(conversation.id).model) === "ollama";
  if (isPickedLocal && vendorOfPin(accountPin) !== "ollama") return;
  continueModelInNewChats(null);
  const { messages, settings } = conversation.getState();
  const isPickedHere = messages.length > 0 || readConversationSettings(conversation.id).model !== undefined;
  // A text that was begun for a model on this computer must not go to a vendor.
  if (isPickedHere || (input !== "" && findLocalModel(page.getState(), settings))) return;
  conversation.setState({ settings: { ...settings, model: null, modelOptions: {} } });
}

async function loadLearning(page: ChatPage): Promise<void> {
  const summaries = summarizeBanditStates(await getBanditStates());
  page.setState({ hasLockedModel: summaries.some(({ state }) => state === "locked") });
}

async function loadCatalog(page: ChatPage): Promise<void> {
  page.setState({ catalog: await getModelCatalog() });
}

async function loadTeamLocks(page: ChatPage): Promise<void> {
  page.setState({ lockedPrefs: await loadLockedPrefs(OPENING) });
}

async function loadSavedKeys(page: ChatPage): Promise<void> {
  const [records] = await Promise.all([listVendorRecords(), restoreEncryptionKey()]);
  const hasSavedKeys = records.length > 0;
  page.setState({ hasSavedKeys, areKeysLocked: hasSavedKeys && !getEncryptionKey() });
  // Another device may have removed the last one, which is still here.
  if (hasSavedKeys || hasVendorKeys(page.getState())) await syncVendorKeysFromServer();
}

/** The banner for newcomers asks for a key, so it has to wait until it is known whether there is one. */
async function loadKeysAndAppPrefs(page: ChatPage): Promise<void> {
  const [reply, keys] = await Promise.all([
    getAppPrefs(),
    loadSavedKeys(page).then(
      () => null,
      (failure: unknown) => ({ failure }),
    ),
  ]);
  if (isConnectionFailure(keys?.failure)) throw keys?.failure;
  if (!page.host) return;
  const { onboarding_completed_at, plan_approval_policy } = reply.prefs;
  page.setState({ showOnboardingBanner: !onboarding_completed_at });
  changePrefs(page, { approvalPolicy: plan_approval_policy });
}

async function followPlanApproval(page: ChatPage): Promise<void> {
  changePrefs(page, { approvalPolicy: (await getAppPrefs()).prefs.plan_approval_policy });
}

/** The next question may be about what was said on another device. */
async function followConversation(page: ChatPage): Promise<void> {
  const { conversation } = page.getState();
  const { settings: before } = conversation.getState();
  await followStoredTurns(conversation);
  const { messages, settings } = conversation.getState();
  const hasLaterPick = settings.model !== before.model || isPickedSince(before);
  followPickedModel(page, conversation, messages, hasLaterPick);
  followPrivacy(conversation, messages);
  followMemory(conversation, messages);
}

/** What a command on another device has set presets the next turn, unless the user has chosen here. */
async function loadCommandState(page: ChatPage): Promise<void> {
  const { state } = await getCommandState();
  if (!state.revision || !page.host) return;
  const { conversation } = page.getState();
  const own = readConversationSettings(conversation.id);
  const model = state.updatedBy !== DEFAULT_MODEL_SURFACE && (state.model || pinOfVendor(page, state.vendor));
  const chatMode = modeOfStrategy(state.strategy);
  conversation.setState(({ settings }) => ({
    settings: {
      ...settings,
      ...(model && own.model === undefined && !settings.model && { model }),
      ...(chatMode && chatMode !== "auto" && !own.chatMode && { chatMode }),
    },
  }));
}

/**
 * What a lost connection has cost is asked for again: a turn must not go out on the defaults in its place. A single
 * request that gets no answer, while the service gives others, must not hold the turns up for ever.
 */
async function loadPersistently(page: ChatPage, load: (page: ChatPage) => Promise<void>): Promise<void> {
  for (let tries = 1; ; ) {
    try {
      return await load(page);
    } catch (failure) {
      if (!isConnectionFailure(failure) || !page.host || tries === MOST_TRIES) throw failure;
      if (isOnline()) tries += 1;
      await nextChance(RETRY_MS);
    }
  }
}

type Load = (page: ChatPage) => Promise<void>;

/** Turns wait for these. */
function holdTurnsFor(page: ChatPage, loads: Promise<unknown>): void {
  page.loading = loads.then(() => {
    page.loading = null;
  });
}

export function startOpeningLoads(page: ChatPage): void {
  const settle = (...loads: Load[]) => Promise.allSettled(loads.map((load) => loadPersistently(page, load)));
  // A turn sent before these have arrived could go out in the wrong privacy mode, without the user's key, past a lock,
  // without the approval that the account asks for, or to another model than the one that its ratings have locked in.
  const needed = [loadAccountPreferences, loadCatalog, loadTeamLocks, loadKeysAndAppPrefs, loadLearning];
  holdTurnsFor(page, settle(...needed));
  void settle(loadCommandState);
  void sendOutbox();
}

/** Called when the user comes back to the page or begins to write, so that the answers are there when the turn is sent. */
export function followSettings(page: ChatPage): void {
  if (page.loading || !isOnline()) return;
  const loads: Load[] = [
    followConversation,
    followActiveProject,
    followActivePersona,
    followAccountPreferences,
    loadTeamLocks,
    followPlanApproval,
    loadSavedKeys,
  ];
  holdTurnsFor(page, Promise.allSettled(loads.map((load) => load(page))));
}
