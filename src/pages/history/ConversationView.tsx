/** One stored conversation, to read. An encrypted one is opened in this browser. */
import { useRef } from "react";
import { Link, useNavigate, useParams } from "react-router";
import { isOwnChat } from "#common/toolNames.ts";
import { AlertLine, LinkButton, Skeleton, useLoad } from "#ui/index.ts";
import { EarlierPassphraseDialog } from "../../components/EarlierPassphraseDialog.tsx";
import { PageIntro } from "../../components/PageIntro.tsx";
import { isConnectionFailure, saysDeleted } from "../../lib/api/errors.ts";
import { ENCRYPTION_KEY_CHANGED } from "../../lib/crypto/contentKey.ts";
import type { ConversationRecord } from "../../lib/history/record.ts";
import {
  fetchOrRecallConversation,
  loadConversation,
  UnreadableConversation,
} from "../../lib/history/stored.ts";
import { useFirstFocus } from "../../lib/useFirstFocus.ts";
import { useWindowEvent } from "../../lib/useWindowEvent.ts";
import { VaultSetupNeededDialog } from "../../lib/vault/lazyDialogs.ts";
import { VaultUnlockModal } from "../../lib/vault/VaultUnlockModal.tsx";
import { getSnapshots } from "./api.ts";
import { ConversationBadges } from "./viewer/ConversationBadges.tsx";
import { ExecutionTraceDisclosure } from "./viewer/ExecutionTraceDisclosure.tsx";
import { LearnedHere } from "./viewer/LearnedHere.tsx";
import { MessageBubble } from "./viewer/MessageBubble.tsx";
import "./viewer/viewer.css";

/** The chat goes on with its own conversations; one from another tool is continued in a new one. */
function continueAddress(id: string, record: ConversationRecord): string {
  // The app's own chat is reopened under the same id, so it needs no chain of tools.
  if (isOwnChat(record.tool)) return `/app/chat?${new URLSearchParams({ thread: id })}`;
  // An existing chain is extended, and otherwise one is begun from the record's tool, or
  // "external" if that is empty. A chain of a and b becomes a, b and this app's name; a record
  // with only the tool a becomes a and this app's name.
  const chain = [
    ...(Array.isArray(record.tool_chain) ? record.tool_chain : [record.tool || "external"]),
    "corvane",
  ];
  // The record's own id goes first, and the one from the address steps in if it has none.
  // URLSearchParams escapes the commas that join the chain.
  return `/app/chat?${new URLSearchParams({ continue: record.id ?? id, tool_chain: chain.join(",") })}`;
}

/**
 * Deletion is checked first, so it is named whatever the error's own message says. Only unreadable
 * conversations and lost connections show their own message; other errors get the general
 * sentence.
 */
function describeFailure(error: Error): string {
  if (saysDeleted(error)) return "This conversation has been deleted.";
  return error instanceof UnreadableConversation || isConnectionFailure(error)
    ? error.message
    : "Failed to load or decrypt conversation.";
}

/**
 * Loads the record named in the address and turns a failure to open it into the dialog that can
 * resolve it. Unlocking, setting up the vault and giving an earlier passphrase all end in reload,
 * which tries the same load again.
 */
export default function ConversationView() {
  const { id = "" } = useParams();
  const navigate = useNavigate();
  // Also serves as the cancel of the dialogs: whoever does not unlock leaves the page by one step
  // of the browser's history.
  const goBack = () => void navigate(-1);
  const {
    data: record,
    error,
    loading,
    reload,
  } = useLoad(() => loadConversation(id, fetchOrRecallConversation), {
    key: id,
  });
  // An earlier answer may have stood in for a lost connection's.
  useWindowEvent("online", reload);
  const goOn = useRef<HTMLAnchorElement>(null);
  // The link exists only once the record is drawn, so the focus has to wait for it.
  useFirstFocus(goOn, record !== undefined);
  // Loaded apart from the record: while this is pending or after it fails, the list is empty and
  // the messages are drawn without snapshots.
  const snapshots = useLoad(() => getSnapshots(id), { key: id }).data ?? [];

  // Only this class of error carries a problem or a salt. For others both stay undefined, and the
  // alert is shown in place of a dialog.
  const problem = error instanceof UnreadableConversation ? error.problem : undefined;
  const earlierSalt = error instanceof UnreadableConversation ? error.earlierSalt : undefined;
  // In both cases the key is what is lacking, and a dialog asks for it, so the alert keeps silent.
  const asksForKey = problem === "vault-locked" || problem === "vault-init";
  // The key may change without the dialogs here. Loading again is limited to a page that waits for
  // it, so a conversation already open is left alone.
  useWindowEvent(ENCRYPTION_KEY_CHANGED, () => {
    if (asksForKey) void reload();
  });

  // Dialogs are held back while loading, so one just answered does not stand there during the new
  // attempt. Snapshots are matched by halving the place: answers at 1, 3 and 5 give turns 0, 1 and
  // 2, an answer at 2 gives turn 0, and one at 0 gives -1.
  return (
    <div className="page flow">
      {!record && <h1 className="unseen">Conversation</h1>}
      {problem === "vault-locked" && !loading && (
        <VaultUnlockModal open onUnlock={reload} onCancel={goBack} />
      )}
      {problem === "vault-init" && !loading && <VaultSetupNeededDialog onResolved={reload} />}
      {earlierSalt && !loading && (
        <EarlierPassphraseDialog salt={earlierSalt} onOpened={reload} onCancel={goBack} />
      )}
      <LinkButton onClick={goBack}>← Back</LinkButton>
      {loading && <Skeleton lines={6} label="Loading..." />}
      {error && !loading && !asksForKey && !earlierSalt && (
        <AlertLine onRetry={reload}>{describeFailure(error)}</AlertLine>
      )}
      {record && (
        <>
          <ConversationBadges id={id} record={record} />
          <PageIntro
            title={record.title || "Conversation"}
            action={
              <Link ref={goOn} className="button" to={continueAddress(id, record)}>
                Continue in Corvane →
              </Link>
            }
          />
          <section className="viewer-messages">
            {record.messages.length === 0 && <p className="lead">No messages to display.</p>}
            {[...record.messages.entries()].map(([at, message]) => (
              <MessageBubble
                key={at}
                message={message}
                // Named by its question's place, which is an odd one behind a pasted text or an unanswered question.
                snapshot={
                  message.role === "assistant"
                    ? snapshots.find(({ turn_index }) => turn_index === (at - 1) >> 1)
                    : undefined
                }
              />
            ))}
          </section>
          <ExecutionTraceDisclosure id={id} tool={record.tool} />
          <LearnedHere id={id} />
        </>
      )}
    </div>
  );
}
