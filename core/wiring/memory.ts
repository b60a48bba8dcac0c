/** What the user's own files and conversations answer: the search index, what fills it, and the devices' one history. */

import { messageOf } from "#node/errors.ts";
import { log } from "#node/log.ts";
import { createSentenceModel } from "#node/recall/sentenceModel.ts";
import { createFilesProvider } from "../files/filesProvider.ts";
import { createIndexedPaths } from "../files/indexedPaths.ts";
import { createSharesFile } from "../files/sharesFile.ts";
import { dataPath } from "../paths.ts";
import { createRetiredFactsReader } from "../privatemode/projectContext.ts";
import { createConversationRecall } from "../retrieval/conversationRecall.ts";
import { createIndexer } from "../retrieval/indexer.ts";
import { readLegacyIndexKey, retireLegacyIndexKey } from "../retrieval/legacyKey.ts";
import { createRetrievalProvider } from "../retrieval/provider.ts";
import { createVaultBackedVectorStore } from "../retrieval/vaultBackedStore.ts";
import { createDriftwellIpcClient } from "../runtime/driftwellIpcClient.ts";
import { createLocalHistory } from "../runtime/history/localHistory.ts";
import { createSharedHistory } from "../runtime/history/sharedHistory.ts";
import { followDaemon } from "../runtime/liveSubscriptions.ts";
import { once } from "../shared/once.ts";
import type { VaultChangeEvent } from "../vault/types.ts";
import type { Core, ProviderGroup } from "./core.ts";
import { runtimeFile } from "./runtimeFile.ts";

/** With a vault gone, another one may be the personal vault. */
const NEW_VAULT: VaultChangeEvent["type"][] = ["vault-imported", "vault-synced", "vault-removed"];
const NEW_CONVERSATIONS = [...NEW_VAULT, "bundle-added", "bundle-removed"];
/**
 * An event of `NEW_VAULT` is in both lists, so it leads to a check of the key and to indexing.
 */
const NEW_KEY = [...NEW_VAULT, "holder-removed", "members-revoked"];

/**
 * The parts need one another, so each is built at its first use and shared from then on. That also
 * makes the order in which they are defined here unimportant.
 */
