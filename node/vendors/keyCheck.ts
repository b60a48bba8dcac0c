/** Whether a vendor takes a key, before it is saved. */
import type { VendorId } from "#common/vendors.ts";
import { isCodedError } from "../errors.ts";
import type { Fetch } from "../wayOut.ts";
import { callVendor, chooseFetch, type VendorCall } from "./call.ts";
import { isWebPage } from "./replies.ts";
import type { VendorConnection } from "./vendors.ts";

/** These vendors tell of a wrong key as of any other wrong request. */
const NAMES_THE_KEY =
  /api[ _-]?key[^.]{0,200}(?:not valid|invalid|incorrect)|(?:invalid|incorrect)[^.]{0,200}api[ _-]?key/i;

/** Vendors look at the key before anything else that they refuse so. */
const KEY_WAS_TAKEN = [
  "PROVIDER_EMPTY_RESPONSE",
  "PROVIDER_RATE_LIMITED",
  "PROVIDER_QUOTA",
  "PROVIDER_MODEL_GONE",
];

/** These tell everybody which models they have. The others tell nobody without a good key. */
const TELL_EVERYBODY: readonly VendorId[] = ["openrouter", "perplexity"];

/** A busy moment says nothing against a key that has just got the vendor's list. */
const isGoodButBusy = ({ vendor, models }: VendorConnection, code: string): boolean =>
  ["PROVIDER_UNAVAILABLE", "PROVIDER_TIMEOUT"].includes(code) &&
  models !== undefined &&
  !TELL_EVERYBODY.includes(vendor);

export interface KeyReport {
  /** "unchecked": the vendor could not be asked, or its answer says nothing about the key. */
  readonly check: "accepted" | "refused" | "unchecked";
  /** The vendor's own words, where the key may be right and something else is to be mended. */
  readonly reason?: string;
}

/** Whether the vendor takes the key, found out with the shortest question there is. */
export async function tryKey(
  connection: VendorConnection,
  options: Pick<VendorCall, "origins" | "fetch" | "signal"> = {},
): Promise<KeyReport> {
  const { fetch: send = chooseFetch(connection, options), signal } = options;
  const taken = new AbortController();
  // Some models think for longer than anybody waits for this. By then their vendor has looked at the key.
  const watch: Fetch = async (...request) => {
    const response = await send(...request);
    if (response.ok && !isWebPage(response)) taken.abort();
    return response;
  };
  try {
    await callVendor({
      ...options,
      fetch: watch,
      signal: signal ? AbortSignal.any([signal, taken.signal]) : taken.signal,
      connection,
      messages: [{ role: "user", content: "Reply with OK." }],
      timeoutMs: 12_000,
    });
    return { check: "accepted" };
  } catch (failure) {
    if (taken.signal.aborted) return { check: "accepted" };
    const { code, message } = isCodedError(failure) ? failure : { code: "", message: "" };
    if (KEY_WAS_TAKEN.includes(code) || isGoodButBusy(connection, code)) return { check: "accepted" };
    const isRefused =
      code === "PROVIDER_AUTH" || (code === "PROVIDER_REFUSED" && NAMES_THE_KEY.test(message));
    return {
      check: isRefused ? "refused" : "unchecked",
      ...(message && code !== "PROVIDER_AUTH" && { reason: message }),
    };
  }
}
