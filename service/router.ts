/** Mounts routes: checks `access`, parses query and body, and turns a handler's result into the reply. */

import { randomInt } from "node:crypto";
import type { HttpBindings } from "@hono/node-server";
import { type Context, Hono, type MiddlewareHandler } from "hono";
import { every } from "hono/combine";
import {
  type Access,
  admitsApiKeys,
  maxBodyBytesOf,
  type RouteKey,
  splitRouteKey,
} from "#common/api/contract.ts";
import { createBodies, LARGE_BODY, openArrival, weighBody } from "./bodies.ts";
import type { ServiceContext } from "./context.ts";
import { isPublicOrigin } from "./deployment.ts";
import { NO_APPLICATION_KEY } from "./dialectErrors.ts";
import { forbidden, refuse } from "./errors.ts";
import { csrfGuard, limitBody, noStore, speakDialect } from "./guards.ts";
import { replyInTime } from "./lateReply.ts";
import { createLoopTurns } from "./loopTurns.ts";
import { parseInput } from "./requests.ts";
import type { Route } from "./routes.ts";
import { strangerOf } from "./sender.ts";
import { createAccessLog } from "./services/accessLog.ts";
import { createAccounts } from "./services/accounts.ts";
import { serveProgram } from "./services/auth/callingProgram.ts";
import { createPrograms } from "./services/auth/programs.ts";
import { createSessions, isApplicationKey } from "./services/auth/sessions.ts";
import { createSignIn } from "./services/auth/signIn.ts";
import { createByteRoom } from "./services/byteRoom.ts";
import { createDiskShares } from "./services/diskShares.ts";
import { createErasure } from "./services/erasure.ts";
import { createHeavyWork } from "./services/heavyWork/heavyWork.ts";
import { createOpenConnections } from "./services/openConnections.ts";
import { createRareLog } from "./services/rareLog.ts";
import { createRateLimits } from "./services/rateLimits.ts";
import { createRepeatedRequests } from "./services/repeatedRequests.ts";
import { createReplyWriter } from "./writeReply.ts";

export interface MountedEndpoint {
  readonly method: string;
  readonly path: string;
  readonly access: Access;
}

/** Sorts fixed words before parameters, so that `/keys/:vendor` can't swallow `/keys/migrate`. */
const specificityOf = (path: string) => path.replace(/\/(:?)[^/]*/g, (_, colon) => (colon ? "1" : "0"));

function listSpellings(routes: readonly Route[]) {
  const spellings = routes.flatMap((route) =>
    [route.key, ...(route.endpoint.alias ?? [])].map((key) => {
      const [method, path] = splitRouteKey(key);
      return { method, path, route };
    }),
  );
  const seen = new Set<string>();
  for (const { method, path } of spellings) {
    const shape = `${method} ${path.replace(/:\w+/g, ":")}`;
    if (seen.has(shape)) throw new Error(`${method} ${path} is declared twice.`);
    seen.add(shape);
  }
  return spellings
    .map((spelling) => ({ ...spelling, specificity: specificityOf(spelling.path) }))
    .sort((a, b) => a.specificity.localeCompare(b.specificity));
}

const notSignedIn = ({ endpoint: { dialect } }: Route) =>
  refuse(401, "unauthorized", dialect ? NO_APPLICATION_KEY : "Sign in first.");

/** A script that asks thousands of questions at once tries again by itself: each at another time, or all meet once more. */
const tooManyOpen = () =>
  refuse(
    429,
    "rate_limited",
    "Too many pages and programs of your account are connected at once. Close some of them.",
    { retry_after: randomInt(5, 50) },
  );

const tooMuchStored = () =>
  refuse(
    507,
    "disk_share_spent",
    "Nothing was saved: the service's disk is nearly full, and your account has filled most of it lately. Delete what you no longer need.",
  );

/** A list holds the thread for some milliseconds, and a large account's longest one on a slow computer for some dozens. */
const USUAL_HOLD_MS = 250;
const LONG_HOLD_MS = 1_000;

