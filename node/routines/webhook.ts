/** Hands a routine's result to the address that the routine names. It must lie in the public web, and be encrypted on the way. */
import { request } from "node:https";
import { isIP, type LookupFunction } from "node:net";
import { publicLookup } from "../agents/publicPage.ts";
import { refuseCommand } from "../commands.ts";
import { isPrivateAddress } from "../privateAddress.ts";

const TIMEOUT_MS = 15_000;

export interface WebhookResult {
  readonly routine: string;
  readonly run_id: string;
  readonly status: string;
  readonly text: string;
}

/** Refuses what is no public https address. */
export function requireWebhookUrl(address: string): URL {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  const host = url?.hostname.replace(/^\[|\]$/g, "") ?? "";
  if (url?.protocol !== "https:" || host === "localhost" || (isIP(host) && isPrivateAddress(host)))
    throw refuseCommand(
      "WEBHOOK_FORBIDDEN",
      'A delivery by webhook needs a "url" that begins with https:// and lies in the public web.',
    );
  return url;
}

/** Follows no redirect. Rejects unless the receiver says that it has the result. */
export function postToWebhook(
  address: string,
  result: WebhookResult,
  { resolveHost = publicLookup, ca }: { resolveHost?: LookupFunction; ca?: string } = {},
): Promise<void> {
  const url = requireWebhookUrl(address);
  const body = JSON.stringify(result);
  return new Promise((resolve, reject) => {
    const sent = request(
      url,
      {
        method: "POST",
        lookup: resolveHost,
        signal: AbortSignal.timeout(TIMEOUT_MS),
        headers: { "content-type": "application/json", "content-length": Buffer.byteLength(body) },
        ...(ca && { ca }),
      },
      (response) => {
        response.resume();
        const { statusCode = 0 } = response;
        if (statusCode >= 200 && statusCode < 300) resolve();
        else reject(new Error(`${url.host} answered with the status ${statusCode}.`));
      },
    );
    sent.on("error", () => reject(new Error(`${url.host} could not be reached.`)));
    sent.end(body);
  });
}
