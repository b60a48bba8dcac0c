/** For tests: what the vendors were asked, held against the ledger of the account that pays. */
import { costOf } from "#node/vendors/catalogue.ts";
import { type Answer, type ReceivedQuestion, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import type { NewCall } from "../services/ledger/calls.ts";
import type { TestCloud } from "./testCloud.ts";

type Payer = NewCall["keySource"];

/** Each payer's keys end with their name, so that a question tells whose money it costs. */
export const keyOf = (payer: Payer): string => `${TEST_KEY}-${payer}`;
export const payerOf = ({ key }: ReceivedQuestion): Payer =>
  (key.slice(TEST_KEY.length + 1) || "own") as Payer;

/** Of what the test vendors say that they have read and written. */
export const priceOf = ({ vendor, model }: ReceivedQuestion): number =>
  costOf({ vendor, modelId: model }, 1_000, 100);

const describe = (question: ReceivedQuestion) =>
  `${question.vendor}:${question.model} on the key of ${payerOf(question)}`;

interface Row {
  readonly account_id: string;
  readonly team_id: string | null;
  readonly vendor: string;
  readonly model: string;
  readonly key_source: Payer;
  readonly cost_usd: number;
}

export function createSpendingJudge() {
  let answer: (question: ReceivedQuestion) => Answer;
  const refused = new Set<ReceivedQuestion>();

  return {
    answerWith(next: typeof answer): void {
      answer = next;
    },
    /** For the test vendors. */
    reply(question: ReceivedQuestion): Answer {
      const given = answer(question);
      if (typeof given === "object" && "status" in given) refused.add(question);
      return given;
    },

    /** Which questions cost something that mustn't. */
    findUnasked: (
      asked: readonly ReceivedQuestion[],
      mayCost: (question: ReceivedQuestion) => boolean,
    ): string[] =>
      asked
        .filter((question) => priceOf(question) > 0 && !mayCost(question))
        .map((question) => `${describe(question)} costs something`),

    /** Which of them the ledger has on nobody, on somebody else or at another price, and what it has besides. */
    findUnbooked(
      payer: { readonly accountId: string; readonly teamId?: string },
      asked: readonly ReceivedQuestion[],
      booked: readonly Row[],
    ): string[] {
      const left = booked.filter(({ cost_usd }) => cost_usd > 0);
      const faults = asked.flatMap((question) => {
        const price = refused.has(question) ? 0 : priceOf(question);
        if (price === 0) return [];
        const source = payerOf(question);
        const at = left.findIndex(
          (row) =>
            row.vendor === question.vendor &&
            row.model === question.model &&
            row.key_source === source &&
            row.account_id === payer.accountId &&
            row.team_id === (source === "team" ? payer.teamId : null),
        );
        if (at < 0) return `${describe(question)} is booked on nobody`;
        const [{ cost_usd: usd } = { cost_usd: 0 }] = left.splice(at, 1);
        // Of a cut answer, and of vectors, only a part is paid for. Some answers bring a web search.
        return usd > 2 * price + 0.01 ? `${describe(question)} is booked at $${usd}, not $${price}` : [];
      });
      return [
        ...faults,
        ...left.map(({ vendor, model }) => `${vendor}:${model} is booked, and wasn't asked`),
      ];
    },
  };
}

/** The rows that the ledger has got since. */
export function followLedger({ db }: TestCloud): () => Row[] {
  const last = db.prepare<[], number>("SELECT coalesce(max(key), 0) FROM calls").pluck().get() ?? 0;
  const select = db.prepare<[number], Row>("SELECT * FROM calls WHERE key > ? ORDER BY key");
  return () => select.all(last);
}
