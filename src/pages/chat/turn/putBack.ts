/** A question that no model has answered goes back into the message box, with its files. */
import type { TurnPlan } from "../../../lib/chat/messages.ts";
import { type Conversation, listHalves, removeMessage } from "../state/conversation.ts";
import { forgetQuestion } from "../state/history.ts";
import type { ChatPage } from "../state/page.ts";

/** False when the user has begun another question meanwhile: then this one stays in the thread, and can be retried. */
export function putBack(page: ChatPage, conversation: Conversation, plan: TurnPlan): boolean {
  // It stays with the half of an answer that it got before.
  if (listHalves(conversation, plan.id).length > 0) return true;
  const { input, attachments, conversation: open } = page.getState();
  const { messages } = conversation.getState();
  const hasRoom = page.host !== null && open === conversation && !input && attachments.length === 0;
  if (!plan.repeats && !hasRoom) return false;

  removeMessage(conversation, plan.id);
  forgetQuestion(conversation, plan.id);
  if (plan.repeats) return true;
  page.setState({ input: plan.prompt, attachments: plan.attachments });
  // Nothing is stored under this id. A more private chat keeps it, and with it its mode over a reload.
  if (messages.length === 1 && plan.privacyMode === "smart") page.host?.setThreadParam(null);
  return true;
}
