/**
 * What an account has set for every answer, for whoever asks a model in its name elsewhere: the window's Smart questions,
 * and programs that read the memory. The chat's own step gathers it, so a new setting reaches all of them.
 */
import type { Message } from "#node/vendors/messages.ts";
import type { ServiceContext } from "../../../context.ts";
import { createTurnResolver } from "../resolveTurn.ts";
import { ASKED_ELSEWHERE, CONTEXT_LAYERS } from "../types.ts";
import { createInstructions } from "./instructions.ts";

export function createStandingInstructions({ use }: ServiceContext) {
  const [resolveTurn, instructions] = [use(createTurnResolver), use(createInstructions)];

  /** A question starts the playbooks that wait for its words, and goes on with the one that `messages` have started. */
  return function writeStandingInstructions(
    accountId: string,
    question = "",
    messages: readonly Message[] = [],
  ): string {
    const asked = { accountId, purpose: ASKED_ELSEWHERE, prompt: question, messages, layers: CONTEXT_LAYERS };
    const given = instructions.list(resolveTurn({ ...asked, conversationId: undefined }));
    return given.map(({ text }) => text).join("\n\n");
  };
}
