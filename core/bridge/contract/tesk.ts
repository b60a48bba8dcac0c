/** Actions and conversation envelopes that vendors exchange. Their JSON travels as text. */
import { VALID_SIDE_EFFECTS } from "#common/vocabulary.ts";
import { array, boolean, literal, object, optional, text } from "../schema.ts";
import { toolChainStep } from "./shapes.ts";

/**
 * Taken from the shared vocabulary, so an effect has to be listed there before a descriptor may
 * name it.
 */
const sideEffect = literal(...VALID_SIDE_EFFECTS);

/**
 * Every field is required. `brelVersion` admits the one value "0.1", so a descriptor of another
 * version does not fit this shape. An action without side effects carries an empty list and does
 * not leave the field out.
 */
const brelActionDescriptor = object({
  brelVersion: literal("0.1"),
  id: text(1, 256),
  name: text(1, 128),
  version: text(1, 32),
  description: text(1, 512),
  vendor: text(1, 64),
  sideEffects: array(sideEffect, { maxLength: 10 }),
  requiresConfirmation: boolean(),
  descriptorSignature: text(1, 80),
});

/**
 * A run that fails can still be a successful call: `executeAction` then answers with the status
 * "failed", so callers must check it and not just the envelope of the bridge. The limits count
 * characters of JSON text: 32,000 for the input, 64,000 for the output and 200,000 for an
 * envelope, which needs at least two. Because the JSON is text, its inner fields are not described
 * by these schemas.
 */
export const tesk = {
  summary: "Actions and conversation envelopes that vendors exchange. Their JSON travels as text.",
  methods: {
    listActions: {
      summary: "The actions that can be run, of one vendor or of all.",
      params: object({ vendor: optional(text(0, 64)) }),
      result: object({ actions: array(brelActionDescriptor, { maxLength: 100 }) }),
    },
    executeAction: {
      summary: "Runs an action. One that changes something needs the user's confirmation.",
      params: object({
        actionName: text(1, 128),
        vendor: optional(text(0, 64)),
        inputJson: optional(text(0, 32_000)),
        confirmed: optional(boolean()),
      }),
      result: object({
        actionName: text(1, 128),
        vendor: text(1, 64),
        status: literal("completed", "failed"),
        outputJson: text(0, 64_000),
        toolChain: array(toolChainStep, { maxLength: 50 }),
      }),
    },
    inspectEnvelope: {
      summary: "Reads an envelope and tells which vendors and steps it went through.",
      params: object({ envelopeJson: text(2, 200_000) }),
      result: object({
        valid: boolean(),
        teskVersion: text(1, 32),
        vendors: array(text(1, 64), { maxLength: 20 }),
        toolChain: array(toolChainStep, { maxLength: 50 }),
      }),
    },
  },
};
