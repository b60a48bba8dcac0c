/** The chat from top to bottom: one banner, the thread, the composer, and the dialogs of a turn. */

import { Suspense } from "react";
import { Skeleton } from "#ui/index.ts";
import { useChatDesign } from "../../lib/chat/preferences.ts";
import { followingPart, lazyPart, usePart } from "../../lib/lazyPage.ts";
import { useFirstRun } from "../../lib/preferences/firstRun.ts";
import { ComposerBanners } from "./banners/ComposerBanners.tsx";
import { ThreadNotices } from "./banners/ThreadNotices.tsx";
import { Composer } from "./composer/Composer.tsx";
import { focusMessageBox } from "./composer/MessageBox.tsx";
import { LocalModelsOffer } from "./models/LocalModelsOffer.tsx";
import { useChatPage, useConversationState, usePageState } from "./state/context.ts";
import { addToComposerDraft, lacksModel } from "./state/page.ts";
import { ChatEmptyState } from "./thread/ChatEmptyState.tsx";
import { GettingStartedChecklist } from "./thread/GettingStartedChecklist.tsx";
import { ThinkingLine } from "./thread/ThinkingLine.tsx";
import { ThreadScroller } from "./thread/ThreadScroller.tsx";
import "./chat.css";

/** They bring the reader of Markdown along, which a new chat does without. */
const messageList = followingPart(() => import("./thread/MessageList.tsx"));
/**
 * The code for the dialogs is fetched when one is first rendered, so a turn that asks nothing does
 * not load it.
 */
const TurnDialogs = lazyPart(() => import("./dialogs/TurnDialogs.tsx"));

export function ChatView() {
  const page = useChatPage();
  const [design] = useChatDesign();
  const firstRun = useFirstRun();
  // `lacksModel` is passed as a selector over the page state. The answer steers both the empty
  // state and the checklist further down.
  const needsModel = usePageState(lacksModel);
  // Undefined until the code of the list has arrived, so each use below has to allow for that.
  const MessageList = usePart(messageList);
  const isEmpty = useConversationState(({ messages }) => messages.length === 0);
  // Two waits look the same to the reader: the conversation is still being opened, or its messages
  // are here but the code that draws them is not. An empty conversation does not wait for that
  // code, so a new chat shows its empty state at once.
  const isOpening = useConversationState(({ phase }) => phase === "opening") || (!isEmpty && !MessageList);
  // Only these two kinds of waiting are answered in a dialog here. With nothing to wait for, the
  // optional chaining gives undefined and the result is false.
  const hasDialog = useConversationState(
    ({ waitsFor }) => waitsFor?.kind === "personalData" || waitsFor?.kind === "cost",
  );

  // A suggestion goes into the draft and is not sent, and the focus then moves to the box, so the
  // reader can edit it first.
  const suggest = (text: string) => {
    addToComposerDraft(page, text);
    focusMessageBox();
  };

  // The skeleton and the empty state exclude each other through `isOpening`. The checklist stays
  // away while a model is lacking, when the empty state is told of that instead. `Suspense` has no
  // fallback, so nothing shows in the place of a dialog while its code loads.
  return (
    <div className="chat" data-chat-design={design}>
      <h1 className="unseen">Chat</h1>
      <div className="chat__banners writing-place">
        <ComposerBanners />
        <ThreadNotices />
        <LocalModelsOffer />
      </div>
      <ThreadScroller showsMessages={MessageList !== undefined}>
        {isOpening && (
          <div className="turn">
            <Skeleton lines={4} label="Opening the conversation…" />
          </div>
        )}
        {isEmpty && !isOpening && (
          <ChatEmptyState
            lacksModel={needsModel}
            starter={firstRun.starterVisible}
            done={firstRun.items}
            onSuggest={suggest}
            onAsk={focusMessageBox}
          />
        )}
        {MessageList && <MessageList chatDesign={design} />}
        <ThinkingLine />
      </ThreadScroller>
      <Composer>
        {firstRun.checklistVisible && !needsModel && (
          <GettingStartedChecklist {...firstRun} onClose={firstRun.dismiss} />
        )}
      </Composer>
      <Suspense>{hasDialog && <TurnDialogs />}</Suspense>
    </div>
  );
}
