/** The questions of a whiteboard's AI blocks. A guest's count against the inviter's budget, up to the guest's cap. */
import type { OrchestrateResult } from "#common/chat/wire.ts";
import type { Participant } from "#node/people/boardParticipants.ts";
import { withCutNote } from "#node/vendors/stopReasons.ts";
import type { ServiceContext } from "../../../context.ts";
import { Refusal, refuse } from "../../../errors.ts";
import { createAssistant } from "../../../services/assistant/assistant.ts";
import { limitCost } from "../../../services/assistant/limitCost.ts";
import { createLocalChoice } from "../../../services/assistant/localChoice.ts";
import { requireAnswer } from "../../../services/assistant/refusals.ts";
import type { TurnRequest } from "../../../services/assistant/types.ts";
import { createAccountPeople } from "../../../services/people.ts";

/** What the inviter has spent, and what their rules look for, is not for a guest to read. */
function hideReason(failure: unknown): never {
  const isInviters =
    failure instanceof Refusal &&
    (failure.code === "local_model_unavailable" || (failure.status < 500 && failure.status !== 429));
  if (!isInviters) throw failure;
  throw refuse(
    failure.status,
    "kept_back_by_inviter",
    "A limit, a rule or a missing key of whoever invited you keeps this question back.",
  );
}

export function createBoardQuestions({ use }: ServiceContext) {
  const [assistant, { blockBoards, boardParticipants }] = [use(createAssistant), use(createAccountPeople)];
  const findLocalPin = use(createLocalChoice);
  /** A guest asks one question at a time, or several at once would each pass the cap. */
  const askingGuests = new Set<string>();

  /** The inviter pays, and lends nothing else: no saved context goes in, and only the text comes back. */
  async function askAsGuest(guest: Participant, sponsorId: string, { prompt, purpose, signal }: TurnRequest) {
    const routed = await assistant
      .plan({
        accountId: sponsorId,
        pin: findLocalPin(sponsorId),
        prompt,
        purpose,
        conversationId: undefined,
        signal,
        redaction: "always",
      })
      .catch(hideReason);
    const left = guest.spendCapUsd - guest.spentUsd;
    const route = left > 0 && routed.route.expectedUsd <= left && limitCost(routed.route, left);
    if (!route)
      throw refuse(
        402,
        "guest_cap_reached",
        "This would go over your AI spend cap as a guest on this whiteboard.",
      );
    try {
      return { content: withCutNote(requireAnswer(await assistant.run({ ...routed, route }))) };
    } catch (failure) {
      return hideReason(failure);
    } finally {
      boardParticipants.addSpending(guest, routed.ledger.sum("costUsd"));
    }
  }

  return async function askOnBoard(boardId: string, request: TurnRequest): Promise<OrchestrateResult> {
    const { id, role } = blockBoards.admitToActive(request.accountId, boardId, "write");
    const guest = role === "guest" ? boardParticipants.find(id, request.accountId) : undefined;
    if (!guest?.sponsorId || !blockBoards.find(guest.sponsorId, id)) {
      const result = requireAnswer(await assistant.ask({ ...request, pin: findLocalPin(request.accountId) }));
      // The others on the board read the text alone.
      return { ...result.reply, content: withCutNote(result) };
    }
    const seat = `${id} ${guest.accountId}`;
    if (askingGuests.has(seat))
      throw refuse(429, "guest_is_asking", "Wait for your other question's answer first.");
    askingGuests.add(seat);
    return askAsGuest(guest, guest.sponsorId, request).finally(() => askingGuests.delete(seat));
  };
}
