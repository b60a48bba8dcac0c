/** The scrolling column of the thread. It follows an answer only for a reader who is at its end. */
import { ArrowDown } from "lucide-react";
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from "react";
import { IconButton, muteLog, showQuestion } from "#ui/index.ts";
import type { ChatMessage } from "../../../lib/chat/messages.ts";
import { useConversation, useConversationState } from "../state/context.ts";

const NEAR_END_PX = 120;

const distanceToEnd = ({ scrollHeight, scrollTop, clientHeight }: Element) =>
  scrollHeight - scrollTop - clientHeight;

const isFinishedAnswer = (message: ChatMessage | undefined) =>
  message?.role === "assistant" && !message._streaming && !message.error && !message.canceled;

export function ThreadScroller({
  showsMessages,
  children,
}: {
  /** False while the code that draws them is under way. */
  showsMessages: boolean;
  children: ReactNode;
}) {
  const conversation = useConversation();
  const last = useConversationState(({ messages }) => (showsMessages ? messages.at(-1) : undefined));
  const isLoading = useConversationState(({ phase }) => phase === "loading");
  const isOpening = useConversationState(({ phase }) => phase === "opening");
  const scroller = useRef<HTMLElement>(null);
  const reader = useRef({ follows: true, scrollTop: 0 });
  const shown = useRef({ conversation, last: undefined as ChatMessage | undefined });
  const [isAtBottom, setAtBottom] = useState(true);

  function scrollToEnd(element: HTMLElement): void {
    element.scrollTop = element.scrollHeight;
    reader.current = { follows: true, scrollTop: element.scrollTop };
    setAtBottom(true);
  }

  function noteScroll(element: HTMLElement): void {
    const { scrollTop } = element;
    if (scrollTop === reader.current.scrollTop) return;
    const distance = distanceToEnd(element);
    // The first small step upwards must already count, or each frame of a stream would undo it.
    const isLeaving = scrollTop < reader.current.scrollTop && distance > 1;
    reader.current = { follows: distance < NEAR_END_PX && !isLeaving, scrollTop };
    setAtBottom(distance < NEAR_END_PX);
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: the thinking line changes the height too
  useLayoutEffect(() => {
    const element = scroller.current;
    const before = shown.current;
    shown.current = { conversation, last };
    if (!element) return;
    if (!last) return setAtBottom(true);
    noteScroll(element);
    const isNew = last.id !== before.last?.id;
    const hasAsked = isNew && last.role === "user";
    if (!reader.current.follows && !hasAsked && conversation === before.conversation && before.last)
      return setAtBottom(distanceToEnd(element) < NEAR_END_PX);
    if (!isFinishedAnswer(last)) return scrollToEnd(element);
    if (!isNew && isFinishedAnswer(before.last)) return;
    // A finished answer is read from its question on.
    scrollToEnd(element);
    showQuestion(element, [...element.querySelectorAll('[data-msg-role="user"]')].at(-1));
    noteScroll(element);
  }, [conversation, last, isLoading]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them brings messages that were said before
  useLayoutEffect(() => muteLog(scroller.current), [conversation, isOpening, showsMessages]);

  // The composer grows and shrinks; who was at the end stays there.
  useEffect(() => {
    const element = scroller.current;
    if (!element || typeof ResizeObserver === "undefined") return;
    const observer = new ResizeObserver(() => {
      if (reader.current.follows && shown.current.last) element.scrollTop = element.scrollHeight;
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, []);

  return (
    <div className="chat__thread">
      <section
        ref={scroller}
        className="chat__messages"
        // A screen reader says what arrives.
        role="log"
        aria-live="polite"
        aria-label="Conversation"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
        tabIndex={0}
        onScroll={(event) => noteScroll(event.currentTarget)}
      >
        {children}
      </section>
      {!isAtBottom && (
        <IconButton
          className="chat__jump"
          label="Jump to latest message"
          icon={ArrowDown}
          variant="plain"
          small={false}
          onClick={() => scroller.current && scrollToEnd(scroller.current)}
        />
      )}
    </div>
  );
}