export function createMemoryGroup({ shell, events, stores, dialogs }: Core) {
  // Makes a handler for `catch` that logs and goes on, so a step that fails does not keep the next
  // from running.
  const report = (what: string) => (failure: unknown) => log.error(`${what} failed: ${messageOf(failure)}`);
  const { emit } = events;
  let owner: string | undefined;
  let address: string | undefined;
  // The parts are built once but outlive a change of account, so they get functions that look up
  // the present owner and address, not the values.
  const findOwner = () => owner;
  const findAddress = () => address;
  const ownerFollowers: (() => void)[] = [];

  const getRetrievalStore = once(() =>
    createVaultBackedVectorStore({
      vaultStore: stores.getProductionVaultStore(),
      storePath: dataPath(shell, "retrievalIndex"),
      listAddedPaths: async () =>
        (await createIndexedPaths(shell.paths.userData).load()).map(({ path }) => path),
      legacyKey: () => readLegacyIndexKey(shell.paths.userData),
      retireLegacyKey: () => retireLegacyIndexKey(shell.paths.userData),
      // Calls `fillIndex` itself, because `startIndexing` does its work only once and could not
      // fill the index a second time.
      onLost: () => fillIndex(),
    }),
  );
  const getFiles = once(() =>
    createFilesProvider({
      choosePath: dialogs.chooseLocalContext,
      userDataPath: shell.paths.userData,
      store: getRetrievalStore(),
      findOwner,
      // Reads the file at each question, so a share added or ended since is taken into account.
      isShared: async (path) =>
        (await createSharesFile(dataPath(shell, "shares")).load()).some((share) => share.path === path),
    }),
  );
  const getConversationRecall = once(() =>
    createConversationRecall({
      folder: dataPath(shell, "conversationRecall"),
      deriveSecret: stores.getProductionVaultStore().deriveSecret,
      model: createSentenceModel({ log: log.warn }),
      listRetired: createRetiredFactsReader(createDriftwellIpcClient({ timeoutMs: 5_000 })),
      log: log.warn,
      findOwner,
      findAddress,
    }),
  );
  const getIndexer = once(() =>
    createIndexer({
      vaultStore: stores.getProductionVaultStore(),
      vectorStore: getRetrievalStore(),
      recall: getConversationRecall(),
      emit,
    }),
  );
  const getRecoveryKeys = (phrase?: string) => stores.getProductionIdentityStore().getRecoveryKeys(phrase);
  const getSharedHistory = once(() =>
    createSharedHistory({
      vaultStore: stores.getProductionVaultStore(),
      getRecoveryKeys,
      client: createDriftwellIpcClient(),
      knownFile: dataPath(shell, "sharedTurns"),
      onFailure: report("keeping a conversation for the other devices"),
      findOwner,
      findAddress,
    }),
  );
  const getLocalHistory = once(() =>
    createLocalHistory({
      cliPath: runtimeFile(shell, "dw"),
      vaultStore: stores.getProductionVaultStore(),
      getRecoveryKeys,
      sharedHistory: getSharedHistory(),
      client: createDriftwellIpcClient(),
    }),
  );
  /** Who hears that the index is ready finds the conversations in the history too. */
  const indexConversations = async (isFromElsewhere = false) => {
    // The steps wait for one another: conversations taken over from the shared history have to be
    // there before the index is made. Each has its own `catch`, so without the daemon, say, the
    // index is still built from what is here.
    await getSharedHistory().catchUp().catch(report("taking over conversations"));
    if (isFromElsewhere) emit("history.changed", {});
    await getIndexer().reindex().catch(report("conversation indexing"));
    await getConversationRecall().prepare().catch(report("preparing the recall"));
  };
  // Conversations and files are filled side by side, and the caller waits for neither.
  function fillIndex(): void {
    void indexConversations();
    getFiles().restoreDocuments().catch(report("file indexing"));
  }
  /** The index may be large, and the window is not to wait for it. */
  const startIndexing = once(() => {
    fillIndex();
    // Registered after the first fill, and once only. "bundle-added" indexes without announcing a
    // changed history; "vault-synced" follows the key, indexes and announces; "holder-removed"
    // only follows the key.
    stores.onVaultChange(({ type }) => {
      if (NEW_KEY.includes(type)) getRetrievalStore().followKey().catch(report("index encryption"));
      if (NEW_CONVERSATIONS.includes(type)) void indexConversations(NEW_VAULT.includes(type));
    });
  });

  // Does nothing until `beforeWindow` has run, so `stop` may come earlier.
  let stopFollowing = () => {};

  const group: ProviderGroup = {
    stop() {
      stopFollowing();
      getConversationRecall().close();
    },
    beforeWindow() {
      const client = createDriftwellIpcClient();
      stopFollowing = followDaemon(client, "HISTORY_CHANGES", () => emit("history.changed", {}));
    },
    // Each window registers, but `once` lets only the first frame of the first one count.
    attachWindow: (window) => void window.onWindow("first-frame", startIndexing),
    providers: () => ({
      filesProvider: getFiles(),
      retrievalProvider: createRetrievalProvider({
        store: getRetrievalStore(),
        conversations: getConversationRecall(),
        files: getFiles(),
      }),
    }),
  };
  // The members of `group` use no `this`, so they work from the copy as well.
  return {
    ...group,
    getFiles,
    getRetrievalStore,
    getConversationRecall,
    getSharedHistory,
    getLocalHistory,
    /** Two people may use one window: what one says in private or adds goes along with no question of the other's. */
    followAccount(accountId: string | undefined, email?: string): void {
      // Owner and address are set before the followers run, since these ask `findOwner` for the
      // new account. The event comes last, so that whoever reads the history again finds everyone
      // moved. Nothing compares the old account with the new: the same one reported twice runs all
      // of it twice.
      owner = accountId;
      // In lower case, so that two spellings of one address do not look like two.
      address = email?.toLowerCase();
      for (const follow of ownerFollowers) follow();
      emit("history.changed", {});
    },
    /** The account that is signed in, if any. */
    findOwner,
    // Followers run in the order in which they were added and stay for good. Adding one does not
    // call it, so it first hears of the next change.
    onOwnerChange: (follow: () => void): void => void ownerFollowers.push(follow),
  };
}

export type MemoryGroup = ReturnType<typeof createMemoryGroup>;
