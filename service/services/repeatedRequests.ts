/**
 * A request whose answer was lost on the way is sent again with its old key. It gets the first one's answer, so that no
 * message, task or payment is there twice.
 */
import { HOUR_MS } from "#common/periods.ts";

const KEPT_OF_ACCOUNT = 50;
/** A longer answer is not kept: that request is carried out again. */
const MAX_ANSWER_LENGTH = 64 * 1_024;

/** Stops at the limit: many a reply holds megabytes, which nobody should write out only to count them. */
function isShort(answer: unknown): boolean {
  let length = 0;
  const isWithin = (_: string, value: unknown) => {
    length += typeof value === "string" ? value.length : 1;
    if (length > MAX_ANSWER_LENGTH) throw new RangeError("The answer is too long to be kept.");
    return value;
  };
  try {
    return JSON.stringify(answer, isWithin).length <= MAX_ANSWER_LENGTH;
  } catch {
    return false;
  }
}

interface Carried {
  readonly answer: Promise<unknown>;
  /** It holds the answer in memory, and so must end with it. */
  readonly timer: NodeJS.Timeout;
  hasEnded: boolean;
}

export function createRepeatedRequests() {
  const known = new Map<string, Map<string, Carried>>();

  function forget(accountId: string, key: string, answer?: Promise<unknown>): void {
    const answers = known.get(accountId);
    const carried = answers?.get(key);
    if (!answers || !carried || (answer && carried.answer !== answer)) return;
    clearTimeout(carried.timer);
    answers.delete(key);
    if (answers.size === 0) known.delete(accountId);
  }

  /** What still runs is not among them: it may take minutes and cost money, and must not run twice. */
  const listEnded = (accountId: string) =>
    [...(known.get(accountId) ?? [])].flatMap(([key, { hasEnded }]) => (hasEnded ? key : []));

  async function answerOnce(
    accountId: string,
    key: string | undefined,
    carryOut: () => unknown,
  ): Promise<unknown> {
    if (!accountId || !key) return carryOut();
    const findEarlier = () => known.get(accountId)?.get(key)?.answer;
    // What has failed, perhaps since the line was cut, is tried anew: by one of those that have waited for it.
    for (let earlier = findEarlier(); earlier; earlier = findEarlier()) {
      const result = await earlier.catch(() => undefined);
      if (result !== undefined && !(result instanceof Response)) return result;
      forget(accountId, key, earlier);
    }

    const answer = (async () => carryOut())();
    const timer = setTimeout(forget, HOUR_MS, accountId, key).unref();
    const answers = known.get(accountId) ?? new Map<string, Carried>();
    const carried = { answer, timer, hasEnded: false };
    known.set(accountId, answers.set(key, carried));
    const [oldest = ""] = listEnded(accountId);
    if (answers.size > KEPT_OF_ACCOUNT) forget(accountId, oldest);
    try {
      const result = await answer;
      carried.hasEnded = true;
      if (result instanceof Response || !isShort(result)) forget(accountId, key, answer);
      return result;
    } catch (failure) {
      forget(accountId, key, answer);
      throw failure;
    }
  }

  return {
    answerOnce,
    /** For an account that has deleted something there: who adds the same once more wants it anew. */
    forgetAnswers(accountId: string, place: string): void {
      for (const key of listEnded(accountId)) if (key.startsWith(place)) forget(accountId, key);
    },
  };
}
