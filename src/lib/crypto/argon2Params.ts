/** The settings of every key that a typed secret gives. Other values would give other keys. */
import type { Bytes } from "./encoding.ts";

export const ARGON2_PARAMS = {
  /** KiB. */
  memorySize: 65_536,
  iterations: 3,
  parallelism: 1,
  hashLength: 32,
} as const;

export interface Argon2Job {
  secret: Bytes;
  salt: Bytes;
}
