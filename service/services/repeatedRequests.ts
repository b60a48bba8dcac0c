/**
 * A request whose answer was lost on the way is sent again with its old key. It gets the first one's answer, so that no
 * message, task or payment is there twice.
 */
import { HOUR_MS } from "#common/periods.ts";

const KEPT_OF_ACCOUNT = 50;
/** A longer answer is not kept: that request is carried out again. */
const MAX_ANSWER_LENGTH = 64 * 1_024;

export function createRepeatedRequests() {
  const known = new Map<string, Map<string, Promise<unknown>>>();

  return async function answerOnce(
    accountId: string,
    key: string | undefined,
    carryOut: () => unknown,
  ): Promise<unknown> {
    if (!accountId || !key) return carryOut();
    const answers = known.get(accountId) ?? new Map<string, Promise<unknown>>();
    known.set(accountId, answers);
    // What has failed, perhaps since the line was cut, is tried anew.
    const earlier = await answers.get(key)?.catch(() => undefined);
    if (earlier !== undefined && !(earlier instanceof Response)) return earlier;

    const forget = () => {
      if (answers.get(key) === answer) answers.delete(key);
      if (answers.size === 0 && known.get(accountId) === answers) known.delete(accountId);
    };
    const answer = (async () => carryOut())();
    answers.set(key, answer);
    const [oldest = ""] = answers.keys();
    if (answers.size > KEPT_OF_ACCOUNT) answers.delete(oldest);
    setTimeout(forget, HOUR_MS).unref();
    try {
      const result = await answer;
      if (result instanceof Response || JSON.stringify(result).length > MAX_ANSWER_LENGTH) forget();
      return result;
    } catch (failure) {
      forget();
      throw failure;
    }
  };
}
