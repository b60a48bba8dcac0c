/** Fetches what somebody has shared. Who has no connection must not read that it is gone, or that its key is wrong. */
import { resolveApiBase } from "../../lib/api/base.ts";

/** A failure whose text says more than that there is no such share, or that the key didn't fit. */
export class ShareRefused extends Error {}

export async function fetchShare(path: string): Promise<Response> {
  const reply = await fetch(resolveApiBase() + path).catch(() => undefined);
  if (!reply || reply.status >= 500)
    throw new ShareRefused("This can't be loaded right now. Check your connection, and reload the page.");
  return reply;
}
