/**
 * The two ways to other servers, and the only ones that `service/` and `node/` have: the linter refuses all others there.
 * `fetchKnown` asks addresses that stand in the code or in the operator's settings. An address that a user has named
 * could lead into the network where the program runs, and takes `createNamedFetch`.
 */
import type { LookupAddress } from "node:dns";
import { Resolver } from "node:dns/promises";
import { type IncomingMessage, request as requestPlain } from "node:http";
import { request as requestSecure } from "node:https";
import type { LookupFunction } from "node:net";
import { networkInterfaces } from "node:os";
import { pipeline, type Readable } from "node:stream";
import { constants, createBrotliDecompress, createGunzip, createInflate } from "node:zlib";
import { CodedError } from "./errors.ts";
import { isLoopbackHost, isPrivateAddress } from "./privateAddress.ts";

export type Fetch = typeof fetch;

export const fetchKnown: Fetch = (...request) => globalThis.fetch(...request);

/**
 * Node's own `fetch` gives up when no header or no next piece has come for five minutes, which a model that thinks or
 * reads a long text may take. Such a request ends with its signal.
 */
export async function withoutHurry(
  init: RequestInit & { readonly signal: AbortSignal },
): Promise<RequestInit> {
  // Loading the package takes a moment, and the programs' start is not to wait for it.
  patientAgent ??= import("undici").then(({ Agent }) => new Agent({ headersTimeout: 0, bodyTimeout: 0 }));
  return { ...init, dispatcher: await patientAgent } as RequestInit;
}

let patientAgent: Promise<unknown> | undefined;

const WEB_PORTS = ["", "80", "443"];

/** The computer's own public address passes its firewall by: only its web sites are open to everybody. */
const isInnerAddress = (address: string, port: string): boolean =>
  isPrivateAddress(address) ||
  (!WEB_PORTS.includes(port) &&
    Object.values(networkInterfaces()).some((all) => all?.some((own) => own.address === address)));

const hostOf = ({ hostname }: URL) => hostname.replace(/^\[|\]$/g, "");

/** Whether the address itself lies inside, whatever a name may lead to. */
export const isInnerHost = (url: URL): boolean =>
  isLoopbackHost(url.hostname) || isInnerAddress(hostOf(url), url.port);

/** Says the same of an unknown name and of one that leads inside: nobody learns which names the network has. */
const refuseHost = (host: string) =>
  new CodedError("ADDRESS_FORBIDDEN", `${host} has no address in the public web.`);

/**
 * Asks the name servers itself. The system's lookup takes two names at a time for the whole program, so those of a slow
 * server would keep everybody else's questions from their vendors.
 */
async function findAddresses(host: string): Promise<LookupAddress[]> {
  // A new one knows the network in which the computer is now.
  const resolver = new Resolver({ timeout: 3_000, tries: 2 });
  const list = (family: 4 | 6, asked: Promise<string[]>) =>
    asked.then(
      (addresses) => addresses.map((address) => ({ address, family })),
      () => [],
    );
  return (await Promise.all([list(4, resolver.resolve4(host)), list(6, resolver.resolve6(host))])).flat();
}

/** Looks where the connection is made, so that a name can't lead elsewhere after its check. */
const createPublicLookup =
  (port: string): LookupFunction =>
  (host, options, answer) => {
    void findAddresses(host).then((found) => {
      const [first] = found;
      if (!first || found.some(({ address }) => isInnerAddress(address, port)))
        return answer(refuseHost(host), "", 0);
      return options.all ? answer(null, found) : answer(null, first.address, first.family);
    });
  };

interface NamedFetchOptions {
  /** Whom the operator trusts in the program's own network. */
  readonly allowsInner?: (url: URL) => boolean;
  /** In place of the lookup with its check, for tests. */
  readonly resolveHost?: LookupFunction;
  /** A certificate to trust besides the usual ones, for tests. */
  readonly ca?: string;
}

/** Node's own errors carry codes that would pass for ours. */
const fail = (cause: unknown): never => {
  if (cause instanceof CodedError) throw cause;
  throw new TypeError("The connection failed.", { cause });
};

const WITHOUT_BODY = [204, 205, 304];

/** Wikipedia and many others refuse a program that doesn't say what it is. */
const USER_AGENT = "Mozilla/5.0 (compatible; Corvane)";

