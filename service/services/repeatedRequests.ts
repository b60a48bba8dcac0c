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

  return async function answerOnce(
    accountId: string,
    key: string | undefined,
    carryOut: () => unknown,
  ): Promise<unknown> {
    if (!accountId || !key) return carryOut();
    // What has failed, perhaps since the line was cut, is tried anew.
    const earlier = await known
      .get(accountId)
      ?.get(key)
      ?.answer.catch(() => undefined);
    if (earlier !== undefined && !(earlier instanceof Response)) return earlier;

    forget(accountId, key);
    const answer = (async () => carryOut())();
    const timer = setTimeout(forget, HOUR_MS, accountId, key).unref();
    const answers = known.get(accountId) ?? new Map<string, Carried>();
    known.set(accountId, answers.set(key, { answer, timer }));
    const [oldest = ""] = answers.keys();
    if (answers.size > KEPT_OF_ACCOUNT) forget(accountId, oldest);
    try {
      const result = await answer;
      if (result instanceof Response || !isShort(result)) forget(accountId, key, answer);
      return result;
    } catch (failure) {
      forget(accountId, key, answer);
      throw failure;
    }
  };
}
