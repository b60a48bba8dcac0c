/** Stops the answer that is being written, and leaves the open conversation for another one. */
import { answerIdOf } from "#common/chat/mergeMessages.ts";
import { pluralize } from "#common/text.ts";
import { chatBridge } from "../../lib/bridge/index.ts";
import { confirmed } from "../../lib/questions.ts";
import { countUnsaved, newSessionId } from "./chatState.ts";
import type { OpenChat } from "./openChat.ts";
import { endTurn, takeBack } from "./turns.ts";

interface EndOptions extends OpenChat {
  focusComposer(): void;
  showTrace(trace: null): void;
}

export type ConversationEnd = ReturnType<typeof createConversationEnd>;

export function createConversationEnd({ store, draft, append, focusComposer, showTrace }: EndOptions) {
  const { getState: get, setState: set } = store;

  let stopping: Promise<unknown> = Promise.resolve();

  /** Ends the vendor's work too, so that nobody pays for an answer that nobody will read. */
  async function abandonTurn(): Promise<void> {
    const { turn } = get();
    if (!turn) return;
    endTurn(store);
    set({ next: null });
    stopping = chatBridge.stop(turn.id).catch(() => {});
    await stopping;
  }

  function clearConversation(): void {
    void abandonTurn();
    // What was typed for an earlier chat's local model, and still stands in the composer, must not go to a vendor instead.
    if (!draft.get().trim()) draft.store.setState({ keptModel: undefined });
    set({ sessionId: newSessionId(), thread: [], error: "", preview: null });
    showTrace(null);
  }

  /** What is written of the answer stays. Before its first word, the question goes back to where it was typed. */
  function stopAnswer(): void {
    const { turn, written } = get();
    if (!turn) return;
    void abandonTurn();
    const { question } = turn;
    if (written.trim())
      append("assistant", written, {
        id: answerIdOf(turn.id),
        brokenOff: "You stopped this answer.",
        isUnsaved: question.isUnsaved === true,
        ...(question.plane && { plane: question.plane }),
        ...(question.localModel && { localModel: question.localModel }),
      });
    else takeBack(store, draft, question);
    focusComposer();
  }

  /** What is saved can be opened again. Of the rest, the user decides; false is a no. */
  async function leaveConversation(): Promise<boolean> {
    const unsaved = countUnsaved(get());
    const [verb, questions] = unsaved === 1 ? ["is", "question"] : ["are", "questions"];
    const loss = `${pluralize(unsaved, "answer")} in it ${verb} saved nowhere, and will be gone with your ${questions}.`;
    if (unsaved > 0 && !(await confirmed(`Leave this chat? ${loss}`, "Leave"))) return false;
    stopAnswer();
    clearConversation();
    return true;
  }

  /** For the account's sign-out: what was written of an answer is kept by then, and still reaches the account. */
  async function leaveAccount(): Promise<boolean> {
    const hasLeft = await leaveConversation();
    await stopping;
    return hasLeft;
  }

  return { abandonTurn, clearConversation, stopAnswer, leaveConversation, leaveAccount };
}
