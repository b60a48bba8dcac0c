/** The two checks of an answer that the page asks for: a comparison with other models, and the service's own. */
import type { VerifyResult } from "#common/chat/wire.ts";
import { type ChatMessage, findPromptMessage } from "../../../lib/chat/messages.ts";
import { choosePanel, vendorOfPin } from "../../../lib/chat/models.ts";
import { loadVerificationPrefs } from "../../../lib/chat/preferences.ts";
import { restorePseudonyms } from "../../../lib/chat/privacy/pseudonymize.ts";
import { compareAnswers, rerunVerification } from "../api.ts";
import { type Conversation, patchMessage } from "../state/conversation.ts";
import type { ChatPage } from "../state/page.ts";
import { createRedactor } from "./localStep.ts";
import type { Turn } from "./turn.ts";

/** How many other models are asked. */
const VERIFIERS = 3;

/** Puts the originals back into every text of a reply. */
const restoreAll = <T>(value: T, { reversalMap }: Conversation): T =>
  JSON.parse(JSON.stringify(value), (_, field) =>
    typeof field === "string" ? restorePseudonyms(field, reversalMap) : field,
  );

const vendorCount = ({ sources = [] }: VerifyResult) =>
  new Set(sources.filter(({ ok }) => ok).map(({ model }) => vendorOfPin(model))).size;

/** Silent when it fails. */
export async function verifyAcrossModels(turn: Turn): Promise<void> {
  const { conversation, privacy, plan } = turn;
  const question = conversation.getState().messages.findLast(({ id }) => id === plan.id);
  // Other vendors get no more than the one that answered.
  if (!question?._wireText) return;
  const models = choosePanel(turn.page.getState().catalog?.models ?? [], VERIFIERS);
  const result = await compareAnswers(question._wireText, models, { privacyMode: privacy }).catch(
    () => undefined,
  );
  if (!result) return;
  conversation.setState(({ verifyResults }) => ({
    verifyResults: { ...verifyResults, [turn.answerId]: restoreAll(result, conversation) },
  }));
  turn.log("info", vendorCount(result) > 1 ? "Verify: cross-vendor confirmed" : "Verify: confirmed");
}

/** Silent when it fails. */
export async function verifyAgain(page: ChatPage, answer: ChatMessage): Promise<void> {
  const { conversation, excludedWords } = page.getState();
  const { messages, settings } = conversation.getState();
  const { id } = answer;
  const question = findPromptMessage(
    messages,
    messages.findIndex((message) => message.id === id),
  );
  if (!id || !question || loadVerificationPrefs().verify_level === "off") return;
  const current = settings.composerPrivacy;
  const privacyMode = current === "smart" ? (question._privacy ?? current) : current;
  conversation.setState(({ verifying }) => ({ verifying: [...verifying, id] }));
  try {
    const { messageText } = createRedactor(conversation, excludedWords);
    const turn = {
      prompt: await messageText(question, privacyMode),
      answer: await messageText(answer, privacyMode),
      session_id: conversation.id,
    };
    const { verification } = await rerunVerification(turn, { privacyMode });
    if (verification)
      patchMessage(conversation, id, { verification: restoreAll(verification, conversation) });
  } catch {
    // The answer keeps the verification that it has.
  } finally {
    conversation.setState(({ verifying }) => ({ verifying: verifying.filter((other) => other !== id) }));
  }
}
