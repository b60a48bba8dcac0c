import type { Context } from "hono";
import { refuse } from "../../errors.ts";
import { readPrivacyMode } from "../assistant/callers.ts";

/** Nothing is added to memory while its user is in another privacy mode. */
export function requireSmartMode(c: Context): void {
  if (readPrivacyMode(c) !== "smart")
    throw refuse(409, "memory_paused", "Memory is paused. Switch to Smart mode to add to it.");
}
