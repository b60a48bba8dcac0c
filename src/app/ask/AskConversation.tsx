/** The questions and answers of the Ask widget, and the field for the next question. */
import { ThumbsDown, ThumbsUp } from "lucide-react";
import { useEffect, useRef } from "react";
import { Link } from "react-router";
import { languageOf } from "#common/languageOf.ts";
import { Button, focusAfterWait, IconButton, Notice } from "#ui/index.ts";
import { onSubmit } from "../../lib/onSubmit.ts";
import { sendRoutingFeedback } from "./api.ts";
import type { AskConversationState, AskMessage } from "./useAskConversation.ts";

const TEXTS = {
  docs: {
    empty: "Ask anything about Corvane - pricing, privacy, importing history, how routing works, and more.",
    placeholder: "Ask a question...",
  },
  data: {
    empty:
      'Ask about your usage - "How much did I spend last month?", "Which AI did I use most?", "Did I hit my budget cap?"',
    placeholder: "Ask about your usage...",
  },
};

/**
 * Shared by the conversation and its rows; reporting bugs has a form of its own and is no mode
 * here.
 */
interface Props {
  mode: "docs" | "data";
  /** Called when a link of an answer is followed. */
  onLeave(): void;
}

/**
 * Shows a state that its parent owns. The parent takes this component away when the panel closes,
 * so messages and input outlive it, while the refs below start afresh at each opening.
 */
export function AskConversation({
  mode,
  conversation,
  onLeave,
}: Props & { conversation: AskConversationState }) {
  const { messages, input, waiting, error } = conversation;
  const log = useRef<HTMLDivElement>(null);
  const field = useRef<HTMLInputElement>(null);
  // Tells the first focus after opening from the one after an answer. It is a ref because changing
  // it needs no new render.
  const hasWaited = useRef(false);
  // The field is disabled while an answer is awaited and can't keep the focus, so it gets it back
  // once `waiting` ends, whether with an answer or an error. When the panel has just opened,
  // nothing has been waited for and the field is focused directly.
  useEffect(() => {
    if (waiting) hasWaited.current = true;
    else if (hasWaited.current) focusAfterWait(field.current);
    else field.current?.focus();
    // An answer can be longer than the panel, and is read from its beginning.
    const newest = log.current?.children[messages.length - 1] as HTMLElement | undefined;
    // The messages are the first children of the log, ahead of the waiting line and the error, so
    // with three messages the newest is child 2. With none the index is -1, which finds nothing
    // and scrolls to 0. The second `?.` passes over a DOM without `scrollTo` on elements.
    log.current?.scrollTo?.({ top: newest?.offsetTop ?? 0, behavior: "smooth" });
  }, [messages, waiting]);

  // The submit button is disabled while waiting or when the input is only blanks, and a disabled
  // submit button also keeps Enter from sending the form.
  return (
    <>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it */}
      <div className="ask__body" role="log" aria-label="Conversation" tabIndex={0} ref={log}>
        {messages.length === 0 && <p className="ask__hint">{TEXTS[mode].empty}</p>}
        {messages.map((message, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: messages are only ever appended
          <MessageRow key={index} message={message} mode={mode} onLeave={onLeave} />
        ))}
        {waiting && <p className="ask__hint">Thinking...</p>}
        {error && <Notice kind="error">{error}</Notice>}
      </div>
      <form className="ask__question" onSubmit={onSubmit(() => conversation.ask(mode))}>
        <input
          ref={field}
          className="input"
          aria-label="Question"
          placeholder={TEXTS[mode].placeholder}
          maxLength={2000}
          value={input}
          disabled={waiting}
          onChange={({ target }) => conversation.setInput(target.value)}
        />
        <Button type="submit" variant="send" disabled={waiting || !input.trim()}>
          Ask
        </Button>
      </form>
    </>
  );
}

/**
 * A question is plain text; an answer adds its links, the name of its model and the rating.
 */
function MessageRow({ message, mode, onLeave }: Props & { message: AskMessage }) {
  // Set as `lang` on the text itself, since question and answer may differ from the language of
  // the page and from each other.
  const language = languageOf(message.content);
  if (message.role === "user")
    return (
      <p className="ask__asked" lang={language}>
        {message.content}
      </p>
    );
  // Sends the mode and the verdict, not the message. A failure is swallowed on purpose: a lost
  // rating is not worth an error in the conversation.
  const rate = (helpful: boolean) => void sendRoutingFeedback(mode, helpful).catch(() => {});
  // Citations bring their own titles, while references all get the same one. The `url` doubles as
  // the React key, so the links of one answer are told apart by it alone.
  const links = [
    ...(message.citations ?? []),
    ...(message.references ?? []).map(({ url }) => ({ url, title: "View analytics" })),
  ];
  return (
    <div className="ask__answer">
      <p lang={language}>{message.content}</p>
      {links.map(({ url, title }) => (
        <Link key={url} to={url} onClick={onLeave}>
          {title} →
        </Link>
      ))}
      <div className="ask__rating">
        <span className="note">{message.model}</span>
        <IconButton label="Helpful" title="Helpful" icon={ThumbsUp} onClick={() => rate(true)} />
        <IconButton label="Not helpful" title="Not helpful" icon={ThumbsDown} onClick={() => rate(false)} />
      </div>
    </div>
  );
}
