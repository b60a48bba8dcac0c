/** The process's own fetch as it is at each call: the wrapper that records what leaves may come later. */
export const currentFetch: typeof fetch = (...request) => globalThis.fetch(...request);
