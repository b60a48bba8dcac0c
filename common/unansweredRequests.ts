/**
 * Keys for requests that add something. One whose answer was lost keeps its key when the same words are sent again, and the
 * service then does it only once.
 */
const MAX_UNANSWERED = 20;

export function createRequestKeys(createId: () => string, isUnanswered: (failure: unknown) => boolean) {
  const unanswered = new Map<string, string>();
  return async function sendOnce<T>(words: string, send: (key: string) => Promise<T>): Promise<T> {
    const key = unanswered.get(words) ?? createId();
    unanswered.delete(words);
    try {
      return await send(key);
    } catch (failure) {
      if (isUnanswered(failure)) unanswered.set(words, key);
      const [oldest = ""] = unanswered.keys();
      if (unanswered.size > MAX_UNANSWERED) unanswered.delete(oldest);
      throw failure;
    }
  };
}
