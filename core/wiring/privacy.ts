/**
 * What may leave this computer: the privacy settings, the way out that obeys them, the list of all that left, and
 * private mode, which asks a vendor with the user's own key.
 */

import { basename } from "node:path";
import { settings } from "#node/settings.ts";
import { dataPath } from "../paths.ts";
import { choosingFirstConnected, createChoiceStore } from "../privatemode/choices.ts";
import { followDaemonRequests } from "../privatemode/daemonRequests.ts";
import { createProviderKeyring, withKeyringSync } from "../privatemode/keyring.ts";
import { createOutgoing } from "../privatemode/outgoing.ts";
import { createPrivacySettingsStore } from "../privatemode/privacySettings.ts";
import { readProjectContext, recallChats } from "../privatemode/projectContext.ts";
import { createPrivateModeProvider } from "../privatemode/provider.ts";
import { createFoundModels } from "../privatemode/providers.ts";
import { createTraceLedger } from "../privatemode/traceLedger.ts";
import { createUsageBook } from "../privatemode/usageBook.ts";
import { createDriftwellIpcClient } from "../runtime/driftwellIpcClient.ts";
import { followDaemon } from "../runtime/liveSubscriptions.ts";
import { createLiveAnswers } from "../runtime/models/liveAnswers.ts";
import { createVendorConnectionsProvider } from "../runtime/models/vendorConnections.ts";
import { once } from "../shared/once.ts";
import type { Core, ProviderGroup } from "./core.ts";
import type { MemoryGroup } from "./memory.ts";

/**
 * Whatever opens a file or a way out is made at its first use and then shared, so the hooks, the
 * providers and the other groups work on the same ledger, choices and usage book. The privacy
 * store and the live answers are made at once, because their events must be wired before anybody
 * asks for them.
 */
export function createPrivacyGroup(
  { shell, events, stores }: Core,
  { getFiles, getRetrievalStore, getConversationRecall, getSharedHistory }: MemoryGroup,
) {
  const { emit } = events;

  // One ledger serves the guarded requests, the daemon's requests and the list that the window
  // reads; a second one on the same file would not know of the first one's entries.
  const getLedger = once(() => createTraceLedger({ filePath: dataPath(shell, "traceLedger"), emit }));
  const getChoices = once(() => createChoiceStore({ filePath: dataPath(shell, "privateModeChoices") }));
  const getUsageBook = once(() =>
    createUsageBook({ client: createDriftwellIpcClient(), filePath: dataPath(shell, "unbookedCalls") }),
  );
  const privacy = createPrivacySettingsStore({
    client: createDriftwellIpcClient(),
    getFilePath: () => dataPath(shell, "privacySettings"),
  });
  privacy.onChange(() => emit("privacy.changed", {}));
  const liveAnswers = createLiveAnswers(emit);
  const getOutgoing = once(() =>
    createOutgoing({ privacy, ledger: getLedger(), serviceOrigin: settings.apiOrigin }),
  );

  // Filled by beforeWindow and run by stop, in the order of adding. A stop without a beforeWindow
  // has nothing to end.
  const ends: (() => void)[] = [];

  const group: ProviderGroup = {
    stop() {
      for (const end of ends) end();
    },
    beforeWindow() {
      // Each of these calls returns the function that ends it. Settings that the daemon reports go
      // into the same privacy store that the way out obeys.
      ends.push(
        getOutgoing().guardGlobalFetch(),
        followDaemonRequests(createDriftwellIpcClient(), getLedger()),
        followDaemon(createDriftwellIpcClient(), "FOLLOW_PRIVACY_SETTINGS", privacy.take),
      );
      // The window's session is a separate way out that a guard on this process's fetch does not
      // cover, so it gets its own before a window can load anything.
      getOutgoing().guardWindow(shell.session());
    },
    // An answer has nobody to show it once its page is gone, so all that are running are stopped.
    attachWindow: (window) => void window.onWindow("page-gone", liveAnswers.stopAll),
    providers() {
      // The keyring and the found models are made anew with each call of providers(), but within
      // one call both providers share them: a key changed through the vendor connections is seen
      // by private mode.
      const keyring = createProviderKeyring({ keystore: stores.getProductionKeystore() });
      const [choices, found] = [getChoices(), createFoundModels()];
      return {
        primaryStageProvider: createPrivateModeProvider({
          store: getRetrievalStore(),
          isOthers: getFiles().isOthers,
          conversations: getConversationRecall(),
          keyring,
          found,
          choices,
          // Reading a project gets a client of its own with a limit of 15 seconds, while the other
          // calls keep the client's default.
          readProject: (...asked) =>
            readProjectContext(createDriftwellIpcClient({ timeoutMs: 15_000 }), ...asked),
          // The path serves as the id and its last part as the title: "/docs/2024/lease.pdf" is
          // titled "lease.pdf".
          recallFiles: async (...asked) =>
            (await getFiles().recallToSend(...asked)).map(({ path, name, text }) => ({
              id: path,
              title: basename(path),
              // Of many contracts, only the name tells whose is whose. An earlier answer may say what has changed since.
              text: `Present text of ${name}:\n${text}`,
            })),
          recallChats: (...asked) => recallChats(createDriftwellIpcClient(), ...asked),
          // The usage book is opened only when the first call is booked.
          bookCall: (call) => getUsageBook().book(call),
          // Read anew at each call, so a changed setting holds from the next question on.
          readRedactionMode: async () => (await privacy.read()).redactionMode,
          // A setting that is absent counts as no.
          keepsHistoryOut: async () => (await privacy.read()).keepsHistoryOut === true,
          isOnline: shell.online,
          liveAnswers,
          record: (turn) => getSharedHistory().keep(turn, "private"),
        }),
        vendorConnectionsProvider: choosingFirstConnected(
          withKeyringSync(createVendorConnectionsProvider(), keyring),
          { choices, keyring, findLocalModels: found.local.refresh },
        ),
        traceLedger: getLedger(),
      };
    },
  };
  // The hooks work on the closure and not on `this`, so they survive being copied into this
  // object.
  return { ...group, getLedger, getChoices, getOutgoing, getUsageBook, privacy, liveAnswers };
}

export type PrivacyGroup = ReturnType<typeof createPrivacyGroup>;
