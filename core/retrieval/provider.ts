/** Answers from the on-device index alone, and tells how much there is to answer from. */

import { clampNumber } from "#common/normalise.ts";
import { CodedError } from "#node/errors.ts";
import type { Provider } from "../bridge/providers.ts";
import { createDriftwellIpcClient, type IpcClient } from "../runtime/driftwellIpcClient.ts";
import { dedupeSources, type VectorStore } from "./types.ts";
import { createVectorStore } from "./vectorStore.ts";

export function createRetrievalProvider({
  client = createDriftwellIpcClient(),
  store = createVectorStore(),
}: {
  client?: Pick<IpcClient, "request">;
  store?: VectorStore;
} = {}): Provider<"retrieval"> {
  return {
    async ask({ question, shareId }) {
      const matches = await store.query(question, { limit: 5, sourceId: shareId });
      if (matches.length === 0)
        throw new CodedError(
          "RETRIEVAL_NOT_READY",
          "Local retrieval answers are not available in this build yet.",
        );
      const sources = dedupeSources(matches);
      return { answer: matches.map(({ text }) => text).join("\n\n"), sourceCount: sources.length, sources };
    },

    async getIndexStatus() {
      const { chunkCount, lastIndexedAt } = await store.stats();
      // A stopped daemon must not hide what is indexed here.
      const code = await client.request("GET_CODE_STATS").catch(() => ({}) as Record<string, unknown>);
      const times = [lastIndexedAt, code.lastIndexedAt].filter((time) => typeof time === "string" && time);
      const latest = times.sort().at(-1);
      return {
        chunkCount: chunkCount + clampNumber(code.symbols),
        ...(typeof latest === "string" && { lastIndexedAt: latest }),
      };
    },
  };
}
