/** Conversation with AI models. */

import { CHAT_MODES, VERIFY_LEVELS } from "#common/vocabulary.ts";
import { array, boolean, literal, number, object, optional, text } from "../schema.ts";
import { EARLIER_MESSAGES, MAX_SOURCES, TURN_USAGE, unsavedTurn } from "./shapes.ts";

const chatMode = literal(...CHAT_MODES);
const verificationLevel = literal(...VERIFY_LEVELS);

export const chat = {
  summary: "Conversation with AI models.",
  methods: {
    send: {
      summary: "Sends one turn and answers with the reply, its cost and what went into it.",
      params: object({
        sessionId: text(1, 64),
        prompt: text(1, 100_000),
        messages: EARLIER_MESSAGES,
        mode: chatMode,
        contextEnabled: boolean(),
        saveHistory: boolean(),
        verifyLevel: optional(verificationLevel),
        confirmOverLimit: optional(boolean()),
        model: optional(object({ vendor: text(1, 64), modelId: text(1, 128) })),
        /** The model on this computer that gave the chat's last answer: it goes on until another is picked. */
        answeredHere: optional(text(1, 256)),
        /** That answer is of a model on the computer of the account's service, which has read all of the chat. */
        byService: optional(boolean()),
        /** The conversation of the history from which that answer was taken over. */
        continuedFrom: optional(text(1, 256)),
        /** With it, the answer's text comes as events while it is written, and the turn can be stopped. */
        turnId: optional(text(1, 64)),
      }),
      result: object({
        content: text(0, 200_000),
        model: text(1, 256),
        vendor: text(1, 128),
        /** The model that was to answer, and that its vendor no longer has. */
        retired: optional(text(1, 256)),
        /** The account's active persona, in which the model was to answer. */
        persona: optional(text(1, 160)),
        /** The account's service has asked the model. One of Ollama's is then on that computer. */
        byService: optional(boolean()),
        /** Several were to answer, and this is one model's answer that no other has added to. */
        isLone: optional(boolean()),
        mode: text(1, 40),
        usage: TURN_USAGE,
        unsaved: optional(unsavedTurn),
        /** Every model that was asked. */
        destinations: optional(
          array(object({ vendor: text(1, 64), model: text(1, 256) }), { maxLength: 50 }),
        ),
        context: object({
          enabled: boolean(),
          count: number(),
          tokens: number(),
          sources: array(object({ id: text(0, 256), title: text(0, 240) }), { maxLength: MAX_SOURCES }),
        }),
        trace: array(object({ label: text(0, 120), detail: text(0, 500), status: text(0, 40) }), {
          maxLength: 50,
        }),
        verification: optional(
          object({
            level: verificationLevel,
            verdict: literal("high", "medium", "low", "unknown"),
            score: number(),
            autoUpgraded: boolean(),
            flags: array(object({ code: text(0, 80), severity: text(0, 24), details: text(0, 240) }), {
              maxLength: 20,
            }),
            evidence: optional(
              object({
                agreementPct: number(),
                citationsValidated: number(),
                webCorroborated: number(),
                numericalVerified: number(),
              }),
            ),
          }),
        ),
      }),
    },
    stop: {
      summary:
        "Ends a turn that waits for its answer, and the vendor's work on it, in any mode. Answers once the history has what was written.",
      params: object({ turnId: text(1, 64) }),
      result: object({ stopped: boolean() }),
    },
  },
};
