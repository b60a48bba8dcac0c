/** Reads fields of what a vendor has sent: any of them may be missing, or something else. */
import { asRecord, isRecord } from "#common/normalise.ts";

export type Json = Record<string, unknown>;

export const records = (value: unknown): Json[] => (Array.isArray(value) ? value.filter(isRecord) : []);

export const at = (value: unknown, ...path: (string | number)[]): unknown =>
  path.reduce<unknown>(
    (held, key) => (Array.isArray(held) ? held[key as number] : asRecord(held)[key]),
    value,
  );
