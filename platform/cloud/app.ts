/// <reference types="vite/types/importMeta.d.ts" />
/** The service as one request handler: who may call it from where, the families of endpoints, the web app. */
import { randomUUID } from "node:crypto";
import { type Context, Hono, type MiddlewareHandler } from "hono";
import { bodyLimit } from "hono/body-limit";
import { cors } from "hono/cors";
import { createMiddleware } from "hono/factory";
import { CodedError } from "../../core/shared/errors.ts";
import { isLoopbackHost } from "../../core/shared/privateAddress.ts";
import { userOf } from "./accounts.ts";
import { type CreateFamily, type Family, Refusal, refuse, type SignedIn } from "./family.ts";
import { createLocalPage } from "./localPage.ts";
import { createServices, type ServiceOptions } from "./services.ts";
import { createWebApp } from "./webApp.ts";

const families = import.meta.glob<{ default: CreateFamily }>(["./routes/*.ts", "!./routes/*.test.ts"], {
  eager: true,
});

const LARGEST_BODY = 32 * 1_024 * 1_024;

/** What is shared with the daemon refuses with a code alone. */
const STATUS_OF: Record<string, 403 | 404> = { FORBIDDEN: 403, NOT_FOUND: 404 };

export interface Endpoint {
  readonly method: string;
  readonly path: string;
  readonly needsSession: boolean;
}

export function createCloud(options: ServiceOptions) {
  const services = createServices(options);
  const { desktopOrigins, webOrigin, accounts, signIn, log } = services;
  const app = new Hono();
  const endpoints: Endpoint[] = [];

  app.onError((failure, c) => {
    c.header("X-Request-Id", randomUUID());
    if (failure instanceof Refusal)
      return c.json({ error: failure.code, message: failure.message, ...failure.fields }, failure.status);
    if (failure instanceof CodedError)
      return c.json({ error: failure.code, message: failure.message }, STATUS_OF[failure.code] ?? 400);
    log(`${c.req.method} ${c.req.routePath} failed: ${failure.stack}`);
    return c.json({ error: "internal_error", message: "Something went wrong. Please try again." }, 500);
  });
  const notFound = () => {
    throw refuse(404, "not_found", "Not found.");
  };

  /** A name that somebody else has pointed to this computer would make their page the service's own. */
  const onlyByOwnName: MiddlewareHandler = async (c, next) => {
    const { hostname } = new URL(c.req.url);
    if (!isLoopbackHost(hostname))
      throw refuse(421, "wrong_host", "This service answers on this computer only.");
    c.header("X-Content-Type-Options", "nosniff");
    c.header("Referrer-Policy", "no-referrer");
    return next();
  };

  /** Browsers send the session's cookies along with what other sites ask for, too. */
  const onlyFromOwnPages: MiddlewareHandler = async (c, next) => {
    const origin = c.req.header("origin");
    const isOwn =
      origin === undefined ||
      c.req.header("sec-fetch-site") === "same-origin" ||
      origin === new URL(c.req.url).origin ||
      desktopOrigins.includes(origin);
    if (!isOwn && !["GET", "HEAD"].includes(c.req.method))
      throw refuse(403, "wrong_origin", "This page may not use the service.");
    return next();
  };

  /** What a browser asks for is an account's own; it would keep copies on the disk. */
  const keptNowhere: MiddlewareHandler = async (c, next) => {
    if (c.req.method === "GET") c.header("Cache-Control", "no-store");
    return next();
  };

  const withSession = createMiddleware<SignedIn>(async (c, next) => {
    const session = signIn.sessionOf(c);
    if (!session) throw refuse(401, "unauthorized", "Sign in first.");
    c.set("session", session);
    c.set("account", accounts.get(session.account_id));
    return next();
  });

  /** The web app puts /api in front of every path when it has no other address for the service. */
  function mount(family: Hono | Hono<SignedIn> | undefined, needsSession: boolean): void {
    for (const { method, path, handler } of family?.routes ?? []) {
      const guards = needsSession ? [keptNowhere, withSession as MiddlewareHandler] : [keptNowhere];
      app.on(method, [path, `/api${path}`], ...guards, handler);
      endpoints.push({ method, path, needsSession });
    }
  }

  app.use(onlyByOwnName);
  app.use(
    cors({
      origin: (origin) => (desktopOrigins.includes(origin) ? origin : null),
      credentials: true,
      allowHeaders: ["Content-Type", "X-DW-Privacy-Mode"],
      allowMethods: ["GET", "POST", "PUT", "PATCH", "DELETE"],
      exposeHeaders: ["X-Request-Id", "X-DW-Mode-Warnings"],
    }),
    onlyFromOwnPages,
    bodyLimit({
      maxSize: LARGEST_BODY,
      onError: () => {
        throw refuse(413, "too_large", "That is too large to send.");
      },
    }),
  );

  const made: Family[] = Object.values(families).map(({ default: create }) => create(services));
  for (const { open, signedIn } of made) {
    mount(open, false);
    mount(signedIn, true);
  }
  const wholeAccount = new Hono<SignedIn>();
  wholeAccount.get("/v1/auth/export", (c) => {
    const { account } = c.var;
    return c.json({
      exported_at: new Date(services.now()).toISOString(),
      account: userOf(account),
      records: services.records.exportOf(account.id),
      ...Object.assign({}, ...made.map((family) => family.exportOf?.(account))),
    });
  });
  mount(wholeAccount, true);

  const localPage = createLocalPage(services);
  app.route("/local", localPage.app);
  app.all("/api/*", notFound);
  app.all("/v1/*", notFound);

  /** One name for the web app, or people would have to sign in once for each. */
  app.get("*", async (c: Context, next) => {
    const { hostname, pathname, search } = new URL(c.req.url);
    const isPage = c.req.header("sec-fetch-dest") === "document" && pathname !== "/auth/local";
    return isPage && hostname === "localhost" && !webOrigin.includes("//localhost")
      ? c.redirect(webOrigin + pathname + search, 307)
      : next();
  });
  app.route("/", createWebApp(options.webFolder));

  return { fetch: app.fetch, request: app.request, endpoints, services, localPath: localPage.path };
}
