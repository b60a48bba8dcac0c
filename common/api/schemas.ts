/** Schemas that several contracts use. */
import { z } from "zod";
import { isEmailAddress } from "../normalise.ts";

/** A text that is not blank, without the white space around it. */
export const requiredText = (max: number) => z.string().trim().min(1).max(max);

/** Control characters are refused because addresses reach the terminal through the mail log. */
export const emailAddress = requiredText(320)
  .toLowerCase()
  .refine((email) => isEmailAddress(email) && !/\p{Cc}/u.test(email), "Enter a valid email address.");

/** A page size in a query. Larger wishes get `max`. */
export const pageLimit = (fallback: number, max: number) =>
  z.coerce
    .number<number>()
    .int()
    .min(1)
    .default(fallback)
    .transform((limit) => Math.min(limit, max));

/** Any JSON object, for a body that is stored as it comes or read by code that the daemon shares. */
export const jsonObject = z.record(z.string(), z.unknown());

/** Beside the fields of a save: what stood there when the page loaded them, so that other pages' changes stay. */
export const saveBase = jsonObject.optional();

/** What the user tells of themselves, encrypted in the browser under the account's content key. */
export const profileBlob = z.string().max(20_000);

/** The salt of Private mode as the sender knows it, null in Shared mode. A sender that is behind is refused. */
export const knownEncryptionSalt = z.string().max(64).nullish();
