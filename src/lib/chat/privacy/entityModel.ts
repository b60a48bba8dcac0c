/** Fetches the model that finds names, and keeps it in the browser. */
import { createEntityModel, type EntityModel } from "#common/redaction/names/entityModel.ts";

/** Keeps the download of some 100 MB between visits. */
const MODEL_CACHE = "dw-entity-model";

function joinPieces(pieces: readonly Uint8Array[], length: number): Uint8Array<ArrayBuffer> {
  const whole = new Uint8Array(length);
  let at = 0;
  for (const piece of pieces) {
    whole.set(piece, at);
    at += piece.length;
  }
  return whole;
}

/** Between the tries to go on with a download whose line has dropped. Each piece that comes allows all of them anew. */
const PAUSES_MS = [500, 2_000, 5_000, 10_000, 20_000, 30_000, 60_000] as const;

const get = (url: string, headers: Record<string, string>) =>
  fetch(url, { credentials: "omit", referrerPolicy: "no-referrer", headers });

/**
 * Goes on where the line has dropped: begun anew each time, 100 MB would never come to an end on a phone in a train.
 * `onBytes` hears how many bytes the file has so far.
 */
async function downloadFile(url: string, onBytes: (bytes: number) => void): Promise<Uint8Array<ArrayBuffer>> {
  let pieces: Uint8Array[] = [];
  let length = 0;
  for (let tries = 0; ; tries++) {
    try {
      const response = await get(url, length > 0 ? { range: `bytes=${length}-` } : {});
      if (!response.ok) throw new Error(`${url} could not be loaded (${response.status}).`);
      // The hub has sent the whole file again.
      if (response.status !== 206) [pieces, length] = [[], 0];
      const reader = response.body?.getReader();
      for (let next = await reader?.read(); next?.value; next = await reader?.read()) {
        pieces.push(next.value);
        length += next.value.length;
        tries = 0;
        onBytes(length);
      }
      return joinPieces(pieces, length);
    } catch (failure) {
      const pause = PAUSES_MS[tries];
      if (length === 0 || pause === undefined) throw failure;
      await new Promise((resolve) => setTimeout(resolve, pause));
    }
  }
}

/** `baseUrl` is the model's folder on the hub. `onProgress` hears how many bytes have come, unless the browser has them. */
export async function loadEntityModel(
  baseUrl: string,
  onProgress: (bytes: number) => void = () => {},
): Promise<EntityModel> {
  const lengths = new Map<string, number>();
  const cache = await globalThis.caches?.open(MODEL_CACHE).catch(() => undefined);
  const download = async (path: string): Promise<Uint8Array> => {
    const url = `${baseUrl}/${path}`;
    const cached = await cache?.match(url);
    if (cached) return new Uint8Array(await cached.arrayBuffer());
    const file = await downloadFile(url, (length) => {
      lengths.set(path, length);
      onProgress([...lengths.values()].reduce((sum, one) => sum + one, 0));
    });
    // A full disk only costs another download.
    await cache?.put(url, new Response(file)).catch(() => {});
    return file;
  };
  try {
    return await createEntityModel(download);
  } catch (error) {
    // A damaged file must not fail every later load too.
    if (cache) await caches.delete(MODEL_CACHE);
    throw error;
  }
}
