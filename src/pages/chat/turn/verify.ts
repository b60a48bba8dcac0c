/** The two checks of an answer that the page asks for: a comparison with other models, and the service's own. */
import type { Usage, VerifyResult } from "#common/chat/wire.ts";
import { type ChatMessage, findPromptMessage } from "../../../lib/chat/messages.ts";
import { vendorOfPin } from "../../../lib/chat/models.ts";
import { nameConversation } from "../../../lib/chat/outbound.ts";
import { loadVerificationPrefs } from "../../../lib/chat/preferences.ts";
import { restorePseudonyms } from "../../../lib/chat/privacy/pseudonymize.ts";
import { usageOfFailure } from "../../../lib/chat/usage.ts";
import { holdForAnswer } from "../../../lib/drafts/holdTab.ts";
import { randomId } from "../../../lib/randomId.ts";
import { checkAnswer, rerunVerification } from "../api.ts";
import { addCost, type Conversation, patchMessage } from "../state/conversation.ts";
import { saveChange } from "../state/history.ts";
import type { ChatPage } from "../state/page.ts";
import { listFilesToResend } from "./earlierFiles.ts";
import { createRedactor, listContext, listFiles, openRedactor } from "./localStep.ts";
import { findLostFigures } from "./lostFigures.ts";
import { listStandIns, promptOptions } from "./request.ts";
import type { Turn } from "./turn.ts";

/** Puts the originals back into every text of a reply. */
export const restoreAll = <T>(value: T, { reversalMap }: Conversation): T =>
  JSON.parse(JSON.stringify(value), (_, field) =>
    typeof field === "string" ? restorePseudonyms(field, reversalMap) : field,
  );

/**
 * Counts vendors, not models: two good sources of one vendor count once, failed sources not at
 * all, and a result without sources gives 0.
 */
const vendorCount = ({ sources = [] }: VerifyResult) =>
  new Set(sources.filter(({ ok }) => ok).map(({ model }) => vendorOfPin(model))).size;

/**
 * Keeps the answer's id in the conversation's `verifying` list for as long as the work runs. A
 * failure of the work still clears the mark and the hold, then passes on to the caller, and both
 * callers catch it.
 */
async function showVerifying<Result>(conversation: Conversation, id: string, work: () => Promise<Result>) {
  const stopHolding = holdForAnswer();
  conversation.setState(({ verifying }) => ({ verifying: [...verifying, id] }));
  try {
    // Without `await` here, `finally` would run as soon as the promise exists, and the mark would
    // be gone while the check is still under way.
    return await work();
  } finally {
    conversation.setState(({ verifying }) => ({ verifying: verifying.filter((other) => other !== id) }));
    stopHolding();
  }
}

/**
 * Prefers the full usage. Otherwise a cost alone will do: a result of `{ cost: 0.02 }` gives `{
 * cost_usd: 0.02 }`, and a cost of 0 counts as known too. Undefined means that nothing is known,
 * which sends `verifyAcrossModels` to look for the lost figures.
 */
const usageOf = ({ usage, cost, ...tokens }: VerifyResult): Usage | undefined =>
  usage ?? (cost === undefined ? undefined : { ...tokens, cost_usd: cost });

/** Has other models answer the question too, and holds the answer against theirs. False for an answer that no model gave. */
export async function verifyAcrossModels(turn: Turn): Promise<boolean> {
  const { conversation, privacy, plan, answerId } = turn;
  const { messages } = conversation.getState();
  const question = messages.findLast(({ id }) => id === plan.id);
  const answer = messages.findLast(({ id }) => id === answerId);
  // Other vendors get no more than the one that answered.
  if (!question?._wireText || !answer?._wireText || !answer.model) return false;
  // The check goes out under an id of its own, not the answer's, and the same id finds its figures
  // later if the reply never brings them.
  const checkId = randomId();
  // The context, the redacted text and the files are prepared inside this function, so that the
  // answer is marked as being verified meanwhile and a failure there is caught like one of the
  // request.
  const check = async (): Promise<VerifyResult> => {
    // The guard above has ruled out a missing text, but TypeScript drops that narrowing of a
    // property inside a function, hence the cast.
    const prompt = question._wireText as string;
    const context = await listContext(turn);
    const text = await openRedactor(turn).messageText(answer, privacy);
    return checkAnswer(
      {
        ...turn.name(),
        turn_id: checkId,
        prompt,
        context,
        // Of what the service has kept, it adds the texts alone.
        attachments: await listFiles(turn, listFilesToResend(turn, [])),
        answer: { text, model: answer.model as string },
        web_search: plan.webSearch,
        prompt_options: promptOptions(turn, ""),
        // What memory says is then named as it is in the answer.
        stand_ins: listStandIns(turn, { prompt: `${prompt}\n${text}`, context }),
      },
      { privacyMode: privacy },
    );
  };
  // A failed check becomes a result that holds at most its usage. The steps below then run as
  // usual: without claims the outcome is "not possible", and what was spent is still added.
  const result = await showVerifying(conversation, answerId, check).catch(
    (failure): VerifyResult => ({ usage: usageOfFailure(failure) }),
  );
  // Stored before the figures are looked up, so that a wait for lost ones does not hold back the
  // result.
  patchMessage(conversation, answerId, { verify_result: restoreAll(result, conversation) });
  const usage = usageOf(result) ?? (await findLostFigures(checkId, turn));
  if (usage) addCost(conversation, answerId, usage);
  const isContradicted = result.claims?.some(({ contradiction }) => contradiction);
  // One contradicted claim among three is enough for "contradicted"; three without any give
  // "confirmed". An empty or absent list of claims proves nothing either way.
  const outcome = isContradicted ? "contradicted" : result.claims?.length ? "confirmed" : "not possible";
  turn.log("info", `Verify: ${vendorCount(result) > 1 ? "cross-vendor " : ""}${outcome}`);
  // Also true after a failed check: the return value tells whether one was tried, not how it came
  // out.
  return true;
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
  // Any setting but "smart" holds as it is. Under "smart" the question's own mode decides, so one
  // that was asked in "private" is checked in "private" even after the composer has gone back to
  // "smart".
  const privacyMode = current === "smart" ? (question._privacy ?? current) : current;
  const check = async () => {
    const { messageText } = createRedactor(conversation, excludedWords);
    const turn = {
      prompt: await messageText(question, privacyMode),
      answer: await messageText(answer, privacyMode),
      ...nameConversation(conversation.id, messages),
    };
    const { verification, usage } = await rerunVerification(turn, { privacyMode });
    // The cost counts even where the reply brings no verification; the answer then keeps the one
    // it has.
    if (usage) addCost(conversation, id, usage);
    if (verification)
      patchMessage(conversation, id, { verification: restoreAll(verification, conversation) });
    // Comes after both changes to the answer, so that they are saved together.
    saveChange(conversation, id);
  };
  // When it fails, the answer keeps the verification that it has.
  await showVerifying(conversation, id, check).catch(() => {});
}