/** What has come so far is given out at once, as a stream of events needs it. */
const FLUSH = { flush: constants.Z_SYNC_FLUSH, finishFlush: constants.Z_SYNC_FLUSH };
const BROTLI_FLUSH = {
  flush: constants.BROTLI_OPERATION_FLUSH,
  finishFlush: constants.BROTLI_OPERATION_FLUSH,
};
const DECOMPRESSORS = new Map([
  ["gzip", () => createGunzip(FLUSH)],
  ["x-gzip", () => createGunzip(FLUSH)],
  ["deflate", () => createInflate(FLUSH)],
  ["br", () => createBrotliDecompress(BROTLI_FLUSH)],
]);

/** Nobody is asked for it, but what a server keeps compressed comes so. */
function decompress(reply: IncomingMessage): Readable {
  const decompressor = DECOMPRESSORS.get(reply.headers["content-encoding"]?.toLowerCase() ?? "")?.();
  // Whoever reads it hears of a failure.
  return decompressor ? pipeline(reply, decompressor, () => {}) : reply;
}

const MB = 1_024 * 1_024;
const [LARGEST_REPLY, LARGEST_TOGETHER] = [64 * MB, 256 * MB];
/** How much has come of the replies that are being read. */
const received = new Map<Readable, number>();

/** A server that somebody has named may send without end, and whoever reads its reply keeps all of it in the memory. */
function countPiece(content: Readable, bytes: number): void {
  if (content.closed) return;
  received.set(content, (received.get(content) ?? 0) + bytes);
  let [largest, most, total] = [content, 0, 0];
  for (const [one, size] of received) {
    total += size;
    if (size > most) [largest, most] = [one, size];
  }
  if (most > LARGEST_REPLY || total > LARGEST_TOGETHER) largest.destroy(new Error("The reply is too long."));
}

function toResponse(reply: IncomingMessage): Response {
  const { statusCode: status = 0, statusMessage: statusText = "" } = reply;
  const headers = new Headers();
  for (const [name, values = []] of Object.entries(reply.headersDistinct))
    for (const value of values) headers.append(name, value);
  if (WITHOUT_BODY.includes(status)) {
    reply.resume();
    return new Response(null, { status, statusText, headers });
  }
  const content = decompress(reply);
  content.once("close", () => received.delete(content));
  const pieces = content[Symbol.asyncIterator]();
  const body = new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        const { done, value } = await pieces.next().catch(fail);
        if (done) return controller.close();
        countPiece(content, value.length);
        controller.enqueue(value);
      },
      cancel: () => void content.destroy(),
    },
    { highWaterMark: 0 },
  );
  return new Response(body, { status, statusText, headers });
}

/**
 * A `fetch` that reaches only the public web, but for what `allowsInner` lets pass. Each request has a connection of its
 * own, since an open one may have been made without the check. Redirects are answered, never followed. Whoever doesn't
 * read the body cancels it.
 */
export function createNamedFetch({
  allowsInner = () => false,
  resolveHost,
  ca,
}: NamedFetchOptions = {}): Fetch {
  return async (address, init = {}) => {
    const url = new URL(String(address));
    const isAllowed = allowsInner(url);
    if (!isAllowed && isInnerHost(url)) throw refuseHost(url.host);
    const body = init.body ? Buffer.from(await new Response(init.body).arrayBuffer()) : undefined;
    const options = {
      method: init.method ?? "GET",
      headers: { "user-agent": USER_AGENT, ...Object.fromEntries(new Headers(init.headers)) },
      agent: false,
      ...(init.signal && { signal: init.signal }),
      ...(!isAllowed && { lookup: resolveHost ?? createPublicLookup(url.port) }),
      ...(ca && { ca }),
    };
    return new Promise<Response>((resolve, reject) => {
      (url.protocol === "https:" ? requestSecure : requestPlain)(url, options, (reply) => {
        try {
          resolve(toResponse(reply));
        } catch (failure) {
          reply.destroy();
          reject(failure);
        }
      })
        .on("error", reject)
        .end(body);
    }).catch(fail);
  };
}

/** For what is asked in somebody's name without them: no setting opens the program's own network to it. */
export const fetchPublic = createNamedFetch();
