/** What a user does with an answer: rewrites it, rates it, or follows a hint. */
import { randomUUID } from "node:crypto";
import { type RewriteBody, replyActionsApi } from "#common/api/replyActions.ts";
import { modelOf } from "#node/models/askModels.ts";
import { costOf, estimateTokens } from "#node/vendors/catalogue.ts";
import { withCutNote } from "#node/vendors/stopReasons.ts";
import { badRequest, notFound } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import { createAssistant } from "../../../services/assistant/assistant.ts";
import { stayWith } from "../../../services/assistant/callers.ts";
import { createRecentAnswers } from "../../../services/assistant/recentAnswers.ts";
import { requireAnswer } from "../../../services/assistant/refusals.ts";
import type { TurnRequest } from "../../../services/assistant/types.ts";
import { createCalls } from "../../../services/ledger/calls.ts";
import { createProjects } from "../../../services/projects.ts";
import { findFollowup, matchHints } from "./hints.ts";

/** `growth` is the rewrite's expected length beside the original's. */
const REWRITES: Record<RewriteBody["instruction"], { task: string; growth: number }> = {
  shorten: { task: "Make it about half as long.", growth: 0.5 },
  longer: { task: "Make it about twice as long, with more detail.", growth: 2 },
  more_professional: { task: "Make its tone more professional.", growth: 1 },
  more_casual: { task: "Make its tone more casual.", growth: 1 },
  eli5: { task: "Explain it so that a five-year-old could follow.", growth: 1 },
  bullets: { task: "Turn it into bullet points.", growth: 0.8 },
  custom: { task: "Do this to it:", growth: 1 },
};

/**
 * Both thumbs go through the same `calls.rate` as the number from `/v1/metering/rate`, so these
 * values must stay on that route's scale. There is no entry for the signal `copied`, which has to
 * be handled before the lookup.
 */
const RATINGS = { thumbs_up: 5, thumbs_down: 1 };

export default defineRoutes(replyActionsApi, ({ use }) => {
  const [assistant, recentAnswers, calls] = [
    use(createAssistant),
    use(createRecentAnswers),
    use(createCalls),
  ];
  const projects = use(createProjects);

  // Builds the turn for both the estimate and the rewrite, so that the two are planned from the
  // same request. The kept answer becomes the prompt and the task goes into the instructions.
  // Throws when the answer is no longer kept, before the assistant is called.
  function readRewrite(
    accountId: string,
    { message_id, instruction, custom_text }: RewriteBody,
  ): TurnRequest {
    const answer = recentAnswers.find(accountId, message_id);
    if (!answer) throw notFound("This answer can no longer be rewritten: the service keeps it for an hour.");
    // Only a custom rewrite takes the user's words: "in French" gives "Do this to it: in French".
    // For the others the second part is empty, and the trim removes the space it leaves.
    const task = `${REWRITES[instruction].task} ${instruction === "custom" ? custom_text : ""}`.trim();
    return {
      accountId,
      teamId: answer.teamId,
      // One that was left or deleted meanwhile is none.
      projectId: answer.projectId && projects.find(accountId, answer.projectId)?.id,
      conversationId: answer.conversationId,
      purpose: "rewrite",
      prompt: answer.text,
      instructions: `The user's message is a text that you rewrite. Keep its language, its facts and its placeholders in square brackets, and reply with the new text alone. ${task}`,
      routing: { quality: "cheap", ...stayWith(answer.model) },
      // The answer holds again what was hidden from its vendor.
      redaction: "always",
    };
  }

  // Ratings name an answer by its chat and turn, not by a message id, so they don't depend on the
  // answer still being kept for rewriting.
  const answerOf = (accountId: string, body: { session_id: string; turn_idx: number }, model: string) => ({
    accountId,
    conversationId: body.session_id,
    turnIndex: body.turn_idx,
    model,
  });

  return {
    "POST /v1/chat/reformat/estimate": async ({ account, body }) => {
      const { route, retrieved } = await assistant.plan({
        ...readRewrite(account.id, body),
        isOnlyPlanned: true,
      });
      // The estimate is priced for the route's first candidate alone.
      const model = modelOf(route.candidates[0]);
      const tokensIn = estimateTokens(retrieved.system.length + retrieved.prompt.length);
      // The growth is applied to the answer's characters before they are turned into tokens: 2,000
      // characters to shorten count as 1,000. The system text is left out, as it is read but not
      // written again.
      const tokensOut = estimateTokens(retrieved.prompt.length * REWRITES[body.instruction].growth);
      return {
        tokens_in: tokensIn,
        tokens_out_estimated: tokensOut,
        cost_usd_estimated: costOf(model, tokensIn, tokensOut),
        model: model.modelId,
      };
    },

    "POST /v1/chat/reformat": async ({ account, body, signal }) => {
      // Only the rewrite checks this, so an estimate can be had before the user has typed the
      // request.
      if (body.instruction === "custom" && body.custom_text === "")
        throw badRequest("Say how to rewrite the answer.");
      const result = requireAnswer(await assistant.ask({ ...readRewrite(account.id, body), signal }));
      const { usage } = result.reply;
      // Its chat may have been deleted meanwhile.
      const original = recentAnswers.find(account.id, body.message_id);
      const id = randomUUID();
      // The rewrite is kept under an id of its own with the original's chat, project and model, so
      // it can be rewritten in turn. The text is kept without the cut note, which goes only into
      // the reply and would otherwise be rewritten as part of the answer.
      if (original) recentAnswers.keep(id, { ...original, text: result.text });
      // Spreading a missing value adds no field. So `message_id` is given only when the rewrite
      // was kept under it, and `usage` only when the reply had one.
      return {
        rewritten: withCutNote(result),
        ...(original && { message_id: id }),
        ...(usage && { usage }),
      };
    },

    "POST /v1/telemetry/feedback": ({ account, body }) => {
      const answer = answerOf(account.id, body, body.model ?? "");
      // Copying is a mark and not a rating. Once it is ruled out, the signal is a key of
      // `RATINGS`.
      if (body.signal === "copied") calls.markCopied(answer);
      else calls.rate(answer, RATINGS[body.signal]);
      return {};
    },

    "POST /v1/metering/rate": ({ account, body }) => {
      // The ledger's model comes from `model_task_key` here, and the rating is passed on as sent,
      // without the mapping that the thumbs need.
      calls.rate(answerOf(account.id, body, body.model_task_key), body.rating);
      return {};
    },

    "POST /v1/hints/match": ({ body }) => ({ hints: matchHints(body, body.conversation_turn_count) }),

    "POST /v1/hints/run": ({ body }) => {
      // The follow-up's prompt is handed back to the client; this route puts it to no model.
      const followup = findFollowup(body.hint_id);
      if (!followup) throw notFound("There is no such hint.");
      return { ok: true, followup_prompt: followup };
    },
  };
});
