/** Begins a chat with what was asked and answered on another page, so that the next question can go on from there. */
import type { EngineResponse } from "#common/chat/research.ts";
import { type PrivacyMode, readActivePrivacyMode } from "../../../lib/api/privacyMode.ts";
import { settingsOfNewChat } from "../../../lib/chat/conversationSettings.ts";
import { vendorOfPin } from "../../../lib/chat/models.ts";
import { randomId } from "../../../lib/randomId.ts";
import { projectsStore } from "../../../lib/stores/projects.ts";
import { createConversation, keepOnlyCopy } from "../state/conversation.ts";
import { saveToHistory } from "../state/history.ts";

/** Answers are kept for days, and their user may work for another client by then, or in another mode. */
export interface AskedIn {
  readonly projectId: string | undefined;
  readonly privacy: PrivacyMode | null;
}

const readPresent = (): AskedIn => ({
  projectId: projectsStore.getState().activeProject?.id,
  privacy: readActivePrivacyMode(),
});

/** Answers the chat's id. */
export function beginChatWith(question: string, answer: EngineResponse, asked = readPresent()): string {
  const { model, text = "", input_tokens = 0, output_tokens = 0, cost_usd = 0 } = answer;
  const { projectId: home } = asked;
  const [id, modes] = [randomId(), [asked.privacy, readActivePrivacyMode()]];
  // The chat goes on from here in whichever mode, so of Incognito only the saving counts.
  const marks = {
    _privacy: modes.includes("private") ? ("private" as const) : ("smart" as const),
    _ephemeral: modes.includes("incognito"),
  };
  const usage = { input_tokens, output_tokens, total_tokens: input_tokens + output_tokens, cost_usd };
  const conversation = createConversation(id, {
    home,
    settings: settingsOfNewChat(id),
    messages: [
      { id: randomId(), role: "user", content: question, ...marks },
      {
        ...{ id: randomId(), role: "assistant", content: text, ...marks },
        ...{ model, vendor: vendorOfPin(model), usage, _receivedAt: new Date().toISOString() },
        // Whoever opens the chat again, also elsewhere, goes on with it.
        ...(model && { picked_model: model }),
      },
    ],
  });
  conversation.projectId = home;
  // The chat's page looks for it here. Where it is not known to be a Smart one, its next question decides whether it is saved.
  keepOnlyCopy(conversation, true);
  if (modes.every((mode) => mode === "smart")) saveToHistory({ conversation, log: () => {} });
  return id;
}
