/** Derives one key and answers with its bytes, or with the text of what went wrong. */

import { hash } from "./argon2Hash.ts";
import type { Argon2Job } from "./argon2Params.ts";

self.onmessage = ({ data }: MessageEvent<Argon2Job>) => {
  hash(data).then(
    (key) => self.postMessage(key),
    (error: unknown) => self.postMessage(String(error)),
  );
};
