/** Answers from the on-device index alone. */
import { array, number, object, optional, text } from "../schema.ts";

/**
 * Both texts may be empty, so a reader needs something to show for a source without a title.
 */
const sourceReference = object({ id: text(0, 256), title: text(0, 240) });

/**
 * The answer names no vendor, model or cost, as no model is called. `lastIndexedAt` may be
 * missing.
 */
export const retrieval = {
  summary: "Answers from the on-device index alone.",
  methods: {
    ask: {
      summary: "Answers a question without calling any model.",
      params: object({ question: text(1), shareId: optional(text()) }),
      result: object({
        answer: text(),
        sourceCount: number(),
        sources: array(sourceReference, { maxLength: 50 }),
      }),
    },
    getIndexStatus: {
      summary: "How much is indexed.",
      params: null,
      result: object({ chunkCount: number(), lastIndexedAt: optional(text()) }),
    },
  },
};
