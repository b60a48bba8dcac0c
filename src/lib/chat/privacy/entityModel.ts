/** Fetches the model that finds names, and keeps it in the browser. */
import { createEntityModel, type EntityModel } from "#common/redaction/names/entityModel.ts";

/** Keeps the download of some 100 MB between visits. */
const MODEL_CACHE = "dw-entity-model";

const readBytes = async (response: Response) => new Uint8Array(await response.arrayBuffer());

/** `baseUrl` is the model's folder on the hub. */
export async function loadEntityModel(baseUrl: string): Promise<EntityModel> {
  const cache = await globalThis.caches?.open(MODEL_CACHE).catch(() => undefined);
  const download = async (path: string): Promise<Uint8Array> => {
    const url = `${baseUrl}/${path}`;
    const cached = await cache?.match(url);
    if (cached) return readBytes(cached);
    const response = await fetch(url, { credentials: "omit", referrerPolicy: "no-referrer" });
    if (!response.ok) throw new Error(`The entity model's ${path} could not be loaded (${response.status}).`);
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
