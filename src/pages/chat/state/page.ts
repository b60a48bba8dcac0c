/** What the chat page holds across its conversations: the draft, the preferences and what it has loaded. */
import { createStore, type StoreApi } from "zustand";
import type { AccountPreferences } from "#common/preferences.ts";
import { localStore, sessionStore } from "#ui/helpers/storage.ts";
import type { Attachment } from "../../../lib/chat/attachments.ts";
import type { ChatMessage } from "../../../lib/chat/messages.ts";
import { type ChatPrefs, DEFAULT_CHAT_PREFS, pickLike } from "../../../lib/chat/preferences.ts";
import { readPromptPrefs, writePromptPrefs } from "../../../lib/preferences/promptPrefs.ts";
import { authStore } from "../../../lib/stores/auth.ts";
import { getVendorKeys, type VendorKeyMap } from "../../../lib/vault/vendorKeys.ts";
import type { ModelCatalog } from "../api.ts";
import type { Conversation } from "./conversation.ts";

const KEEP_ORIGINAL_FILES = "dw_keep_original_files";
export const KEY_BANNER_DISMISSED = "dw_byok_banner_dismissed";

export interface PageState {
  conversation: Conversation;
  input: string;
  attachments: readonly Attachment[];
  attachError: string | null;
  keepOriginalFiles: boolean;
  /** Findings that the user chose to send unredacted. */
  excludedWords: ReadonlySet<string>;

  prefs: ChatPrefs;
  conversationOverrides: Partial<ChatPrefs>;
  /** A team's locks, which win over both. */
  lockedPrefs: Partial<ChatPrefs>;
  freeRouter: boolean;
  activeBehavior: { id?: string; display_name: string; emoji: string } | null;

  vendorKeys: VendorKeyMap;
  hasSavedKeys: boolean;
  /** The account has vendor keys, and this browser has nothing that opens them, as after single sign-on. */
  areKeysLocked: boolean;
  catalog: ModelCatalog | null;
  account: Partial<AccountPreferences> | null;
  /** The ratings have locked a model in for some kind of task. */
  hasLockedModel?: boolean;
  budgetMode: string | null;

  vendorAuthError: string | null;
  keyBannerDismissed: boolean;
  showOnboardingBanner: boolean;
}

/** What the mounted page does for its turns. */
export interface PageHost {
  /** Puts a conversation's id into the address, or takes it out. */
  setThreadParam(id: string | null): void;
  showTrace(message: ChatMessage | null): void;
  isCompactDisabled(): boolean;
  ensureUnlocked(): Promise<boolean>;
}

export interface ChatPage extends StoreApi<PageState> {
  /** Null while the page is not mounted; its turns still finish. */
  host: PageHost | null;
  /** Pending while the loads that decide how a turn is sent are under way. */
  loading: Promise<unknown> | null;
  /** Pending while chosen files are read into the draft: a phone's photograph takes a moment. */
  attaching: Promise<void> | null;
  hasTrackedConversation: boolean;
}

export function createChatPage(initial: Pick<PageState, "conversation" | "input" | "freeRouter">): ChatPage {
  const store = createStore<PageState>(() => ({
    attachments: [],
    attachError: null,
    keepOriginalFiles: localStore.get(KEEP_ORIGINAL_FILES) === "true",
    excludedWords: new Set(),
    prefs: { ...DEFAULT_CHAT_PREFS, ...pickLike(DEFAULT_CHAT_PREFS, readPromptPrefs()) },
    conversationOverrides: {},
    lockedPrefs: {},
    activeBehavior: null,
    vendorKeys: getVendorKeys(),
    hasSavedKeys: false,
    areKeysLocked: false,
    catalog: null,
    account: null,
    budgetMode: null,
    vendorAuthError: null,
    keyBannerDismissed: sessionStore.get(KEY_BANNER_DISMISSED) !== null,
    showOnboardingBanner: false,
    ...initial,
  }));
  return { ...store, host: null, loading: null, attaching: null, hasTrackedConversation: false };
}

/** Only what has changed is stored, so that no default passes for a choice at the next visit. */
export function changePrefs(page: ChatPage, values: object): void {
  const changed = pickLike(DEFAULT_CHAT_PREFS, values);
  page.setState(({ prefs }) => ({ prefs: { ...prefs, ...changed } }));
  // A reply that comes after a sign-out must not bring the account's choices back into this browser.
  if (authStore.getState().isLoggedIn) writePromptPrefs({ ...readPromptPrefs(), ...changed });
}

export function keepOriginals(page: ChatPage, keepOriginalFiles: boolean): void {
  page.setState({ keepOriginalFiles });
  localStore.set(KEEP_ORIGINAL_FILES, String(keepOriginalFiles));
}

export function replaceComposerDraft(page: ChatPage, input: string): void {
  page.setState({ input });
  const { conversation } = page.getState();
  const { waitsFor } = conversation.getState();
  // The question was about the text as it stood.
  if (waitsFor?.kind === "plan" || waitsFor?.kind === "personalData")
    conversation.setState({ waitsFor: null });
}

/** Text that comes from elsewhere, such as a suggestion or a link, stands below what the user has typed, and only once. */
export function addToComposerDraft(page: ChatPage, text: string): void {
  const typed = page.getState().input.trimEnd();
  const isThere = `\n\n${typed}`.endsWith(`\n\n${text}`);
  replaceComposerDraft(page, typed && !isThere ? `${typed}\n\n${text}` : typed || text);
}

export const hasVendorKeys = ({ vendorKeys }: PageState): boolean => Object.keys(vendorKeys).length > 0;

/** Whether the account keeps its chats in the history. A team may have locked that. */
export const savesHistory = ({ prefs, lockedPrefs }: PageState): boolean =>
  lockedPrefs.saveHistory ?? prefs.saveHistory;

/** Whether the operator has set a key for those who bring none. */
export const hasSharedKey = ({ catalog }: PageState): boolean => Boolean(catalog?.has_shared_key);

/** Whether a model answers on a key that the service has: the operator's, a team's or one that was left with it. */
export const hasAnsweringModel = ({ catalog }: PageState): boolean =>
  Boolean(catalog?.models?.some(({ available }) => available));

/** Whether nobody could answer, as far as the page has heard: its user needs a key or a local model first. */
export const lacksModel = (state: PageState): boolean =>
  state.catalog !== null && !canAsk(state) && !state.hasSavedKeys && !state.areKeysLocked;

/** Whether no key must be added first. The operator's may still wait for a confirmed address, which the service says. */
export const canAsk = (state: PageState): boolean =>
  hasVendorKeys(state) || hasSharedKey(state) || hasAnsweringModel(state);
