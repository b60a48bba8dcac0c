/** Puts and deletes objects in an S3-compatible bucket. */
import { randomUUID } from "node:crypto";
import { request as requestPlain } from "node:http";
import { request as requestSecure } from "node:https";
import { AwsV4Signer } from "aws4fetch";
import { publicLookup } from "#node/agents/publicPage.ts";
import { isLoopbackHost, isPrivateAddress } from "#node/privateAddress.ts";

const TIMEOUT_MS = 30_000;

export interface BucketAccess {
  readonly endpoint: string;
  readonly bucket: string;
  readonly region: string;
  readonly accessKeyId: string;
  readonly secretAccessKey: string;
  /** Only an administrator may lead the service into its own network. */
  readonly allowsPrivateAddress: boolean;
}

const REFUSALS = new Map([
  [403, "The bucket refused these credentials."],
  [404, "There is no bucket of that name at this endpoint."],
]);

/** A name is checked again when it is looked up, as it may lead elsewhere by then. */
export function isPrivateEndpoint(endpoint: string): boolean {
  const { hostname } = new URL(endpoint);
  return isLoopbackHost(hostname) || isPrivateAddress(hostname);
}

/** Fails with a sentence for the user. Redirects are not followed. */
async function send(
  access: BucketAccess,
  method: "PUT" | "DELETE",
  name: string,
  body?: Buffer,
): Promise<void> {
  const { endpoint, bucket, region, accessKeyId, secretAccessKey, allowsPrivateAddress } = access;
  if (!allowsPrivateAddress && isPrivateEndpoint(endpoint))
    throw new Error("The endpoint is a private address.");
  const { url, headers } = await new AwsV4Signer({
    url: `${endpoint.replace(/\/+$/, "")}/${bucket}/${name}`,
    method,
    service: "s3",
    ...(region && { region }),
    accessKeyId,
    secretAccessKey,
  }).sign();
  const status = await new Promise<number>((resolve, reject) => {
    const options = {
      method,
      headers: Object.fromEntries(headers),
      signal: AbortSignal.timeout(TIMEOUT_MS),
      // No pooled connection: it could be one that was opened without the check.
      ...(!allowsPrivateAddress && { lookup: publicLookup, agent: false }),
    };
    (url.protocol === "https:" ? requestSecure : requestPlain)(url.href, options, (reply) =>
      resolve(reply.resume().statusCode ?? 0),
    )
      .on("error", () => reject(new Error(`${url.host} could not be reached.`)))
      .end(body);
  });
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
