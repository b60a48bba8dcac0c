/** What several of the chat's endpoints read from a request, and how they answer one that takes long. */
import type { Context } from "hono";
import type { TurnBody } from "../../../../common/api/chat.ts";
import { oneOf } from "../../../../common/normalise.ts";
import { isCodedError } from "../../../../core/shared/errors.ts";
import type { VendorConnection } from "../../../models/call.ts";
import { isVendorId } from "../../../models/vendors.ts";
import type { PrivacyMode } from "../../services/assistant/types.ts";

export const readPrivacyMode = (c: Context): PrivacyMode =>
  oneOf(c.req.header("X-DW-Privacy-Mode"), ["private", "incognito"], "smart" as const);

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

/** For a run of several rounds. */
export const LONG_RUN_TIMEOUT_MS = 6 * 60_000;
/** Clients give a request up when its reply has not begun after two minutes. */
const REPLY_DUE_MS = 115_000;

/**
 * The result of a run that may outlast the client's patience. By then the reply begins without it, and so a failure
 * after that point arrives as `error` in a reply with the status 200.
 */
export async function replyInTime<Result extends object>(run: Promise<Result>): Promise<Result | Response> {
  let timer: NodeJS.Timeout | undefined;
  const due = new Promise<undefined>((resolve) => {
    timer = setTimeout(() => resolve(undefined), REPLY_DUE_MS);
  });
  const result = await Promise.race([run, due]).finally(() => clearTimeout(timer));
  if (result) return result;

  async function* write() {
    yield Buffer.from(" ");
    const late = await run.catch((failure) => {
      const { code, message } = isCodedError(failure)
        ? failure
        : { code: "internal_error", message: "The run failed." };
      return { error: { code, message } };
    });
    yield Buffer.from(JSON.stringify(late));
  }
  return new Response(ReadableStream.from(write()), { headers: { "Content-Type": "application/json" } });
}
