/** Middleware that decides from where the service may be called. */
import type { Context, MiddlewareHandler } from "hono";
import type { WireDialect } from "#common/api/contract.ts";
import { isOwnHost, isPublicOrigin } from "./deployment.ts";
import { refuse } from "./errors.ts";

/** Lets a refusal by any later guard or handler have the form of the vendor that the endpoint stands in for. */
export const speakDialect =
  (dialect: WireDialect | undefined): MiddlewareHandler =>
  (c, next) => {
    c.set("dialect", dialect);
    return next();
  };

/** For the addresses that the packages of several vendors ask. */
export const guessDialect = (c: Context): WireDialect =>
  c.req.header("anthropic-version") ? "anthropic" : "openai";

export const dialectOf = (c: Context): WireDialect | undefined => c.get("dialect");

export const requireOwnHost =
  (webOrigin: string): MiddlewareHandler =>
  async (c, next) => {
    if (!isOwnHost(new URL(c.req.url).hostname, webOrigin))
      throw refuse(
        421,
        "wrong_host",
        isPublicOrigin(webOrigin)
          ? `This service answers at ${webOrigin} only.`
          : "This service answers on this computer only.",
      );
    return next();
  };

/** Other hosts that a page of the web app needs: `fetch` for what it asks, `script` for what it runs, `frame` for what it shows. */
export interface ContentHosts {
  readonly fetch: readonly string[];
  readonly script: readonly string[];
  readonly frame: readonly string[];
}

/** What a page may load. The web app holds an account's keys and draws other people's texts. */
const contentPolicy = ({ fetch, script, frame }: ContentHosts): string =>
  [
    ["default-src 'self'"],
    ["script-src 'self' 'wasm-unsafe-eval'", ...script],
    ["worker-src 'self' blob:"],
    ["style-src 'self' 'unsafe-inline'"],
    ["img-src 'self' data: blob:", ...script],
    // The room canvas's library also names its fonts' public copies. Browsers load those only if the site's own fail.
    ["font-src 'self' data: https://esm.sh/@excalidraw/"],
    // The runtime on the visitor's own computer takes sign-ins and imports.
    ["connect-src 'self' data: blob: http://127.0.0.1:*", ...fetch, ...script],
    ["frame-src 'self'", ...frame],
    ["object-src 'none'"],
    ["base-uri 'none'"],
    ["frame-ancestors 'none'"],
  ]
    .map((sources) => sources.join(" "))
    .join("; ");

export function securityHeaders(hosts: ContentHosts, webOrigin: string): MiddlewareHandler {
  const policy = contentPolicy(hosts);
  return async (c, next) => {
    await next();
    c.header("X-Content-Type-Options", "nosniff");
    // From the first visit on, browsers ask under this name over TLS alone.
    if (isPublicOrigin(webOrigin)) c.header("Strict-Transport-Security", "max-age=31536000");
    c.header("Referrer-Policy", "no-referrer");
    // Else the name of a link in an answer is looked up as soon as it is shown, and a made-up name can carry words out.
    c.header("X-DNS-Prefetch-Control", "off");
    c.header("Content-Security-Policy", policy);
    // A proxy would hold a stream back until its buffer is full.
    if (/^(?:text\/event-stream|application\/x-ndjson)/.test(c.res.headers.get("content-type") ?? ""))
      c.header("X-Accel-Buffering", "no");
  };
}

/** Whether a browser made the request for a page of somebody else's. A GET may come without `Origin`. */
export function isFromOtherSite(c: Context, trustedOrigins: readonly string[]): boolean {
  const [origin, site] = [c.req.header("origin"), c.req.header("sec-fetch-site")];
  if (site === "same-origin") return false;
  if (origin === undefined) return site === "cross-site" || site === "same-site";
  // Behind a proxy that ends TLS the request has lost its scheme.
  const isSameHost = URL.canParse(origin) && new URL(origin).host === new URL(c.req.url).host;
  return !isSameHost && !trustedOrigins.includes(origin);
}

/** Blocks cross-site request forgery: browsers also send the session's cookies with other sites' requests. */
export const csrfGuard =
  (trustedOrigins: readonly string[]): MiddlewareHandler =>
  async (c, next) => {
    // A program may run in a page, as a browser's extension does. Without a cookie only its own key lets it in.
    if (dialectOf(c) && c.req.header("cookie") === undefined) return next();
    if (!["GET", "HEAD"].includes(c.req.method) && isFromOtherSite(c, trustedOrigins))
      throw refuse(403, "wrong_origin", "This page may not use the service.");
    return next();
  };

/** Replies hold an account's data, of which a browser would keep copies on the disk. */
export const noStore: MiddlewareHandler = async (c, next) => {
  await next();
  if (c.req.method === "GET") c.header("Cache-Control", "no-store");
};

export function limitBody(maxSize: number): MiddlewareHandler {
  const tooLarge = () => refuse(413, "too_large", "That is too large to send.");
  async function* passAllowed(body: ReadableStream<Uint8Array>) {
    let size = 0;
    for await (const piece of body) {
      size += piece.length;
      if (size > maxSize) throw tooLarge();
      yield piece;
    }
  }
  return async (c, next) => {
    const length = c.req.header("content-length");
    if (length === undefined || c.req.header("transfer-encoding")) {
      const { body } = c.req.raw;
      if (body)
        c.req.raw = new Request(c.req.raw, { body: ReadableStream.from(passAllowed(body)), duplex: "half" });
      // What is left of a refused one must not stand before the connection's next request.
      if (c.req.header("transfer-encoding")) c.header("Connection", "close");
      return next();
    }
    // Whoever begins to read a body must end it, or the next request on the connection gets no answer. Behind a proxy
    // that one is somebody else's.
    if (Number(length) > maxSize) throw tooLarge();
    return next();
  };
}
