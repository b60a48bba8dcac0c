/**
 * Argon2id in a worker: it takes about half a second, and the page should go on moving.
 */
import type { Argon2Job } from "./argon2Params.ts";
import type { Bytes } from "./encoding.ts";

export async function argon2id(secret: Bytes, salt: Bytes): Promise<Bytes> {
  if (typeof Worker === "undefined") return (await import("./argon2Hash.ts")).hash({ secret, salt });
  const worker = new Worker(new URL("./argon2Worker.ts", import.meta.url), { type: "module" });
  try {
    return await new Promise<Bytes>((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<Bytes | string>) =>
        typeof data === "string" ? reject(new Error(data)) : resolve(data);
      worker.onerror = () => reject(new Error("The key could not be derived."));
      worker.postMessage({ secret, salt } satisfies Argon2Job);
    });
  } finally {
    // The memory that held the secret goes with the worker.
    worker.terminate();
  }
}
