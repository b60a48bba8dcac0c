/** The widget's conversation: questions about the product, or about the user's own use of it. */
import { useState } from "react";
import { useLocation } from "react-router";
import type { DocsCitation } from "#common/api/help.ts";
import { useLatest } from "#ui/index.ts";
import type { ApiError } from "../../lib/api/errors.ts";
import { config } from "../../lib/config.ts";
import { useDraft } from "../../lib/drafts/useDraft.ts";
import { askAboutUsage, askDocs } from "./api.ts";
import { localDocsAnswer } from "./localDocsAnswer.ts";

export interface AskMessage {
  role: "user" | "assistant";
  content: string;
  citations?: DocsCitation[];
  references?: { url: string }[];
  model?: string;
}

interface Conversation {
  messages: AskMessage[];
  waiting: boolean;
  error: string;
  docsSessionId: string | null;
}

const EMPTY: Conversation = { messages: [], waiting: false, error: "", docsSessionId: null };

/** What travels of a conversation, with a question or a bug report. */
export const lastMessagesOf = (messages: readonly AskMessage[]) =>
  messages.slice(-6).map(({ role, content }) => ({ role, content }));

const explainFailure = ({ status, message }: ApiError) =>
  status === 429 || /budget|rate/.test(message)
    ? "You've reached the limit. Wait a moment or try again later."
    : `Chat temporarily unavailable. Try the help articles${config.supportEmail && ` or email ${config.supportEmail}`}.`;

export function useAskConversation() {
  const { pathname } = useLocation();
  const [conversation, setConversation] = useState(EMPTY);
  const [input, setInput] = useDraft<string>("ask:question", "");
  const begin = useLatest();
  const update = (change: Partial<Conversation>) => setConversation((current) => ({ ...current, ...change }));

  async function ask(mode: "docs" | "data"): Promise<void> {
    const question = input.trim();
    if (!question || conversation.waiting) return;
    const isNewest = begin();
    const { docsSessionId } = conversation;
    const request = { question, route_hint: pathname, history: lastMessagesOf(conversation.messages) };
    const messages: AskMessage[] = [...conversation.messages, { role: "user", content: question }];
    setInput("");
    update({ messages, error: "", waiting: true });
    try {
      const {
        answer,
        session_id,
        ...sources
      }: Partial<AskMessage> & { answer: string; session_id?: string } =
        mode === "data"
          ? await askAboutUsage(request)
          : await askDocs({ ...request, session_id: docsSessionId }).catch(() => localDocsAnswer(question));
      if (!isNewest()) return;
      update({
        messages: [...messages, { ...sources, role: "assistant", content: answer ?? "" }],
        docsSessionId: docsSessionId ?? session_id ?? null,
        waiting: false,
      });
    } catch (failure) {
      if (!isNewest()) return;
      // The question goes back into its field, to be asked again.
      update({ messages: conversation.messages, error: explainFailure(failure as ApiError), waiting: false });
      setInput(question);
    }
  }

  return {
    ...conversation,
    /** A typed question stays when the user turns to another tab, where it may belong. */
    input,
    setInput,
    ask,
    /** An answer that is still on its way is dropped too. */
    clear() {
      begin();
      setConversation(EMPTY);
    },
  };
}

export type AskConversationState = ReturnType<typeof useAskConversation>;
