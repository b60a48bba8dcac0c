/** Gives a page test the entity model: the worker's real code runs in the test's own thread on the tiny model. */
import { onTestFinished, vi } from "vitest";
import { tinyEntityModel } from "#service/services/names/testing/tinyEntityModel.ts";
import { createNerHandler, type NerRequest } from "#src/lib/chat/privacy/nerProtocol.ts";
import { config } from "#src/lib/config.ts";

/**
 * Call it inside a test, after whatever else replaces `fetch`. The model knows "John", "Acme" and "London". Without
 * this call there is no model, and private mode refuses to send.
 */
export function installEntityModel() {
  const hub = { reachable: true, loads: 0, weightsAfter: Promise.resolve() };
  const workers: EntityWorker[] = [];

  class EntityWorker {
    onmessage?: (event: { data: unknown }) => void;
    onerror?: () => void;
    readonly #handle = createNerHandler((data) => this.onmessage?.({ data }));
    constructor() {
      hub.loads++;
      workers.push(this);
    }
    postMessage(request: NerRequest) {
      void this.#handle(request).then((data) => this.onmessage?.({ data }));
    }
    terminate() {}
  }

  const realFetch = globalThis.fetch;
  vi.stubGlobal("Worker", EntityWorker);
  vi.stubGlobal("fetch", async (...request: Parameters<typeof fetch>) => {
    const path = String(request[0]).split(`${config.entityModelUrl}/`)[1];
    if (!path) return realFetch(...request);
    if (path.endsWith(".onnx")) await hub.weightsAfter;
    return hub.reachable
      ? new Response(tinyEntityModel[path] as BodyInit)
      : new Response(null, { status: 503 });
  });
  onTestFinished(() => {
    // A crashed worker is forgotten, so the next test starts without a model.
    for (const worker of workers) worker.onerror?.();
    vi.unstubAllGlobals();
  });
  return hub;
}
