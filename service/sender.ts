/** Who sent a request, where a web server stands in front of the service: for the log, and for strangers' limits. */
import type { Context } from "hono";
import { networkOf } from "#node/privateAddress.ts";

/** The web server has written the last entry itself. Empty without one. */
export const senderOf = (c: Context): string =>
  (c.req.header("x-forwarded-for")?.split(",").at(-1) ?? "").replace(/[^\w.:]/g, "").slice(0, 45);

/** Whose requests count together: a limit that all strangers share would let one of them close the door to the others. */
export const strangerOf = (c: Context): string => networkOf(senderOf(c));
