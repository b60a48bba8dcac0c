/** The step "save": what the service keeps of a chat turn. The page uploads the conversation itself. */
import type { OrchestrateResult } from "../../../../../common/chat/wire.ts";
import type { ServiceContext } from "../../../context.ts";
import { createAccounts } from "../../accounts.ts";
import { createAttachedTexts } from "../attachedTexts.ts";
import { createRecentAnswers } from "../recentAnswers.ts";
import type { StepResult } from "../types.ts";
import type { RoutedTurn } from "./generate.ts";

export interface Saved extends StepResult {
  /** Under this id the answer can be rewritten for an hour. */
  readonly messageId?: string;
}

const skipped = (detail: string): Saved => ({ trace: { status: "skipped", detail } });

export function createSave({ use }: ServiceContext) {
  const [accounts, attachedTexts, recentAnswers] = [
    use(createAccounts),
    use(createAttachedTexts),
    use(createRecentAnswers),
  ];

  return {
    /** `reply` is the finished answer with the trace of all earlier steps. */
    run({ turn }: RoutedTurn, reply: OrchestrateResult): Saved {
      const { accountId, conversationId, teamId, privacyMode, textFiles = [] } = turn;
      if (privacyMode === "incognito") return skipped("incognito");
      if (!conversationId || turn.purpose !== "chat") return skipped("not a turn of a conversation");

      // With private encryption the service may hold no word of a conversation.
      const mayKeepText = privacyMode === "smart" && accounts.get(accountId).encryption_mode === "shared";
      if (!mayKeepText) return skipped("no text is kept");
      recentAnswers.keep(turn.id, { accountId, conversationId, teamId, text: reply.answer ?? "" });
      if (!turn.remembersFiles || textFiles.length === 0) return { messageId: turn.id, trace: {} };
      const kept = attachedTexts.add(accountId, conversationId, textFiles);
      return {
        messageId: turn.id,
        trace: { detail: `${kept} of ${textFiles.length} text files remembered` },
      };
    },
  };
}
