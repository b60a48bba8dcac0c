/** A BERT token-classification model that finds the named entities of a text of any length. */
import { Tokenizer } from "@huggingface/tokenizers";
import { env, InferenceSession, Tensor } from "onnxruntime-web/wasm";
import type { NamedEntity } from "./namedEntity.ts";
import { groupEntities, labelInWindows, splitIntoPieces } from "./wordPieces.ts";

/**
 * Offsets and grouping are settled inside: a caller passes plain text and gets whole entities, not
 * labels of single pieces.
 */
export type EntityModel = (text: string) => Promise<NamedEntity[]>;

/** `read` gives a file of the model's folder by its path. */
export async function createEntityModel(read: (path: string) => Promise<Uint8Array>): Promise<EntityModel> {
  const readJson = async (path: string) => JSON.parse(new TextDecoder().decode(await read(path)));
  // The four files are read side by side, and one that fails rejects the whole creation.
  const [config, tokenizerFile, tokenizerConfig, weights] = await Promise.all([
    readJson("config.json") as Promise<{ id2label: Record<string, string> }>,
    readJson("tokenizer.json"),
    readJson("tokenizer_config.json"),
    read("onnx/model_quantized.onnx"),
  ]);
  // More threads need a cross-origin isolated page.
  env.wasm.numThreads = 1;
  // The number of threads has to be set before this, as the runtime takes it over when it starts.
  const session = await InferenceSession.create(weights, { executionProviders: ["wasm"] });
  const tokenizer = new Tokenizer(tokenizerFile, tokenizerConfig);
  // An empty text encodes to nothing but the marks that the tokenizer puts around each input.
  const [opening, closing] = tokenizer.encode("").ids;
  if (opening === undefined || closing === undefined)
    throw new Error("The entity model is not a BERT model.");

  const label = async (pieceIds: readonly number[]): Promise<string[]> => {
    const ids = [opening, ...pieceIds, closing];
    // There is no padding and just one segment, hence all ones and all zeros.
    const inputs: Record<string, number[]> = {
      input_ids: ids,
      attention_mask: ids.map(() => 1),
      token_type_ids: ids.map(() => 0),
    };
    const toTensor = (name: string) =>
      new Tensor("int64", BigInt64Array.from(inputs[name] ?? [], BigInt), [1, ids.length]);
    // Only inputs that the model names are passed, since not each export takes token types.
    const { logits } = await session.run(
      Object.fromEntries(session.inputNames.map((name) => [name, toTensor(name)])),
    );
    if (!logits) throw new Error("The entity model gave no result.");
    const scores = logits.data as Float32Array;
    // The scores lie in one flat array, a row for each id. With 3 pieces there are 5 ids, so 45
    // scores make rows of 9.
    const width = scores.length / ids.length;
    return pieceIds.map((_, index) => {
      // Row 0 belongs to the opening mark, so piece 0 reads row 1, scores 9 to 17 in that example.
      const row = scores.subarray((index + 1) * width, (index + 2) * width);
      const best = config.id2label[row.indexOf(Math.max(...row))];
      if (!best) throw new Error("The entity model gave an unknown label.");
      return best;
    });
  };

  return async (text) => {
    // Words are encoded without marks, because label adds them around each list it is given.
    const pieces = splitIntoPieces(text, (word) => tokenizer.encode(word, { add_special_tokens: false }));
    const labels = await labelInWindows(
      pieces.map(({ id }) => id),
      label,
    );
    return groupEntities(text, pieces, labels);
  };
}
