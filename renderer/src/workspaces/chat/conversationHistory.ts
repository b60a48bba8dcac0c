/**
 * Opens a conversation of the history in the chat, and keeps it as the history has it: it may go on, or be deleted, in the web
 * app or on another device.
 */
import { CONVERSATION_DELETED } from "#common/desktopChats.ts";
import { pluralize } from "#common/text.ts";
import { type ClientError, historyBridge } from "../../lib/bridge/index.ts";
import type { takeContinued } from "../../lib/chatDraft.ts";
import { countUnsaved, isAnonymous } from "./chatState.ts";
import { findMarkedMode, followHistory, historyIdsOf, placeOf, toEntries } from "./continued.ts";
import type { ConversationEnd } from "./conversationEnd.ts";
import type { OpenChat } from "./openChat.ts";
import { type ChatMode, isPrivatePlane } from "./preferences.ts";

type Conversation = NonNullable<ReturnType<typeof takeContinued>>;

interface HistoryOptions extends OpenChat {
  end: ConversationEnd;
  changeForConversation(mode: ChatMode | undefined): void;
}

export function createConversationHistory({
  store,
  draft,
  append,
  end,
  changeForConversation,
}: HistoryOptions) {
  const { getState: get, setState: set } = store;
  const { abandonTurn, clearConversation, leaveConversation } = end;

  /**
   * What a model on this computer has answered goes on with it, in private on each device, until another is picked. The
   * vendor that was picked for other chats, or is the only one here, doesn't get it.
   */
  const keepWithLocalModel = ({ localModel }: Conversation) =>
    localModel && draft.store.setState({ keptModel: localModel });

  async function openConversation(conversation: Conversation): Promise<void> {
    const { id, messages, messageCount } = conversation;
    const { sessionId, mode = findMarkedMode(conversation) } = placeOf(id);
    const isOpen = sessionId === get().sessionId;
    if (!isOpen && !(await leaveConversation())) return;
    if (!isOpen) keepWithLocalModel(conversation);
    changeForConversation(mode);
    const { thread } = get();
    if (!isOpen) {
      set({ sessionId, thread: [] });
      const earlier = messageCount - messages.length;
      if (earlier > 0)
        append(
          "divider",
          `${pluralize(earlier, "earlier message")} ${earlier === 1 ? "stands" : "stand"} in Memory`,
        );
      set(({ thread }) => ({ thread: [...thread, ...toEntries(conversation)] }));
    } else set({ thread: followHistory(thread, conversation) });
    // It may have gone on since the page that it comes from had read it.
    void followConversation();
  }

  /** What was deleted must go along with no further question. An answer that stands here alone stays for the user. */
  function leaveDeleted(): void {
    if (countUnsaved(get()) > 0) return;
    clearConversation();
    append("divider", "This conversation was deleted");
  }

  /**
   * For a removal in Memory, of one conversation or of all. What was written of a stopped answer comes into the history,
   * so the answer ends first. The account keeps what it has when all is removed from this computer.
   */
  async function removeOpen<Result>(id: string | undefined, remove: () => Promise<Result>): Promise<Result> {
    const isOpen = () =>
      id === undefined ? isPrivatePlane(get().contextPlane) : placeOf(id).sessionId === get().sessionId;
    if (isOpen() && !get().turn?.question.isUnsaved) await abandonTurn();
    const removed = await remove();
    if (isOpen() && get().thread.length > 0) leaveDeleted();
    return removed;
  }

  /** The history may have more of the open conversation than the chat. */
  let isBehind = false;
  /** And the account more than this computer's history. */
  let isHistoryBehind = false;
  let isComparing = false;

  async function compareWithHistory(): Promise<void> {
    const { sessionId, contextPlane: plane, thread: present } = get();
    const isOpen = () => {
      const { busy, contextPlane, thread, ...state } = get();
      // A turn ends first.
      isBehind ||= busy;
      return !busy && thread.length > 0 && contextPlane === plane && state.sessionId === sessionId;
    };
    const places = historyIdsOf(sessionId, plane);
    // One that went on with "Local only" lies in two parts, and the other one may be the later or the earlier.
    const opened = places.filter((id) => present.some(({ copiedFrom }) => copiedFrom === id));
    const isFresh = isHistoryBehind;
    isHistoryBehind = false;
    for (const id of opened.length > 0 ? opened : places) {
      if (!isOpen() || (plane === "cloud" && isAnonymous(get()))) return;
      try {
        const stored = await historyBridge.getNewest(id, isFresh);
        const follow = () => followHistory(get().thread, stored);
        // Another device has gone on with it.
        if (isOpen() && follow() !== get().thread) keepWithLocalModel(stored);
        if (isOpen()) set({ thread: follow() });
        return;
      } catch (failure) {
        if ((failure as ClientError).code === CONVERSATION_DELETED)
          return isOpen() ? leaveDeleted() : undefined;
      }
    }
  }

  /**
   * The open conversation may go on, or end, in the web app or on another device. An older look at the history must not
   * undo a newer one, so they come one after another.
   */
  async function followConversation(): Promise<void> {
    isBehind = true;
    if (isComparing) return;
    isComparing = true;
    while (isBehind && !get().busy) {
      isBehind = false;
      await compareWithHistory();
    }
    isComparing = false;
  }

  return {
    openConversation,
    removeOpen,
    followConversation,
    /** The next question may be about what was said on the web or the phone a moment ago. */
    lookElsewhere(): void {
      if (get().thread.length === 0) return;
      isHistoryBehind = true;
      void followConversation();
    },
    /** Once a turn has ended, during which the history has changed. */
    catchUp(): void {
      if (isBehind) void followConversation();
    },
  };
}
