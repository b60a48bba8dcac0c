/** The chat page. `state/` holds what it knows, `controller/` keeps that in step with the app, `turn/` sends. */
import { useEffect, useState } from "react";
import { useSearchParams } from "react-router";
import { ChatView } from "./ChatView.tsx";
import { ChatController } from "./controller/ChatController.tsx";
import { conversationFor } from "./controller/switching.ts";
import { ChatPageContext } from "./state/context.ts";
import { createChatPage } from "./state/page.ts";
import { forgetRefusedQuestion, readRefusedQuestion } from "./state/refusedQuestion.ts";

export default function Chat() {
  const [params] = useSearchParams();
  const [page] = useState(() =>
    createChatPage({
      conversation: conversationFor(params.get("thread")),
      input: params.get("q") ?? readRefusedQuestion(),
      freeRouter: params.get("free") === "1",
    }),
  );
  useEffect(forgetRefusedQuestion, []);
  return (
    <ChatPageContext value={page}>
      <ChatController />
      <ChatView />
    </ChatPageContext>
  );
}
