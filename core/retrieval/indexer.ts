/** Keeps the index in step with the conversations of the personal vault. */

import { cutText } from "#common/normalise.ts";
import { createYielder } from "#node/yielder.ts";
import type { EmitEvent } from "../bridge/eventBus.ts";
import { compareBundles } from "../runtime/history/privateConversations.ts";
import { isForModels } from "../runtime/history/sharedHistory.ts";
import type { TeskConversation } from "../vault/tesk.ts";
import type { VaultStore } from "../vault/types.ts";
import type { ConversationRecall } from "./conversationRecall.ts";
import { CONVERSATION_SOURCE_PREFIX, type VectorStore } from "./types.ts";

/** The index is one file, so it is not written for each conversation. A crash costs no more than this. */
const WRITE_EVERY_MS = 1_000;
/** Of a vault's file. The whole index lies in memory, many times as large as its texts, so it has the newest alone. */
const MOST_BYTES = 32 * 1024 * 1024;

export interface IndexCounts {
  readonly processed: number;
  readonly total: number;
  readonly changed: number;
}

const NOTHING: IndexCounts = { processed: 0, total: 0, changed: 0 };

export const bundleToText = ({ messages = [] }: Partial<TeskConversation>): string =>
  messages
    .map(({ role, content }) => `${role}: ${typeof content === "string" ? content : JSON.stringify(content)}`)
    .join("\n");

/** As many as have room. They are told by the size of the vault, so that none is read for it. */
function takeNewest<Entry extends readonly [string, TeskConversation]>(
  bundles: readonly Entry[],
  sizeBytes: number,
): readonly Entry[] {
  if (sizeBytes <= MOST_BYTES) return bundles;
  return bundles
    .toSorted(([, one], [, other]) => compareBundles(one, other))
    .slice(-Math.floor((bundles.length * MOST_BYTES) / sizeBytes));
}

export interface Indexer {
  /** Calls during a run lead to one more run, and all of them wait for it. */
  reindex(): Promise<IndexCounts>;
}

export function createIndexer({
  vaultStore,
  vectorStore,
  recall,
  emit,
}: {
  vaultStore: Pick<VaultStore, "listVaults" | "readBundles">;
  vectorStore: VectorStore;
  /** Chooses what goes to a model, and reads the conversations by itself. */
  recall?: Pick<ConversationRecall, "follow">;
  emit: EmitEvent;
}): Indexer {
  let running: Promise<IndexCounts> | undefined;
  let isAskedAgain = false;
  /** As the index holds them. The vault gives the same object again for what has not changed. */
  const indexed = new Map<string, TeskConversation>();

  const report = (phase: "running" | "idle" | "error", counts: IndexCounts) =>
    emit("retrieval.indexProgress", { phase, ...counts });

  async function removeOthers(kept: ReadonlySet<string>): Promise<void> {
    for (const { sourceId } of await vectorStore.listSources()) {
      if (!sourceId.startsWith(CONVERSATION_SOURCE_PREFIX) || kept.has(sourceId)) continue;
      indexed.delete(sourceId);
      await vectorStore.removeDocument({ sourceId }, { later: true });
    }
  }

  async function run(): Promise<IndexCounts> {
    const vault = (await vaultStore.listVaults()).find(({ kind }) => kind === "personal");
    if (!vault) {
      await recall?.follow([]);
      report("idle", NOTHING);
      return NOTHING;
    }
    // A conversation that went on is stored again under its id; the last one holds all of it.
    const bundles = new Map(
      (await vaultStore.readBundles(vault.vaultId, { skipDamaged: true }))
        .filter(isForModels)
        .map((bundle) => [`${CONVERSATION_SOURCE_PREFIX}${bundle.id}`, bundle]),
    );
    await recall?.follow([...bundles.values()]);
    const kept = new Map(takeNewest([...bundles], vault.sizeBytes));
    const fresh = [...kept].filter(([sourceId, bundle]) => indexed.get(sourceId) !== bundle);
    let counts: IndexCounts = { ...NOTHING, processed: bundles.size - fresh.length, total: bundles.size };
    report("running", counts);
    const yieldIfDue = createYielder();
    let written = performance.now();
    try {
      for (const [sourceId, bundle] of fresh) {
        const { changed } = await vectorStore.addDocument(
          {
            ...{ sourceId, sourceTitle: bundle.title ?? bundle.id, text: bundleToText(bundle) },
            saidOn: cutText(bundle.created_at, 10) || undefined,
          },
          { later: true },
        );
        indexed.set(sourceId, bundle);
        counts = {
          ...counts,
          processed: counts.processed + 1,
          changed: counts.changed + Number(changed),
        };
        report("running", counts);
        if (performance.now() - written > WRITE_EVERY_MS) {
          await vectorStore.save();
          written = performance.now();
        }
        await yieldIfDue();
      }
      await removeOthers(new Set(kept.keys()));
    } finally {
      await vectorStore.save();
    }
    report("idle", counts);
    return counts;
  }

  async function runUntilDone(): Promise<IndexCounts> {
    try {
      let counts: IndexCounts;
      do {
        isAskedAgain = false;
        counts = await run();
      } while (isAskedAgain);
      return counts;
    } catch (failure) {
      report("error", NOTHING);
      throw failure;
    } finally {
      isAskedAgain = false;
      running = undefined;
    }
  }

  return {
    reindex() {
      isAskedAgain = running !== undefined;
      running ??= runUntilDone();
      return running;
    },
  };
}
