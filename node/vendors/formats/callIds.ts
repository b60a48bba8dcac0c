/** The ids of tools' calls. Every vendor makes them in its own way, and some refuse those that another one has made. */
import { randomUUID } from "node:crypto";
import type { VendorId } from "#common/vendors.ts";
import { sha256Hex } from "../../sha256Hex.ts";

const TAKEN: Partial<Record<VendorId, RegExp>> = {
  anthropic: /^[\w-]+$/,
  azure: /^.{1,40}$/s,
  mistral: /^[a-zA-Z0-9]{9}$/,
  openai: /^.{1,40}$/s,
  // It hands them on to each of these.
  openrouter: /^[\w-]{1,40}$/,
};

export const takesCallId = (vendor: VendorId, id: string): boolean => TAKEN[vendor]?.test(id) ?? true;

/** The id as the vendor takes it: always the same one for a call and for its result. */
export const fitCallId = (vendor: VendorId, id: string): string =>
  takesCallId(vendor, id) ? id : sha256Hex(id).slice(0, 9);

/** For a call to which its vendor gives none. */
export const createCallId = (): string => `call_${randomUUID().replaceAll("-", "")}`;
