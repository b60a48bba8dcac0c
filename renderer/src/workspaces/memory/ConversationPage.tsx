/** One conversation of the history, set like the chat. */
import { useContext } from "react";
import { PRIVATE_TITLE } from "#common/chat/privateTitle.ts";
import { isAccountCopy } from "#common/desktopChats.ts";
import { pluralize } from "#common/text.ts";
import { toolLabel } from "#common/toolNames.ts";
import { Button, PaneEmptyState, QuestionText } from "#ui/index.ts";
import { Projects } from "../../app/shellState.ts";
import { formatDateTime } from "../../lib/format.ts";
import { AnswerText } from "../../lib/turnTexts.tsx";
import { placeLabel } from "./texts.ts";
import type { Conversation } from "./useHistory.ts";

/**
 * A role that is missing from this table is shown by its raw name, so an unexpected speaker still
 * gets a label.
 */
const SPEAKERS: Record<string, string> = { user: "You", assistant: "Assistant" };

interface ConversationPageInput {
  /**
   * An empty message list is valid: it hides “Continue in chat” and puts an explanation where the
   * turns would stand.
   */
  conversation: Conversation;
  isPaired: boolean;
  onContinue(): void;
  onRemove(): void;
}

/**
 * Draws what it is handed and keeps no state of its own. Continuing and removing are left to the
 * callbacks, because the workspace owns the selection, the question before a removal and the error
 * line.
 */
export function ConversationPage({ conversation, isPaired, onContinue, onRemove }: ConversationPageInput) {
  const { id, tool, title, timestamp, scope, messageCount, projectId, truncated, messages } = conversation;
  // The title comes from the list of projects that the window already holds, so nothing is
  // requested here. Without a projectId, or with one that is not in that list, this is undefined
  // and the header leaves the project out.
  const project = useContext(Projects).find((one) => one.id === projectId)?.title;
  // "private" says which people may see it, and would be taken for the encrypted chat mode.
  const readers = scope === "private" ? "only for you" : scope;
  // The notes are joined by “ · ”, and a part that doesn't apply takes its separator with it. A
  // private conversation of this computer with 4 messages and no project reads: date · only for
  // you · 4 messages.
  return (
    <>
      <header className="record-head">
        <p className="note">
          {toolLabel(tool)} · {placeLabel(conversation, isPaired)}
        </p>
        <h2 className="title">{title}</h2>
        <p className="note">
          {formatDateTime(timestamp)} ·{" "}
          {/* Whether a team draws on one of the account's, only the account knows. */}
          {!isAccountCopy(id) && `${readers} · `}
          {pluralize(messageCount, "message")}
          {project && ` · project ${project}`}
        </p>
        <p className="record-head__actions">
          {messages.length > 0 && (
            <Button small onClick={onContinue}>
              Continue in chat
            </Button>
          )}
          <Button variant="quiet" small onClick={onRemove}>
            Remove
          </Button>
        </p>
      </header>
      {truncated && (
        <p className="note">
          This very large conversation was truncated to keep the local connection responsive.
        </p>
      )}
      {messages.length === 0 && (
        <PaneEmptyState
          text={`Message content is not available locally for this synchronized item.${
            // Whoever opens a new computer would take it for lost.
            title === PRIVATE_TITLE
              ? " It is encrypted end to end: open it in the web app, with your passphrase."
              : ""
          }`}
        />
      )}
      {messages.map(({ role, content }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: messages have no other identity and never move
        <article key={index} className={role === "user" ? "turn turn--you" : "turn"}>
          <span className="turn__mark">{SPEAKERS[role] ?? role}</span>
          {role === "user" ? <QuestionText text={content} /> : <AnswerText text={content} />}
        </article>
      ))}
    </>
  );
}
