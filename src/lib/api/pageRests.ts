/**
 * Tells when the page waits for nothing, so that what is fetched for later, such as copies for a time without a connection,
 * takes nothing of a slow line away from it.
 */
const LOOK_MS = 500;
/** A page asks for more once it has read the first answers, or loaded another part of itself. */
const REST_MS = 2_000;

let underway = new Set<object>();
let lastEnd = 0;

/** Until the answer begins. */
export async function countRequest<Reply>(send: () => Promise<Reply>): Promise<Reply> {
  const request = {};
  underway.add(request);
  try {
    return await send();
  } finally {
    underway.delete(request);
    lastEnd = performance.now();
  }
}

export async function whenPageRests(): Promise<void> {
  while (underway.size > 0 || performance.now() - lastEnd < REST_MS)
    await new Promise((resolve) => setTimeout(resolve, LOOK_MS));
}

/** For a page that begins anew: what the one before it still waits for is no longer its own. */
export function forgetRequests(): void {
  underway = new Set();
}
