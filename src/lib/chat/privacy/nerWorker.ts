/** Runs the entity model, so that the page goes on moving while a long text is read. */
import { createNerHandler, type NerRequest } from "./nerProtocol.ts";

const handle = createNerHandler((progress) => self.postMessage(progress));

self.onmessage = async ({ data }: MessageEvent<NerRequest>) => self.postMessage(await handle(data));
