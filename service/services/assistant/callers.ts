/** What a request that asks a model says about its caller: the privacy mode, and the caller's own keys. */
import type { Context } from "hono";
import type { TurnBody } from "#common/api/chat.ts";
import { oneOf } from "#common/normalise.ts";
import type { AccountPreferences } from "#common/preferences.ts";
import { isLocalVendor, isVendorId, VENDOR_IDS } from "#common/vendors.ts";
import type { VendorConnection } from "#node/vendors/vendors.ts";
import { parsePin } from "./models.ts";
import type { PrivacyMode, RoutingOptions } from "./types.ts";

const PRIVACY_HEADER = "X-DW-Privacy-Mode";

export const readPrivacyMode = (c: Context): PrivacyMode =>
  oneOf(c.req.header(PRIVACY_HEADER), ["private", "incognito"], "smart" as const);

/** Other programs know nothing of the header that the app sends, so the mode that their user has chosen holds. */
export const readProgramMode = (c: Context, { default_privacy_mode }: AccountPreferences): PrivacyMode =>
  c.req.header(PRIVACY_HEADER) === undefined ? (default_privacy_mode ?? "smart") : readPrivacyMode(c);

/** The conversation whose text the request carries, and its project. */
export const readConversation = ({
  session_id,
  answered_here,
  project_id,
}: Pick<TurnBody, "session_id" | "answered_here" | "project_id">) => ({
  conversationId: session_id,
  isAnsweredHere: answered_here,
  projectId: project_id,
});

/** Undefined when the request brings none, so that the remembered ones count. */
export function readKeys(endpoints: TurnBody["endpoints"] = {}): VendorConnection[] | undefined {
  const keys = Object.entries(endpoints).flatMap(
    ([vendor, { api_key, endpoint, deployment, api_version }]) =>
      isVendorId(vendor) && api_key
        ? [{ vendor, credential: api_key, endpoint, deployment, apiVersion: api_version }]
        : [],
  );
  return keys.length > 0 ? keys : undefined;
}

/**
 * For small work on a text that a model has answered, or is about to get: no further vendor shall read it. A model on this
 * computer may do the work too. Named with its vendor, a free model does it itself, as whoever has chosen it pays for none.
 */
export function stayWith(model: string | null | undefined): RoutingOptions {
  const vendor = model ? parsePin(model)?.vendor : undefined;
  if (!model || !vendor) return {};
  return {
    preferred: [model],
    blockedVendors: VENDOR_IDS.filter((id) => id !== vendor && !isLocalVendor(id)),
  };
}
