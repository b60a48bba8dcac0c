/** The chat page. `state/` holds what it knows, `controller/` keeps that in step with the app, `turn/` sends. */
import { useEffect, useState } from "react";
import { useSearchParams } from "react-router";
import { ChatView } from "./ChatView.tsx";
import { ChatController } from "./controller/ChatController.tsx";
import { conversationFor } from "./controller/switching.ts";
import { ChatPageContext } from "./state/context.ts";
import { followMessageDrafts } from "./state/messageDrafts.ts";
import { createChatPage } from "./state/page.ts";

export default function Chat() {
  const [params] = useSearchParams();
  // The initializer runs on the first render only, so later changes of the address do not build a
  // second page here. `free` counts only when it is exactly "1".
  const [page] = useState(() =>
    createChatPage({
      conversation: conversationFor(params.get("thread"), params.get("continue")),
      input: "",
      freeRouter: params.get("free") === "1",
    }),
  );
  // What `followMessageDrafts` returns becomes the effect's cleanup, so the following ends when
  // the page unmounts.
  useEffect(() => followMessageDrafts(page), [page]);
  return (
    <ChatPageContext value={page}>
      <ChatController />
      <ChatView />
    </ChatPageContext>
  );
}
