/// <reference types="vite/types/importMeta.d.ts" />
/** The service as one request handler: the endpoints of all areas, the operator's local page, the web app. */
import { randomUUID } from "node:crypto";
import { type Context, Hono, type MiddlewareHandler } from "hono";
import { cors } from "hono/cors";
import { TrieRouter } from "hono/router/trie-router";
import { ANSWERING_MODEL_HEADER } from "#common/api/gateway.ts";
import { type Database, emptyLog } from "#node/database.ts";
import { noteUse } from "#node/errors.ts";
import { createContext, type ServiceOptions } from "./context.ts";
import { isPublicOrigin } from "./deployment.ts";
import { describeFailure } from "./dialectErrors.ts";
import { notFound } from "./errors.ts";
import { explainFailure, isDamaged } from "./explainFailure.ts";
import {
  csrfGuard,
  dialectOf,
  guessDialect,
  limitBody,
  requireOwnHost,
  securityHeaders,
  speakDialect,
} from "./guards.ts";
import { createLocalPage } from "./localPage.ts";
import { createRouter } from "./router.ts";
import type { CreateRoutes } from "./routes.ts";
import { describeDamage } from "./serviceData.ts";
import { createAccounts } from "./services/accounts.ts";
import { createFirstAccount } from "./services/auth/firstAccount.ts";
import { createSignIn } from "./services/auth/signIn.ts";
import { createRareLog } from "./services/rareLog.ts";
import { createSockets } from "./services/sockets.ts";
import { createWebApp, readContentHosts } from "./webApp.ts";

const areas = import.meta.glob<CreateRoutes>("./areas/**/routes.ts", { eager: true, import: "default" });

const PROGRAM_ADDRESSES =
  "Programs ask models at /v1/chat/completions, /v1/responses, /v1/embeddings, /v1/messages and /v1beta/models.";

/** Request forms take a token and no cookie, so pages of any site may read their answers. */
const OPEN_TO_ANY_ORIGIN = /^(?:\/api)?\/v1\/work-management\/intake\//;

/** Of a longer one, a program's user had better read at once. */
const LONGEST_PAUSE_S = 60;

/** What packages read of a reply beside its body. */
const PROGRAM_HEADERS = [
  ...["request-id", "x-request-id", "retry-after", "retry-after-ms", "x-should-retry"],
  ANSWERING_MODEL_HEADER,
];
/** Where the programs of model vendors ask, also those that run in a page. Browsers send no cookie along. */
const FOR_PROGRAMS =
  /^(?:\/api)?\/v1(?:beta\/models|\/(?:chat\/completions|responses|embeddings|messages|models))(?:\/|$)/;

export type Cloud = ReturnType<typeof createCloud>;

export function createCloud(options: ServiceOptions) {
  const { context, close } = createContext(options);
  const { config, log, use } = context;
  // The accounts' table comes first: every other one refers to it.
  use(createAccounts);
  const router = createRouter(
    context,
    Object.values(areas).flatMap((createRoutes) => createRoutes(context)),
  );
  // Its mails open accounts.
  const localPage = isPublicOrigin(config.webOrigin) ? undefined : use(createLocalPage);
  // Every migration has run. Until the log is written back, the files keep the clear text of what one has encrypted.
  // On a full disk that waits: people can go on reading.
  noteUse(() => emptyLog(context.db));
  // Hono's default first tries a router that cannot tell these paths apart.
  const app = new Hono({ router: new TrieRouter() });

  const logRarely = use(createRareLog);
  app.onError((failure, c) => {
    c.header("X-Request-Id", randomUUID());
    const refusal = explainFailure(failure);
    if (isDamaged(failure)) log(describeDamage(context.db.name));
    if (refusal.code === "disk_full")
      logRarely(`The disk that holds ${context.db.name} is full, so nothing is saved. Make room on it.`);
    if (refusal.status === 500) log(`${c.req.method} ${c.req.routePath} failed: ${failure.stack}`);
    // Vendors' packages wait for so long, whatever it says, and then try again by themselves.
    const { retry_after: pause } = refusal.fields;
    if (typeof pause === "number" && pause <= LONGEST_PAUSE_S) c.header("Retry-After", String(pause));
    const dialect = dialectOf(c);
    return c.json(
      dialect
        ? describeFailure(dialect, refusal)
        : { error: refusal.code, message: refusal.message, ...refusal.fields },
      refusal.status,
    );
  });

  const corsForDesktop = cors({
    origin: (origin) => (config.desktopOrigins.includes(origin) ? origin : null),
    credentials: true,
    allowHeaders: ["Content-Type", "Idempotency-Key", "X-DW-Privacy-Mode", "X-Workspace-Id"],
    allowMethods: ["GET", "POST", "PUT", "PATCH", "DELETE"],
    exposeHeaders: [
      "X-Request-Id",
      "X-DW-Mode-Warnings",
      "X-Finops-Hash",
      "X-Audit-Hash",
      "X-Audit-Total",
      "X-Audit-Chain-Root",
      "Content-Disposition",
    ],
  });
  const corsForAnybody = cors({
    allowHeaders: ["Content-Type", "Idempotency-Key", "X-Intake-Token"],
    allowMethods: ["GET", "POST"],
  });
  // Packages send headers of their own, which the answer to a preflight repeats.
  const corsForPrograms = cors({ allowMethods: ["GET", "POST"], exposeHeaders: PROGRAM_HEADERS });
  function chooseCors({ req }: Context): MiddlewareHandler {
    if (OPEN_TO_ANY_ORIGIN.test(req.path)) return corsForAnybody;
    const isOurs = config.desktopOrigins.includes(req.header("origin") ?? "");
    return FOR_PROGRAMS.test(req.path) && !isOurs ? corsForPrograms : corsForDesktop;
  }
  app.use(
    requireOwnHost(config.webOrigin),
    securityHeaders(readContentHosts(config), config.webOrigin),
    (c, next) => chooseCors(c)(c, next),
  );
  app.route("/", router.app);
  if (localPage) {
    app.use("/local/*", csrfGuard([]), limitBody(64 * 1_024));
    app.route("/local", localPage.app);
  }
  // Where programs ask, a bare "not_found" would be all that their packages show.
  for (const prefix of ["/v1/*", "/v1beta/*", "/upload/v1beta/*"])
    app.all(prefix, (c, next) => {
      if (!use(createSignIn).isProgram(c)) return next();
      return speakDialect(prefix === "/v1/*" ? guessDialect(c) : "google")(c, async () => {
        throw notFound(`${c.req.method} ${c.req.path} is not offered here. ${PROGRAM_ADDRESSES}`);
      });
    });
  for (const prefix of ["/api/*", "/v1/*"])
    app.all(prefix, () => {
      throw notFound();
    });
  app.route("/", use(createWebApp));

  return {
    fetch: app.fetch,
    request: app.request,
    upgrade: use(createSockets).upgrade,
    endpoints: router.endpoints,
    localPath: localPage?.path,
    /** Where the first account is made, when only the operator may do that. */
    firstAccountPath: use(createFirstAccount).findPath(),
    db: options.db as Database,
    use,
    /** Ends timers, runs and streams. The caller closes the database afterwards. */
    close,
  };
}
