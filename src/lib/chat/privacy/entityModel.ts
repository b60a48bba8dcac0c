/** Loads a BERT token-classification model and finds the named entities of a text of any length with it. */
import { Tokenizer } from "@huggingface/tokenizers";
import { env, InferenceSession, Tensor } from "onnxruntime-web/wasm";
import type { NamedEntity } from "./piiPatterns.ts";
import { groupEntities, labelInWindows, splitIntoPieces } from "./wordPieces.ts";

export type EntityModel = (text: string) => Promise<NamedEntity[]>;

/** Keeps the download of some 100 MB between visits. */
const MODEL_CACHE = "dw-entity-model";

/** `baseUrl` is the model's folder on the hub. */
export async function loadEntityModel(baseUrl: string): Promise<EntityModel> {
  const cache = await globalThis.caches?.open(MODEL_CACHE).catch(() => undefined);
  const download = async (path: string): Promise<Response> => {
    const url = `${baseUrl}/${path}`;
    const cached = await cache?.match(url);
    if (cached) return cached;
    const response = await fetch(url, { credentials: "omit", referrerPolicy: "no-referrer" });
    if (!response.ok) throw new Error(`The entity model's ${path} could not be loaded (${response.status}).`);
    // A full disk only costs another download.
    await cache?.put(url, response.clone()).catch(() => {});
    return response;
  };
  try {
    return await createModel(download);
  } catch (error) {
    // A damaged file must not fail every later load too.
    if (cache) await caches.delete(MODEL_CACHE);
    throw error;
  }
}

async function createModel(download: (path: string) => Promise<Response>): Promise<EntityModel> {
  const readJson = async (path: string) => (await download(path)).json();
  const [config, tokenizerFile, tokenizerConfig, weights] = await Promise.all([
    readJson("config.json") as Promise<{ id2label: Record<string, string> }>,
    readJson("tokenizer.json"),
    readJson("tokenizer_config.json"),
    download("onnx/model_quantized.onnx").then((response) => response.arrayBuffer()),
  ]);
  // More threads need a cross-origin isolated page.
  env.wasm.numThreads = 1;
  const session = await InferenceSession.create(new Uint8Array(weights), { executionProviders: ["wasm"] });
  const tokenizer = new Tokenizer(tokenizerFile, tokenizerConfig);
  const [opening, closing] = tokenizer.encode("").ids;
  if (opening === undefined || closing === undefined)
    throw new Error("The entity model is not a BERT model.");

  const label = async (pieceIds: readonly number[]): Promise<string[]> => {
    const ids = [opening, ...pieceIds, closing];
    const inputs: Record<string, number[]> = {
      input_ids: ids,
      attention_mask: ids.map(() => 1),
      token_type_ids: ids.map(() => 0),
    };
    const toTensor = (name: string) =>
      new Tensor("int64", BigInt64Array.from(inputs[name] ?? [], BigInt), [1, ids.length]);
    const { logits } = await session.run(
      Object.fromEntries(session.inputNames.map((name) => [name, toTensor(name)])),
    );
    if (!logits) throw new Error("The entity model gave no result.");
    const scores = logits.data as Float32Array;
    const width = scores.length / ids.length;
    return pieceIds.map((_, index) => {
      const row = scores.subarray((index + 1) * width, (index + 2) * width);
      const best = config.id2label[row.indexOf(Math.max(...row))];
      if (!best) throw new Error("The entity model gave an unknown label.");
      return best;
    });
  };

  return async (text) => {
    const pieces = splitIntoPieces(text, (word) => tokenizer.encode(word, { add_special_tokens: false }));
    const labels = await labelInWindows(
      pieces.map(({ id }) => id),
      label,
    );
    return groupEntities(text, pieces, labels);
  };
}
