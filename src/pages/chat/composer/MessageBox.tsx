/** The text field of the composer. It keeps the height that the user has dragged it to. */
import { useLayoutEffect, useRef } from "react";
import { localStore } from "#ui/index.ts";
import { useIsMobile } from "../../../lib/preferences/useBrowser.ts";
import { sendOnEnter } from "../../../lib/sendOnEnter.ts";
import { useChatPage, useConversation, usePageState } from "../state/context.ts";
import { replaceComposerDraft } from "../state/page.ts";
import { submit } from "../turn/send.ts";

const FIELD_ID = "chat-message";
const HEIGHT_KEY = "corvane.chat.composerHeight";

export const focusMessageBox = (): void => document.getElementById(FIELD_ID)?.focus();

export function MessageBox({ readOnly }: { readOnly: boolean }) {
  const page = useChatPage();
  const input = usePageState((state) => state.input);
  const field = useRef<HTMLTextAreaElement>(null);

  const conversation = useConversation();
  const isMobile = useIsMobile();
  // On a phone the keyboard would cover half of the chat. A layout effect also runs when the page is shown again that was
  // hidden while the next one was still fetched.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each conversation begins with the focus here
  useLayoutEffect(() => {
    if (!isMobile) field.current?.focus({ preventScroll: true });
  }, [conversation]);

  useLayoutEffect(() => {
    if (field.current) field.current.style.height = localStore.get(HEIGHT_KEY) ?? "";
  }, []);

  return (
    <textarea
      ref={field}
      id={FIELD_ID}
      rows={2}
      aria-label="Message"
      placeholder="Ask anything…"
      dir="auto"
      value={input}
      readOnly={readOnly}
      onChange={(event) => replaceComposerDraft(page, event.target.value)}
      onKeyDown={sendOnEnter(() => !readOnly && submit(page))}
      onMouseUp={({ currentTarget: { style } }) => style.height && localStore.set(HEIGHT_KEY, style.height)}
    />
  );
}
