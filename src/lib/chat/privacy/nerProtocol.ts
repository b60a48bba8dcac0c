/** The messages between the page and the worker that runs the entity model, and the worker's side of them. */
import type { EntityModel } from "#common/redaction/names/entityModel.ts";
import type { NamedEntity } from "#common/redaction/names/namedEntity.ts";
import { loadEntityModel } from "./entityModel.ts";

export interface NerRequest {
  readonly id: number;
  readonly modelUrl: string;
  readonly text: string;
}

export type NerReply = { id: number; entities: NamedEntity[] } | { id: number; error: string };

/** How much of the model has come, while it is downloaded. */
export interface NerProgress {
  readonly megabytes: number;
}

export function createNerHandler(
  onProgress: (progress: NerProgress) => void = () => {},
): (request: NerRequest) => Promise<NerReply> {
  let megabytes = -1;
  function noteBytes(bytes: number): void {
    const whole = Math.floor(bytes / 1_000_000);
    if (whole === megabytes) return;
    megabytes = whole;
    onProgress({ megabytes });
  }
  let model: Promise<EntityModel> | undefined;
  // The runtime refuses a run while another is under way.
  let queue: Promise<unknown> = Promise.resolve();

  return ({ id, modelUrl, text }) => {
    const reply = queue.then(async (): Promise<NerReply> => {
      try {
        model ??= loadEntityModel(modelUrl, noteBytes);
        return { id, entities: await (await model)(text) };
      } catch (error) {
        return { id, error: error instanceof Error ? error.message : String(error) };
      }
    });
    queue = reply;
    return reply;
  };
}
