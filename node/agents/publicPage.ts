/** Reads pages and files of the public web. What lies in the user's own network is never asked. */
import { type LookupAddress, lookup } from "node:dns";
import { get as getPlain } from "node:http";
import { get as getSecure } from "node:https";
import { isIP, type LookupFunction } from "node:net";
import { refuseCommand } from "../commands.ts";
import { isPrivateAddress } from "../privateAddress.ts";
import { cutFeed, readableText } from "./readableText.ts";

const PAGE_CAP = 2 * 1024 * 1024;
const TEXT_MAX = 20_000;
const TIMEOUT_MS = 15_000;
const MAX_REDIRECTS = 3;
const READABLE_TYPE = /^text\/|xml|json/i;

/** Looked at where the connection is made: a name cannot lead elsewhere after its check. */
export const publicLookup: LookupFunction = (host, options, answer) => {
  lookup(host, { ...options, all: true }, (failure, found: LookupAddress[]) => {
    const [first] = found ?? [];
    if (failure || !first) return answer(failure ?? new Error("No address was found."), "", 0);
    if (found.some(({ address }) => isPrivateAddress(address)))
      return answer(new Error("The name leads into a private network."), "", 0);
    return options.all ? answer(null, found) : answer(null, first.address, first.family);
  });
};

interface Wanted {
  readonly accept: string;
  /** Of the content types; another one is refused. */
  readonly type: RegExp;
  readonly maxBytes: number;
  /** What is larger is of use when it is cut. */
  readonly mayBeCut: boolean;
  readonly timeoutMs: number;
}

const PAGE: Wanted = {
  accept: "text/html, application/xml, text/*",
  type: READABLE_TYPE,
  maxBytes: PAGE_CAP,
  mayBeCut: true,
  timeoutMs: TIMEOUT_MS,
};

interface Loaded {
  readonly bytes: Buffer;
  readonly movedTo?: string;
}

function load(url: URL, wanted: Wanted, signal: AbortSignal, resolveHost: LookupFunction): Promise<Loaded> {
  return new Promise((resolve, reject) => {
    const get = url.protocol === "https:" ? getSecure : getPlain;
    const options = { lookup: resolveHost, signal, headers: { accept: wanted.accept } };
    get(url, options, (response) => {
      const { statusCode = 0, headers } = response;
      const refuse = (reason: string) => {
        response.destroy();
        reject(new Error(reason));
      };
      if (statusCode >= 300 && statusCode < 400 && headers.location) {
        response.destroy();
        if (!URL.canParse(headers.location, url.href)) return reject(new Error("a redirect to no address"));
        return resolve({ bytes: Buffer.alloc(0), movedTo: new URL(headers.location, url).href });
      }
      if (statusCode !== 200) return refuse(`status ${statusCode}`);
      if (!wanted.type.test(headers["content-type"] ?? "text/")) return refuse("another kind of file");
      const pieces: Buffer[] = [];
      let size = 0;
      const finish = () => resolve({ bytes: Buffer.concat(pieces) });
      response.on("data", (piece: Buffer) => {
        pieces.push(piece);
        size += piece.length;
        if (size <= wanted.maxBytes) return;
        if (!wanted.mayBeCut) return refuse("too large");
        response.destroy();
        finish();
      });
      response.on("end", finish);
      response.on("error", reject);
    }).on("error", reject);
  });
}

interface PublicRequest {
  signal?: AbortSignal;
  resolveHost?: LookupFunction;
  onRequest?: (url: URL) => void;
}

async function loadPublic(
  address: string,
  wanted: Wanted,
  { signal, resolveHost = publicLookup, onRequest }: PublicRequest,
): Promise<Buffer> {
  const timeout = AbortSignal.timeout(wanted.timeoutMs);
  const ends = signal ? AbortSignal.any([signal, timeout]) : timeout;
  let next = address;
  for (let hops = 0; hops <= MAX_REDIRECTS; hops++) {
    const url = URL.canParse(next) ? new URL(next) : undefined;
    const host = url?.hostname.replace(/^\[|\]$/g, "") ?? "";
    if (!url || !/^https?:$/.test(url.protocol) || (isIP(host) && isPrivateAddress(host)))
      throw refuseCommand("PAGE_FORBIDDEN", "Only pages of the public web can be read.");
    onRequest?.(url);
    const { bytes, movedTo } = await load(url, wanted, ends, resolveHost).catch((failure) => {
      if (signal?.aborted) throw failure;
      throw refuseCommand("PAGE_UNAVAILABLE", `${url.host} could not be read.`);
    });
    if (!movedTo) return bytes;
    next = movedTo;
  }
  throw refuseCommand("PAGE_UNAVAILABLE", "The page moves on without end.");
}

/** The readable text of a page. */
export async function readPublicPage(
  address: string,
  {
    maxLength = TEXT_MAX,
    maxFeedEntries,
    ...request
  }: PublicRequest & { maxLength?: number; maxFeedEntries?: number } = {},
): Promise<string> {
  const markup = (await loadPublic(address, PAGE, request)).toString("utf8");
  return readableText(maxFeedEntries ? cutFeed(markup, maxFeedEntries) : markup, maxLength);
}

/** A PDF as it is; the caller reads it. Fails when it is larger than `maxBytes`. */
export const loadPublicPdf = (
  address: string,
  maxBytes: number,
  request: PublicRequest = {},
): Promise<Buffer> =>
  loadPublic(
    address,
    {
      accept: "application/pdf",
      // Many servers don't know the type of their files.
      type: /pdf|octet-stream|download|^text\/$/i,
      maxBytes,
      mayBeCut: false,
      timeoutMs: 4 * TIMEOUT_MS,
    },
    request,
  );
