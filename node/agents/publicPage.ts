/** Reads pages and files of the public web. What lies in the user's own network is never asked. */
import { decodePage } from "#common/decodeText.ts";
import { refuseCommand } from "../commands.ts";
import { CodedError } from "../errors.ts";
import { type Fetch, fetchPublic, isInnerHost } from "../wayOut.ts";
import { cutFeed, readableText } from "./readableText.ts";

const PAGE_CAP = 2 * 1024 * 1024;
const TEXT_MAX = 20_000;
const TIMEOUT_MS = 15_000;
const MAX_REDIRECTS = 3;
/** Word's and Excel's files are "openxmlformats", and no text. */
const READABLE_TYPE = /^text\/|(?<!open)xml|json/i;
/** Such as CSV. In it a "<" is one, unless it is a page or a feed whose server doesn't know better. */
const PLAIN_TYPE = /^text\/(?!html|xml|$)/i;

const IS_PDF = "a PDF";
/** Whether a page could not be read because a PDF stands in its place. */
export const isForPdf = (failure: unknown): boolean =>
  failure instanceof Error && failure.cause instanceof Error && failure.cause.message === IS_PDF;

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
  readonly contentType: string;
  readonly isCut: boolean;
  readonly movedTo?: string;
}

async function load(url: URL, wanted: Wanted, signal: AbortSignal, send: Fetch): Promise<Loaded> {
  const response = await send(url, { signal, headers: { accept: wanted.accept } });
  const { status, headers, body } = response;
  const refuse = async (reason: string) => {
    await body?.cancel();
    return new Error(reason);
  };
  const location = headers.get("location");
  if (status >= 300 && status < 400 && location) {
    if (!URL.canParse(location, url.href)) throw await refuse("a redirect to no address");
    await body?.cancel();
    return { bytes: Buffer.alloc(0), contentType: "", isCut: false, movedTo: new URL(location, url).href };
  }
  if (status !== 200 || !body) throw await refuse(`status ${status}`);
  const contentType = headers.get("content-type") ?? "text/";
  if (!wanted.type.test(contentType))
    throw await refuse(/\bpdf\b/i.test(contentType) ? IS_PDF : "another kind of file");
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of body) {
    pieces.push(piece);
    size += piece.length;
    if (size <= wanted.maxBytes) continue;
    if (!wanted.mayBeCut) throw new Error("too large");
    break;
  }
  return { bytes: Buffer.concat(pieces), contentType, isCut: size > wanted.maxBytes };
}

interface PublicRequest {
  signal?: AbortSignal;
  fetch?: Fetch;
  onRequest?: (url: URL) => void;
}

async function loadPublic(
  address: string,
  wanted: Wanted,
  { signal, fetch: send = fetchPublic, onRequest }: PublicRequest,
): Promise<Loaded> {
  const timeout = AbortSignal.timeout(wanted.timeoutMs);
  const ends = signal ? AbortSignal.any([signal, timeout]) : timeout;
  let next = address;
  for (let hops = 0; hops <= MAX_REDIRECTS; hops++) {
    const url = URL.canParse(next) ? new URL(next) : undefined;
    if (!url || !/^https?:$/.test(url.protocol) || isInnerHost(url))
      throw refuseCommand("PAGE_FORBIDDEN", "Only pages of the public web can be read.");
    onRequest?.(url);
    const loaded = await load(url, wanted, ends, send).catch((failure) => {
      if (signal?.aborted) throw failure;
      throw new CodedError("PAGE_UNAVAILABLE", `${url.host} could not be read.`, { cause: failure });
    });
    if (!loaded.movedTo) return loaded;
    next = loaded.movedTo;
  }
  throw refuseCommand("PAGE_UNAVAILABLE", `${new URL(address).host} moves on without end.`);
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
  const { bytes, contentType, isCut } = await loadPublic(address, PAGE, request);
  const markup = decodePage(bytes, contentType, isCut);
  if (PLAIN_TYPE.test(contentType) && !/^\s*</.test(markup))
    return markup.replace(/\r\n?/g, "\n").slice(0, maxLength).toWellFormed();
  return readableText(maxFeedEntries ? cutFeed(markup, maxFeedEntries) : markup, maxLength);
}

/** A PDF as it is; the caller reads it. Fails when it is larger than `maxBytes`. */
export async function loadPublicPdf(address: string, maxBytes: number): Promise<Buffer> {
  const wanted = {
    accept: "application/pdf",
    // Many servers don't know the type of their files.
    type: /pdf|octet-stream|download|^text\/$/i,
    maxBytes,
    mayBeCut: false,
    timeoutMs: 4 * TIMEOUT_MS,
  };
  return (await loadPublic(address, wanted, {})).bytes;
}
