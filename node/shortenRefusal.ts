/** In bytes. It is searched for many words, and the server may be anybody's. */
const LONGEST_REFUSAL = 100_000;

/** Another server's refusal with the beginning of its words. Fails only when `signal` has ended the request. */
export async function shortenRefusal(refusal: Response, signal?: AbortSignal): Promise<Response> {
  if (!refusal.body) return refusal;
  const pieces: Uint8Array[] = [];
  let room = LONGEST_REFUSAL;
  try {
    for await (const piece of refusal.body) {
      pieces.push(piece.subarray(0, room));
      room -= piece.length;
      if (room <= 0) break;
    }
  } catch {
    signal?.throwIfAborted();
    // One that breaks off still says by its status what it is.
  }
  return new Response(Buffer.concat(pieces), refusal);
}
