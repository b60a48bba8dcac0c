/** Puts and deletes objects in an S3-compatible bucket. */

import { randomUUID } from "node:crypto";
import { AwsV4Signer } from "aws4fetch";
import { isCodedError } from "#node/errors.ts";
import { shortenRefusal } from "#node/shortenRefusal.ts";
import type { Fetch } from "#node/wayOut.ts";

const TIMEOUT_MS = 30_000;
/** A slow line sends 50 KB in a second. */
const BYTES_PER_MS = 50;

export interface BucketAccess {
  readonly endpoint: string;
  readonly bucket: string;
  readonly region: string;
  readonly accessKeyId: string;
  readonly secretAccessKey: string;
  /** Asks its endpoint, which may lie in the service's own network or not. */
  readonly fetch: Fetch;
}

const REFUSALS = new Map([
  [403, "The bucket refused these credentials."],
  [404, "There is no bucket of that name at this endpoint."],
]);

/** Amazon answers a signature for another region with a redirect or with 400, and names the right one in either. */
async function findRegion(reply: Response): Promise<string | undefined> {
  const named = reply.headers.get("x-amz-bucket-region");
  if (named || ![301, 307, 400].includes(reply.status)) return named ?? undefined;
  const refusal = await shortenRefusal(reply);
  return /<Region>([\w-]{1,50})<\/Region>/.exec(await refusal.text())?.[1];
}

/** Fails with a sentence for the user. Redirects are not followed. */
async function send(
  access: BucketAccess,
  method: "PUT" | "DELETE",
  name: string,
  body?: Buffer,
): Promise<void> {
  const { endpoint, bucket, region, accessKeyId, secretAccessKey, fetch: send } = access;
  const { url, headers } = await new AwsV4Signer({
    url: `${endpoint.replace(/(?<!\/)\/+$/, "")}/${bucket}/${name}`,
    method,
    service: "s3",
    ...(region && { region }),
    accessKeyId,
    secretAccessKey,
  }).sign();
  const patienceMs = TIMEOUT_MS + Math.ceil((body?.length ?? 0) / BYTES_PER_MS);
  const init = { method, headers, body: body ?? null, signal: AbortSignal.timeout(patienceMs) };
  const reply = await send(url, init).catch((cause) => {
    if (isCodedError(cause)) throw cause;
    throw new Error(`${url.host} could not be reached.`, { cause });
  });
  const { status } = reply;
  const rightRegion = status < 300 ? undefined : await findRegion(reply);
  if (!reply.bodyUsed) await reply.body?.cancel();
  if (rightRegion && rightRegion !== region)
    throw new Error(`The bucket lies in the region ${rightRegion}. Enter that one.`);
  if (status >= 300) throw new Error(REFUSALS.get(status) ?? `The bucket answered with status ${status}.`);
}

export const putObject = (access: BucketAccess, name: string, body: Buffer) =>
  send(access, "PUT", name, body);
export const deleteObject = (access: BucketAccess, name: string) => send(access, "DELETE", name);

/** Proves that the bucket takes what the service writes, and leaves nothing there. Answers the milliseconds. */
export async function tryBucket(access: BucketAccess): Promise<number> {
  const name = `corvane/connection-test-${randomUUID()}`;
  const started = performance.now();
  await putObject(access, name, Buffer.from("Corvane can write here."));
  await deleteObject(access, name);
  return Math.round(performance.now() - started);
}
