/**
 * Orders the statements of one reading, so that of two about the same matter the newer one is in memory before the older
 * one is compared.
 */
import { compareVectors } from "#node/recall/vectors.ts";
import { tellingTermsOf } from "#node/recall/words.ts";
import type { ServiceContext } from "../../../context.ts";
import { createSentences } from "../../recall/sentences.ts";
import type { StatedFact } from "./factQuestion.ts";
import { mayBeSame, subjectOf } from "./statements.ts";

interface Dated {
  readonly fact: Pick<StatedFact, "topic">;
  readonly text: string;
  readonly at: number;
}

interface Member<Found> {
  readonly found: Found;
  /** The newer statements of earlier rounds that may speak of the same. */
  readonly newer: Found[];
}

/** Each round can cost a question to a model. */
const MOST_ROUNDS = 3;
const ALIKE = 0.3;

export function createFactRounds({ use }: ServiceContext) {
  const sentences = use(createSentences);

  return async function splitIntoRounds<Found extends Dated>(
    all: readonly Found[],
  ): Promise<Member<Found>[][]> {
    const read = await Promise.all(
      all.map(async (found) => ({
        found,
        terms: tellingTermsOf(found.text),
        subject: subjectOf(found.text),
        // Without the model the words and topics still count.
        vector: all.length > 1 ? await sentences.embed(found.text).catch(() => undefined) : undefined,
        newer: [] as Found[],
      })),
    );
    type Read = (typeof read)[number];
    const isNear = (one: Read, other: Read) =>
      mayBeSame(one.subject, other.subject) &&
      ((one.found.fact.topic && one.found.fact.topic === other.found.fact.topic) ||
        [...one.terms.keys()].some((term) => other.terms.has(term)) ||
        (one.vector && other.vector && compareVectors(one.vector, 0, other.vector) >= ALIKE));

    const rounds: Read[][] = [];
    let left = read.toSorted((a, b) => b.found.at - a.found.at);
    while (left.length > 0) {
      const isLast = rounds.length === MOST_ROUNDS - 1;
      const [round, later] = [[] as Read[], [] as Read[]];
      for (const one of left) {
        const near = round.filter((other) => other.found.at > one.found.at && isNear(one, other));
        if (near.length === 0 || isLast) round.push(one);
        else {
          one.newer.push(...near.map(({ found }) => found));
          later.push(one);
        }
      }
      rounds.push(round);
      left = later;
    }
    return rounds;
  };
}
