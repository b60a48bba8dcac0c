/** One message of the chat: a question, an error or a reply. */
import { Paperclip } from "lucide-react";
import { memo } from "react";
import { Link } from "react-router";
import { Button, Notice, QuestionText, SvgIcon, textDirection } from "#ui/index.ts";
import type { ChatMessage } from "../../../lib/chat/messages.ts";
import { modelOfPin } from "../../../lib/chat/models.ts";
import { AssistantCard } from "./AssistantCard.tsx";
import { relativeTime } from "./labels.ts";
import type { MessageItemProps } from "./props.ts";
import "./message.css";

const DISPLAY_PROPS = [
  "msg",
  "privacyMode",
  "chatDesign",
  "showsCost",
  "switchedFrom",
  "excludeVendor",
  "verifying",
  "isStreaming",
  "modelName",
] as const;
const OPTIONAL_ACTIONS = [
  "onRetry",
  "onAskOther",
  "onContinue",
  "onContinueWith",
  "onTryAnother",
  "onRerunVerification",
  "onOpenTrace",
] as const;

/** Under the latest answer stands what memory has learned from the chat, and what waits for a decision. */
const isLatest = ({ msg, allMessages }: MessageItemProps) => msg === allMessages.at(-1);

/**
 * Callbacks and `allMessages` change with every render of the list and are not compared, so that typing and streaming
 * never draw earlier messages again. A card keeps those of its last render: they must not close over changing state.
 */
const sameMessageItemProps = (a: MessageItemProps, b: MessageItemProps): boolean =>
  isLatest(a) === isLatest(b) &&
  DISPLAY_PROPS.every((name) => a[name] === b[name]) &&
  OPTIONAL_ACTIONS.every((name) => !a[name] === !b[name]);

export const MessageItem = memo(function MessageItem(props: MessageItemProps) {
  const { msg } = props;
  if (msg.error || msg.role === "system") return <ErrorBubble {...props} />;
  return msg.role === "user" ? <UserBubble message={msg} /> : <AssistantCard {...props} />;
}, sameMessageItemProps);

function UserBubble({ message }: { message: ChatMessage }) {
  const { content, attachments = [], task_class, complexity, _sentAt } = message;
  return (
    // Whoever has just written it needn't hear it.
    <article className="turn turn--you" data-msg-role="user" aria-live="off">
      <h2 className="turn__mark">You</h2>
      <QuestionText text={content} />
      {attachments.length > 0 && (
        <p className="turn__by">
          <SvgIcon of={Paperclip} small /> {attachments.map(({ name }) => name).join(" · ")}
        </p>
      )}
      {(_sentAt || task_class) && (
        <p className="turn__by question__facts">
          {_sentAt && <time dateTime={_sentAt}>{relativeTime(_sentAt)}</time>}
          {task_class && (
            <span className="question__kind">{[task_class, complexity].filter(Boolean).join(" · ")}</span>
          )}
        </p>
      )}
    </article>
  );
}

function ErrorBubble({
  msg: { content, action, other = "" },
  modelNames,
  onRetry,
  onAskOther,
}: MessageItemProps) {
  const actions = (action || onRetry || onAskOther) && (
    <span className="row">
      {action && (
        <Link className="button button--s" to={action.href}>
          {action.label}
        </Link>
      )}
      {onAskOther && (
        <Button small onClick={() => onAskOther()}>
          Ask {modelNames?.get(other) ?? modelOfPin(other)}
        </Button>
      )}
      {onRetry && (
        <Button small onClick={() => onRetry()}>
          Retry
        </Button>
      )}
    </span>
  );
  return (
    <div className="turn">
      <Notice kind="error" role="alert" action={actions}>
        <p className="reply-text" dir={textDirection(content)}>
          {content}
        </p>
      </Notice>
    </div>
  );
}
