/** Fetches the model that finds names, and keeps it in the browser. */
import { createEntityModel, type EntityModel } from "#common/redaction/names/entityModel.ts";

/** Keeps the download of some 100 MB between visits. */
const MODEL_CACHE = "dw-entity-model";

const readBytes = async (response: Response) => new Uint8Array(await response.arrayBuffer());

/** On a slow line the download takes minutes, so its user is told how far it has come. */
const countBytes = (onBytes: (bytes: number) => void) =>
  new TransformStream<Uint8Array, Uint8Array>({
    transform(piece, controller) {
      onBytes(piece.length);
      controller.enqueue(piece);
    },
  });

/** `baseUrl` is the model's folder on the hub. `onProgress` hears how many bytes have come, unless the browser has them. */
export async function loadEntityModel(
  baseUrl: string,
  onProgress: (bytes: number) => void = () => {},
): Promise<EntityModel> {
  let loaded = 0;
  const cache = await globalThis.caches?.open(MODEL_CACHE).catch(() => undefined);
  const download = async (path: string): Promise<Uint8Array> => {
    const url = `${baseUrl}/${path}`;
    const cached = await cache?.match(url);
    if (cached) return readBytes(cached);
    const found = await fetch(url, { credentials: "omit", referrerPolicy: "no-referrer" });
    if (!found.ok) throw new Error(`The entity model's ${path} could not be loaded (${found.status}).`);
    const counted = found.body?.pipeThrough(
      countBytes((bytes) => {
        loaded += bytes;
        onProgress(loaded);
      }),
    );
    const response = new Response(counted);
    // A full disk only costs another download.
    await cache?.put(url, response.clone()).catch(() => {});
    return readBytes(response);
  };
  try {
    return await createEntityModel(download);
  } catch (error) {
    // A damaged file must not fail every later load too.
    if (cache) await caches.delete(MODEL_CACHE);
    throw error;
  }
}
