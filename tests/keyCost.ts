/** What a key made of a password costs in page tests: a hundredth, except where its very bytes are compared. */
import { ARGON2_PARAMS } from "#src/lib/crypto/argon2Params.ts";

const real = { ...ARGON2_PARAMS };

export const makeKeysCheap = () => void Object.assign(ARGON2_PARAMS, { memorySize: 1_024, iterations: 1 });
export const makeKeysReal = () => void Object.assign(ARGON2_PARAMS, real);
