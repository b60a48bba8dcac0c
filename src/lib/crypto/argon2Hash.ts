/** The Argon2id implementation, in a module of its own so that only the worker loads it. */
import { argon2id } from "hash-wasm";
import { ARGON2_PARAMS, type Argon2Job } from "./argon2Params.ts";
import type { Bytes } from "./encoding.ts";

export const hash = ({ secret, salt }: Argon2Job): Promise<Bytes> =>
  argon2id({ ...ARGON2_PARAMS, password: secret, salt, outputType: "binary" }) as Promise<Bytes>;
