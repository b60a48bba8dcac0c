/** Private mode: prompts are shaped and redacted here, then sent straight to one vendor. */

import { array, boolean, literal, number, object, optional, text } from "../schema.ts";
import { EARLIER_MESSAGES, MAX_SOURCES, TURN_USAGE, unsavedTurn } from "./shapes.ts";

const sourceReference = object({ id: text(0, 256), title: text(0, 240) });
const findingCount = object({ id: text(0, 64), label: text(0, 80), count: number() });
const providerChoice = object({ vendor: text(1, 64), model: optional(text(1, 128)) });
const contextIdentifier = text(1, 128);
const question = {
  question: text(1),
  /** The model on this computer that answers in place of the chosen one. */
  localModel: optional(text(1, 128)),
  shareId: optional(text()),
  /** The project whose brief and pinned memories go along. Empty for none; left out where nobody knows. */
  projectId: optional(text(0, 64)),
  /** With false, nothing goes along. */
  contextEnabled: optional(boolean()),
  /** What was said in the conversation before, which goes along without secrets and is not recalled as well. */
  messages: optional(EARLIER_MESSAGES),
};
const chosen = object({
  contextId: contextIdentifier,
  choice: optional(providerChoice),
  /** The model that answers with this choice. */
  model: optional(text(1, 256)),
});

export const primaryStage = {
  summary: "Private mode: prompts are shaped and redacted here, then sent straight to one vendor.",
  methods: {
    shapePrompt: {
      summary: "The prompt as it would leave this computer. Nothing does.",
      params: object(question),
      result: object({
        prompt: text(),
        question: text(),
        sourceCount: number(),
        redactions: number(),
        findings: array(findingCount, { maxLength: 50 }),
        sources: array(sourceReference, { maxLength: MAX_SOURCES }),
      }),
    },
    dispatch: {
      summary: "Sends the shaped prompt to the chosen vendor and answers with its reply.",
      params: object({
        ...question,
        contextId: optional(contextIdentifier),
        /** The conversation of the local history that keeps the exchange. Without it nothing is kept. */
        sessionId: optional(text(1, 64)),
        /** As in `chat.send`. */
        turnId: optional(text(1, 64)),
      }),
      result: object({
        content: text(0, 200_000),
        vendor: text(1, 64),
        model: text(1, 256),
        /** The model that was to answer, and that its vendor no longer has. */
        retired: optional(text(1, 256)),
        usage: TURN_USAGE,
        unsaved: optional(unsavedTurn),
        sourceCount: number(),
        redactions: number(),
        sources: array(sourceReference, { maxLength: MAX_SOURCES }),
      }),
    },
    listProviders: {
      summary: "The vendors that private mode can call, and whether it can call them now.",
      params: null,
      result: object({
        online: boolean(),
        providers: array(
          object({
            vendor: text(1, 64),
            label: text(1, 80),
            connected: boolean(),
            available: boolean(),
            unavailableReason: optional(literal("offline", "not-connected")),
          }),
          { maxLength: 40 },
        ),
      }),
    },
    getProviderChoice: {
      summary: "Which vendor answers in a context.",
      params: object({ contextId: optional(contextIdentifier) }),
      result: chosen,
    },
    setProviderChoice: {
      summary: "Chooses the vendor that answers in a context.",
      params: object({
        contextId: optional(contextIdentifier),
        vendor: text(1, 64),
        model: optional(text(1, 128)),
      }),
      result: chosen,
    },
    listRules: {
      summary: "The redaction rules in the order in which they apply.",
      params: null,
      result: object({ rules: array(object({ id: text(1, 64), label: text(1, 80) }), { maxLength: 50 }) }),
    },
  },
};
