/**
 * Tells when the page waits for nothing, so that what is fetched for later, such as copies for a time without a connection,
 * takes nothing of a slow line away from it.
 */
const LOOK_MS = 500;
/** A page asks for more once it has read the first answers, or loaded another part of itself. */
const REST_MS = 2_000;

let underway = 0;
let lastEnd = 0;

/** Until the answer begins. */
export async function countRequest<Reply>(send: () => Promise<Reply>): Promise<Reply> {
  underway++;
  try {
    return await send();
  } finally {
    underway--;
    lastEnd = performance.now();
  }
}

export async function whenPageRests(): Promise<void> {
  while (underway > 0 || performance.now() - lastEnd < REST_MS)
    await new Promise((resolve) => setTimeout(resolve, LOOK_MS));
}
