/**
 * Fits the weights in `node/recall/sensitiveMatters.ts` to the statements of `matters.json`, and prints them:
 * `npx tsx bench/recall/fitMatters.ts`. Needed after a change of the statements or of the sentence model.
 */
import { readFileSync } from "node:fs";
import { createSentenceModel } from "#node/recall/sentenceModel.ts";
import { DIMENSIONS, SCALE } from "#node/recall/vectors.ts";

const [ROUNDS, STEP, DECAY, PARTS] = [1_500, 3, 0.0015, 5];

interface Example {
  readonly vector: Float64Array;
  readonly isSensitive: boolean;
}

const statements: { sensitive: string[]; harmless: string[] } = JSON.parse(
  readFileSync(new URL("./matters.json", import.meta.url), "utf8"),
);
const model = createSentenceModel();
const examples: Example[] = [];
for (const [kind, texts] of Object.entries(statements))
  for (const text of texts) {
    const vector = await model.embed(text);
    if (vector)
      examples.push({
        vector: Float64Array.from(vector, (value) => value / SCALE),
        isSensitive: kind === "sensitive",
      });
  }
model.close();

const weigh = (weights: Float64Array, vector: Float64Array) =>
  vector.reduce((sum, value, at) => sum + value * (weights[at] as number), weights[DIMENSIONS] as number);

/** A logistic regression in which both kinds count alike, however many examples they have. The last weight is the constant. */
function train(chosen: readonly Example[]): Float64Array {
  const weights = new Float64Array(DIMENSIONS + 1);
  const sensitive = chosen.filter(({ isSensitive }) => isSensitive).length;
  for (let round = 0; round < ROUNDS; round++) {
    const slope = new Float64Array(DIMENSIONS + 1);
    for (const { vector, isSensitive } of chosen) {
      const error = 1 / (1 + Math.exp(-weigh(weights, vector))) - Number(isSensitive);
      const share = error / (2 * (isSensitive ? sensitive : chosen.length - sensitive));
      for (let at = 0; at < DIMENSIONS; at++) (slope[at] as number) += share * (vector[at] as number);
      (slope[DIMENSIONS] as number) += share;
    }
    for (let at = 0; at <= DIMENSIONS; at++)
      (weights[at] as number) -=
        STEP * ((slope[at] as number) + (at < DIMENSIONS ? DECAY * (weights[at] as number) : 0));
  }
  return weights;
}

let right = 0;
for (let part = 0; part < PARTS; part++) {
  const weights = train(examples.filter((_, at) => at % PARTS !== part));
  right += examples.filter(
    ({ vector, isSensitive }, at) => at % PARTS === part && weigh(weights, vector) > 0 === isSensitive,
  ).length;
}
const weights = train(examples);
const largest = Math.max(...weights.subarray(0, DIMENSIONS).map(Math.abs));
const bytes = Int8Array.from(weights.subarray(0, DIMENSIONS), (weight) =>
  Math.round((127 * weight) / largest),
);
console.log(
  `${((100 * right) / examples.length).toFixed(0)} % of the statements that a fit has not seen are told right.`,
);
console.log(
  `CONSTANT ${(weights[DIMENSIONS] as number).toFixed(3)}, LARGEST ${largest.toFixed(3)}, WEIGHTS:`,
);
console.log(Buffer.from(bytes.buffer).toString("base64"));
