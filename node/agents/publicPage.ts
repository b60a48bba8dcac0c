/** The readable text of a page on the public web. What lies in the user's own network is never asked. */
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

interface Page {
  readonly markup: string;
  readonly movedTo?: string;
}

function load(url: URL, signal: AbortSignal, resolveHost: LookupFunction): Promise<Page> {
  return new Promise((resolve, reject) => {
    const get = url.protocol === "https:" ? getSecure : getPlain;
    const options = {
      lookup: resolveHost,
      signal,
      headers: { accept: "text/html, application/xml, text/*" },
    };
    get(url, options, (response) => {
      const { statusCode = 0, headers } = response;
      if (statusCode >= 300 && statusCode < 400 && headers.location) {
        response.destroy();
        if (!URL.canParse(headers.location, url.href)) return reject(new Error("a redirect to no address"));
        return resolve({ markup: "", movedTo: new URL(headers.location, url).href });
      }
      if (statusCode !== 200) {
        response.destroy();
        return reject(new Error(`status ${statusCode}`));
      }
      if (!READABLE_TYPE.test(headers["content-type"] ?? "text/")) {
        response.destroy();
        return reject(new Error("not text"));
      }
      const pieces: Buffer[] = [];
      let bytes = 0;
      const finish = () => resolve({ markup: Buffer.concat(pieces).toString("utf8") });
      response.on("data", (piece: Buffer) => {
        pieces.push(piece);
        bytes += piece.length;
        if (bytes > PAGE_CAP) {
          response.destroy();
          finish();
        }
      });
      response.on("end", finish);
      response.on("error", reject);
    }).on("error", reject);
  });
}

export async function readPublicPage(
  address: string,
  {
    signal,
    resolveHost = publicLookup,
    onRequest,
    maxLength = TEXT_MAX,
    maxFeedEntries,
  }: {
    signal?: AbortSignal;
    resolveHost?: LookupFunction;
    onRequest?: (url: URL) => void;
    maxLength?: number;
    maxFeedEntries?: number;
  } = {},
): Promise<string> {
  const timeout = AbortSignal.timeout(TIMEOUT_MS);
  const ends = signal ? AbortSignal.any([signal, timeout]) : timeout;
  let next = address;
  for (let hops = 0; hops <= MAX_REDIRECTS; hops++) {
    const url = URL.canParse(next) ? new URL(next) : undefined;
    const host = url?.hostname.replace(/^\[|\]$/g, "") ?? "";
    if (!url || !/^https?:$/.test(url.protocol) || (isIP(host) && isPrivateAddress(host)))
      throw refuseCommand("PAGE_FORBIDDEN", "Only pages of the public web can be read.");
    onRequest?.(url);
    const page = await load(url, ends, resolveHost).catch((failure) => {
      if (signal?.aborted) throw failure;
      throw refuseCommand("PAGE_UNAVAILABLE", `${url.host} could not be read.`);
    });
    if (!page.movedTo)
      return readableText(maxFeedEntries ? cutFeed(page.markup, maxFeedEntries) : page.markup, maxLength);
    next = page.movedTo;
  }
  throw refuseCommand("PAGE_UNAVAILABLE", "The page moves on without end.");
}
