/** Hands a routine's result to the address that the routine names. It must lie in the public web, and be encrypted on the way. */
import { refuseCommand } from "../commands.ts";
import { type Fetch, fetchPublic, isInnerHost } from "../wayOut.ts";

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
  if (url?.protocol !== "https:" || isInnerHost(url))
    throw refuseCommand(
      "WEBHOOK_FORBIDDEN",
      'A delivery by webhook needs a "url" that begins with https:// and lies in the public web.',
    );
  return url;
}

/** Rejects unless the receiver says that it has the result. */
export async function postToWebhook(
  address: string,
  result: WebhookResult,
  send: Fetch = fetchPublic,
): Promise<void> {
  const url = requireWebhookUrl(address);
  const { ok, status, body } = await send(url, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(result),
    signal: AbortSignal.timeout(TIMEOUT_MS),
  }).catch((cause) => {
    throw new Error(`${url.host} could not be reached.`, { cause });
  });
  await body?.cancel();
  if (!ok) throw new Error(`${url.host} answered with the status ${status}.`);
}