export function createRouter({ use, config, steadyNow: now }: ServiceContext, routes: readonly Route[]) {
  const [accounts, signIn, sessions] = [use(createAccounts), use(createSignIn), use(createSessions)];
  const [programs, accessLog] = [use(createPrograms), use(createAccessLog)];
  const [erasure, limits] = [use(createErasure), use(createRateLimits)];
  const [heavyWork, bodies, byteRoom] = [use(createHeavyWork), use(createBodies), use(createByteRoom)];
  const [connections, diskShares] = [use(createOpenConnections), use(createDiskShares)];
  const [turns, writeReply] = [use(createLoopTurns), use(createReplyWriter)];
  const [repeats, logRarely] = [use(createRepeatedRequests), use(createRareLog)];
  const app = new Hono<{ Bindings: Partial<HttpBindings> }>();
  const endpoints: MountedEndpoint[] = [];

  function requireAccess(c: Context, route: Route) {
    const { key, endpoint } = route;
    const { access, isForMembers } = endpoint;
    const session = access === "program" ? programs.requireSession(c) : signIn.sessionOf(c);
    if (!session) {
      if (access === "public" && !(isForMembers && isPublicOrigin(config.webOrigin))) return {};
      throw notSignedIn(route);
    }
    if (isApplicationKey(session) && !admitsApiKeys(key, endpoint))
      throw forbidden("An API key may not do that. Sign in instead.");
    const account = accounts.get(session.account_id);
    // The tabs of a browser share its cookies, and one may still show the account that was here before.
    const shownAccount = c.req.header("x-account-id");
    if (access !== "public" && shownAccount && shownAccount !== account.id)
      throw refuse(
        409,
        "another_account",
        "Another account is signed in here now. Reload the page to go on.",
      );
    if (access === "admin" && !accounts.isAdmin(account)) throw forbidden("Only administrators may do that.");
    if (access === "operator" && !accounts.isOperator(account))
      throw forbidden("Only operators may do that.");
    return { account, session };
  }

  /**
   * Whatever an account has made grow without a limit of its own: what holds up everybody is not asked for again and again,
   * and the log names it. Saving what is large may take longer than reading, and is refused later.
   */
  function limitHold<Result>(accountId: string, { key, endpoint }: Route, answer: () => Result): Result {
    if (endpoint.isHeavy) return limits.takeTime(accountId, answer);
    if (accountId === "") return answer();
    const started = now();
    const usualMs = key.startsWith("GET ") ? USUAL_HOLD_MS : LONG_HOLD_MS;
    try {
      return limits.takeTime(`${accountId} ${key}`, answer, usualMs);
    } finally {
      if (now() - started > LONG_HOLD_MS) logRarely(`${key} has held up everybody for longer than a second.`);
    }
  }

  /** A large body waits here before any of it is read. */
  async function serveInRoom(c: Context, route: Route, onArrived: () => void): Promise<Response> {
    const bytes = weighBody(c, route.endpoint);
    if (!(bytes >= LARGE_BODY)) return serve(c, route, onArrived);
    const caller: ReturnType<typeof requireAccess> = c.get("caller");
    const release = await byteRoom.enter(caller.account?.id ?? "", bytes, openArrival(c));
    try {
      return await serve(c, route, onArrived);
    } finally {
      release();
    }
  }

  async function serve(c: Context, route: Route, onArrived: () => void): Promise<Response> {
    const { key, endpoint, handle } = route;
    const caller: ReturnType<typeof requireAccess> = c.get("caller");
    const accountId = caller.account?.id ?? "";
    const parseBody = endpoint.body && (await bodies.receive(c, accountId, endpoint));
    onArrived();
    const user = accountId || strangerOf(c);
    await turns.take(user);
    // A body may take minutes to arrive. Whoever was signed out meanwhile must not make themselves a new key with it.
    if (endpoint.access !== "public" && caller.session && !sessions.isOpen(caller.session.id))
      throw notSignedIn(route);
    const request = turns.count(user, () => ({
      ...caller,
      params: c.req.param(),
      query: endpoint.query && parseInput(endpoint.query, c.req.query()),
      body: endpoint.body && parseInput(endpoint.body, parseBody?.()),
      signal: c.req.raw.signal,
      c,
    }));
    if (endpoint.isHeavy) {
      await heavyWork.readAhead(accountId, request.body);
      await turns.take(user);
    }
    const program = caller.session && programs.nameOf(caller.session);
    if (caller.account && program) accessLog.addProgram(caller.account.id, program);
    const noteAccess = () =>
      caller.account && accessLog.addRequest(caller.account.id, key as RouteKey, endpoint);
    // A look is written down before it happens, so that an export of the log ends with itself; a change once it has.
    if (c.req.method === "GET") noteAccess();
    const mayRepeat = c.req.method !== "POST" || endpoint.isIdempotent;
    const repeatKey = mayRepeat ? undefined : c.req.header("idempotency-key");
    const path = c.req.path.replace(/^\/api\//, "/");
    const answer = () =>
      repeats.answerOnce(accountId, repeatKey && `${path} ${repeatKey.slice(0, 64)}`, () =>
        serveProgram(program, () => handle(request)),
      );
    const result = await turns.count(user, () => limitHold(accountId, route, answer));
    if (c.req.method !== "GET") noteAccess();
    if (endpoint.erases || c.req.method === "DELETE") {
      repeats.forgetAnswers(accountId, path.split("/", 3).join("/"));
      await erasure.eraseDeleted();
    }
    return result instanceof Response ? result : writeReply(c, accountId, result as object);
  }

  const blockOtherSites = csrfGuard(config.desktopOrigins);
  for (const { method, path, route } of listSpellings(routes)) {
    const { access, acceptsOtherSites } = route.endpoint;
    const mayAdd = access !== "public" && method !== "GET" && method !== "DELETE";
    const admit: MiddlewareHandler = (c, next) => {
      const caller = requireAccess(c, route);
      c.set("caller", caller);
      const { outgoing } = c.env ?? {};
      const mayEndSession = method === "DELETE";
      if (caller.session && outgoing && !connections.hold(caller.session, outgoing, mayEndSession))
        throw tooManyOpen();
      if (mayAdd && caller.account && diskShares.isSpent(caller.account.id)) throw tooMuchStored();
      return next();
    };
    // Nothing of a stranger's body is read.
    const limit = limitBody(maxBodyBytesOf(route.endpoint));
    const speak = speakDialect(route.endpoint.dialect);
    const guards = acceptsOtherSites ? [admit, limit] : [blockOtherSites, admit, limit];
    // The web app puts /api in front of every path when it has no other address for the service.
    const pattern = path.replace(/\.\.\.$/, "{.+}");
    app.on(method, [pattern, `/api${pattern}`], every(speak, noStore), every(...guards), (c) => {
      let onArrived = () => {};
      const arrived = new Promise<void>((resolve) => {
        onArrived = resolve;
      });
      const reply = serveInRoom(c, route, onArrived);
      // Programs of the vendors' own wait for as long as a model takes.
      return route.endpoint.dialect ? reply : replyInTime(reply, arrived);
    });
    endpoints.push({ method, path, access });
  }
  return { app, endpoints };
}
