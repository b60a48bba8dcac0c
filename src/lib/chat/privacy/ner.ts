/** Named-entity recognition for the page. The model is loaded on first use and runs in a worker. */

import { createStore } from "zustand";
import type { NamedEntity } from "#common/redaction/names/namedEntity.ts";
import { config } from "../../config.ts";
import type { NerProgress, NerReply, NerRequest } from "./nerProtocol.ts";

type Pipeline = (text: string) => Promise<NamedEntity[]>;

/** While the model is downloaded, which is once for each browser. */
export const entityModelDownload = createStore<{ megabytes: number | null }>(() => ({ megabytes: null }));

let loading: Promise<Pipeline> | undefined;
let loaded: Pipeline | undefined;

/** Callers share one load. A load that failed, or a worker that crashed, is forgotten: the next call tries again. */
function loadNerPipeline(): Promise<Pipeline> {
  loading ??= startPipeline().then(
    (pipeline) => {
      loaded = pipeline;
      return pipeline;
    },
    (error: unknown) => {
      loading = undefined;
      throw error;
    },
  );
  return loading;
}

async function startPipeline(): Promise<Pipeline> {
  const worker = new Worker(new URL("./nerWorker.ts", import.meta.url), { type: "module" });
  const waiting = new Map<number, (reply: NerReply) => void>();
  let lastId = 0;

  const pipeline: Pipeline = (text) =>
    new Promise((resolve, reject) => {
      const id = ++lastId;
      waiting.set(id, (reply) =>
        "error" in reply ? reject(new Error(reply.error)) : resolve(reply.entities),
      );
      worker.postMessage({ id, modelUrl: config.entityModelUrl, text } satisfies NerRequest);
    });

  worker.onmessage = ({ data }: MessageEvent<NerReply | NerProgress>) => {
    if ("megabytes" in data) return entityModelDownload.setState(data);
    waiting.get(data.id)?.(data);
    waiting.delete(data.id);
  };
  worker.onerror = () => {
    worker.terminate();
    if (loaded === pipeline) loaded = loading = undefined;
    for (const [id, settle] of waiting) settle({ id, error: "The entity model stopped." });
  };

  try {
    // The worker loads the model for its first request.
    await pipeline("");
    return pipeline;
  } catch (error) {
    worker.terminate();
    throw error;
  } finally {
    entityModelDownload.setState({ megabytes: null });
  }
}

/** The people, organisations and places of a text. Fails when the model can't be loaded or run. */
export async function runNer(text: string): Promise<NamedEntity[]> {
  return text.trim() ? (await loadNerPipeline())(text) : [];
}

/** Undefined while the model is not there. Only `runNer` loads it. */
export async function runNerIfLoaded(text: string): Promise<NamedEntity[] | undefined> {
  return loaded && text.trim() ? loaded(text) : undefined;
}
