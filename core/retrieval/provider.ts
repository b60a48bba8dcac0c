/** Answers from what lies on this computer alone, and tells how much there is to answer from. */
import { basename } from "node:path";
import { clampNumber } from "#common/normalise.ts";
import { CodedError } from "#node/errors.ts";
import type { Provider } from "../bridge/providers.ts";
import type { FilesProvider } from "../files/filesProvider.ts";
import { createDriftwellIpcClient, type IpcClient } from "../runtime/driftwellIpcClient.ts";
import type { ConversationRecall } from "./conversationRecall.ts";
import { dedupeSources, type VectorStore } from "./types.ts";
import { createVectorStore } from "./vectorStore.ts";

/** The contract's limit. The end of a long path tells more than its beginning. */
const MAX_ID = 256;

export function createRetrievalProvider({
  client = createDriftwellIpcClient(),
  store = createVectorStore(),
  conversations,
  files,
}: {
  client?: Pick<IpcClient, "request">;
  store?: VectorStore;
  conversations?: Pick<ConversationRecall, "choose">;
  /** Reads the added files as they are now. */
  files?: Pick<FilesProvider, "recall" | "recallFrom">;
} = {}): Provider<"retrieval"> {
  const askFiles = async (question: string, path: string | undefined) =>
    (await (path === undefined ? files?.recall(question) : files?.recallFrom(path, question))) ?? [];

  return {
    /** A share's id is the path that the user has added. Without one, the conversations answer too. */
    async ask({ question, shareId }) {
      const passages = await askFiles(question, shareId);
      const matches =
        shareId === undefined ? ((await conversations?.choose(question, [], undefined, true)) ?? []) : [];
      const sources = [
        ...passages.map(({ name }) => ({ id: name.slice(-MAX_ID), title: basename(name).slice(0, 240) })),
        ...dedupeSources(matches),
      ];
      if (sources.length === 0)
        throw new CodedError("RETRIEVAL_NOT_READY", "Nothing was found that answers this. Try other words.");
      // Of many files that are alike, such as contracts, only the name tells whose is whose.
      const texts = passages.map(({ name, text }) => (passages.length > 1 ? `${name}:\n${text}` : text));
      const answer = [...texts, ...matches.map(({ text }) => text)].join("\n\n");
      return { answer, sourceCount: sources.length, sources };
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
