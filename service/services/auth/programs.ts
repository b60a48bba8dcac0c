/**
 * The sign-in for programs, which is OAuth: a program registers, sends the user to a page that names what it asks for,
 * and exchanges the code that it gets back for tokens. The user sees and ends its access among the API keys.
 */
import { createHash, randomUUID } from "node:crypto";
import type { Context } from "hono";
import { type AccessQuestion, type AccessRequest, MEMORY_RIGHTS, type MemoryRight } from "#common/api/mcp.ts";
import { DAY_MS } from "#common/periods.ts";
import { migrate } from "#node/database.ts";
import { isLoopbackHost } from "#node/privateAddress.ts";
import type { ServiceContext } from "../../context.ts";
import { badRequest, refuse } from "../../errors.ts";
import { strangerOf } from "../../sender.ts";
import { createRateLimits } from "../rateLimits.ts";
import { createApiKeys } from "./apiKeys.ts";
import { createSessions, type Grant, isApplicationKey, type Session } from "./sessions.ts";
import { createOneTimeTokens } from "./tokens.ts";

export const ACCESS_SECONDS = 3_600;

const CODE_MINUTES = 5;
const REGISTRATIONS_AN_HOUR = 60;
/** A program registers when its user connects it. One that nobody has let in by then was given up, or made up. */
const MOST_UNUSED_MS = 7 * DAY_MS;
/** Of editors that take the answer through an address of their own. */
const EDITOR_SCHEMES = ["cursor:", "vscode:", "vscode-insiders:"];

interface Client {
  readonly id: string;
  readonly name: string;
  readonly redirect_uris: string;
}

interface Code extends Pick<AccessRequest, "client_id" | "redirect_uri" | "code_challenge"> {
  readonly accountId: string;
  readonly rights: readonly MemoryRight[];
}

const isLocal = (url: URL) => url.protocol === "http:" && isLoopbackHost(url.hostname);

function isAllowedRedirect(address: string): boolean {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  if (!url || url.hash || url.username || url.password) return false;
  return url.protocol === "https:" || isLocal(url) || EDITOR_SCHEMES.includes(url.protocol);
}

/** Exact, but for the port of a program on this computer, which takes whichever is free. */
function isSameRedirect(registered: string, asked: string): boolean {
  if (registered === asked) return true;
  if (!URL.canParse(asked)) return false;
  const [one, other] = [new URL(registered), new URL(asked)];
  if (!isLocal(one) || !isLocal(other) || !isAllowedRedirect(asked)) return false;
  one.port = other.port;
  return one.href === other.href;
}

function readRights(scope = ""): readonly MemoryRight[] {
  const asked = scope.split(" ");
  const known = MEMORY_RIGHTS.filter((right) => asked.includes(right));
  return known.length > 0 ? known : MEMORY_RIGHTS;
}

/** Its page asks a question around the name, which must not turn or hide the rest of the sentence. */
const cleanName = (name = "") => name.replace(/[\p{Cc}\p{Cf}\s]+/gu, " ").trim();

const invalidGrant = (message: string) =>
  refuse(400, "invalid_grant", message, { error_description: message });

export function createPrograms({ db, now, config, use }: ServiceContext) {
  const [sessions, apiKeys] = [use(createSessions), use(createApiKeys)];
  const [codes, limits] = [use(createOneTimeTokens), use(createRateLimits)];
  // Hosted assistants register once and keep their id, so a client that somebody has let in never expires.
  migrate(db, "oauth-clients", [
    `CREATE TABLE oauth_clients (
      id TEXT PRIMARY KEY, name TEXT NOT NULL, redirect_uris TEXT NOT NULL, created_at INTEGER NOT NULL
    ) STRICT`,
    // Whether anybody has let in the older ones is not known.
    `ALTER TABLE oauth_clients ADD COLUMN was_let_in INTEGER NOT NULL DEFAULT 0;
    UPDATE oauth_clients SET was_let_in = 1;
    CREATE INDEX unused_oauth_clients ON oauth_clients (created_at) WHERE was_let_in = 0`,
  ]);
  const insert = db.prepare(
    "INSERT INTO oauth_clients (id, name, redirect_uris, created_at) VALUES (?, ?, ?, ?)",
  );
  const markLetIn = db.prepare("UPDATE oauth_clients SET was_let_in = 1 WHERE id = ?");
  const removeUnused = db.prepare("DELETE FROM oauth_clients WHERE was_let_in = 0 AND created_at < ?");
  const select = db.prepare<[string], Client>("SELECT * FROM oauth_clients WHERE id = ?");

  /** The service's address as its caller knows it. */
  function originOf(c: Context): string {
    const { origin, hostname } = new URL(c.req.url);
    return isLoopbackHost(hostname) ? origin : config.webOrigin;
  }
  const resourceOf = (c: Context) => `${originOf(c)}/mcp`;

  /** This computer has several names, and the page may be open under another one than the program was given. */
  function isOwnResource(address: string): boolean {
    if (!URL.canParse(address)) return false;
    const { origin, hostname, pathname } = new URL(address);
    return (origin === config.webOrigin || isLoopbackHost(hostname)) && /^\/mcp\/?$/.test(pathname);
  }

  function requireClient(request: Pick<AccessRequest, "client_id" | "redirect_uri">): Client {
    const client = select.get(request.client_id);
    if (!client) throw badRequest("This program is not registered here. Start the connection anew.");
    const known: string[] = JSON.parse(client.redirect_uris);
    if (!known.some((address) => isSameRedirect(address, request.redirect_uri)))
      throw badRequest("This program wants its answer at an address that it has not registered.");
    return client;
  }

  const toReply = ({ accessToken, refreshToken }: Grant, rights: readonly string[]) => ({
    access_token: accessToken,
    token_type: "Bearer",
    expires_in: ACCESS_SECONDS,
    refresh_token: refreshToken,
    scope: rights.join(" "),
  });

  function exchangeCode(form: Record<string, unknown>) {
    const code = String(form.code);
    const found = codes.read<Code>("program-code", code);
    codes.spend(code);
    if (!found || found === "expired") throw invalidGrant("This code was used already, or has expired.");
    const challenge = createHash("sha256").update(String(form.code_verifier)).digest("base64url");
    if (
      found.client_id !== form.client_id ||
      found.redirect_uri !== form.redirect_uri ||
      found.code_challenge !== challenge
    )
      throw invalidGrant("This code was issued for another request.");
    const { name, id } = requireClient(found);
    markLetIn.run(id);
    return toReply(
      apiKeys.letIn(found.accountId, { clientId: id, name, rights: found.rights }),
      found.rights,
    );
  }

  function exchangeRefreshToken(form: Record<string, unknown>) {
    const refreshToken = String(form.refresh_token);
    const session = sessions.findProgramByRefresh(refreshToken);
    const program = session && apiKeys.findProgram(session);
    if (!session || program?.clientId !== form.client_id)
      throw invalidGrant("This access has ended. Connect the program again.");
    return toReply(sessions.renewProgram(session, refreshToken), program?.scopes ?? []);
  }

  /** Tells a program where its user can let it in, and with which rights. */
  const challenge = (c: Context, rights: readonly MemoryRight[], error = ""): string =>
    [
      `Bearer resource_metadata="${originOf(c)}/.well-known/oauth-protected-resource/mcp"`,
      `scope="${rights.join(" ")}"`,
      ...(error ? [`error="${error}"`] : []),
    ].join(", ");

  return {
    originOf,
    resourceOf,
    challenge,

    register(
      c: Context,
      { redirect_uris, client_name }: { redirect_uris: string[]; client_name?: string | undefined },
    ) {
      if (!redirect_uris.every(isAllowedRedirect))
        throw refuse(400, "invalid_redirect_uri", "An address must be https, or lie on this computer.");
      limits.take(`registrations of programs ${strangerOf(c)}`, REGISTRATIONS_AN_HOUR, 60);
      const [id, name] = [randomUUID(), cleanName(client_name) || "A program without a name"];
      removeUnused.run(now() - MOST_UNUSED_MS);
      insert.run(id, name, JSON.stringify(redirect_uris), now());
      return {
        client_id: id,
        client_id_issued_at: Math.floor(now() / 1_000),
        client_name: name,
        redirect_uris,
        grant_types: ["authorization_code", "refresh_token"],
        response_types: ["code"],
        token_endpoint_auth_method: "none",
      };
    },

    /** What the page asks the user. */
    describe(request: AccessRequest): AccessQuestion {
      const { name } = requireClient(request);
      if (request.resource !== undefined && !isOwnResource(request.resource))
        throw badRequest("This program asks for access to another service.");
      const { hostname, protocol } = new URL(request.redirect_uri);
      return {
        program: name,
        destination: protocol === "https:" ? hostname : "this computer",
        rights: readRights(request.scope),
      };
    },

    /** Where the browser takes the user's answer. */
    answer(accountId: string, request: AccessRequest, isAllowed: boolean): string {
      requireClient(request);
      const { client_id, redirect_uri, code_challenge, scope, state } = request;
      const address = new URL(redirect_uri);
      if (isAllowed) {
        const code: Code = { accountId, client_id, redirect_uri, code_challenge, rights: readRights(scope) };
        const options = { minutes: CODE_MINUTES, accountId };
        address.searchParams.set("code", codes.issue("program-code", code, options));
      } else address.searchParams.set("error", "access_denied");
      if (state !== undefined) address.searchParams.set("state", state);
      return address.href;
    },

    exchange(form: Record<string, unknown>) {
      if (!select.get(String(form.client_id)))
        throw refuse(401, "invalid_client", "This program is not registered here.");
      if (form.grant_type === "authorization_code") return exchangeCode(form);
      if (form.grant_type === "refresh_token") return exchangeRefreshToken(form);
      throw refuse(400, "unsupported_grant_type", "Only codes and refresh tokens are exchanged.");
    },

    /** Undefined for the user's own browsers and desktops. */
    nameOf: (session: Session): string | undefined =>
      isApplicationKey(session) ? apiKeys.findProgram(session)?.name : undefined,

    /** Of whoever calls an endpoint for programs. */
    requireSession(c: Context): Session {
      const token = /^Bearer (\S+)$/i.exec(c.req.header("authorization") ?? "")?.[1] ?? "";
      const session = sessions.findProgram(token) ?? sessions.find(token);
      if (session && apiKeys.findProgram(session)) return session;
      c.header("WWW-Authenticate", challenge(c, MEMORY_RIGHTS, token && "invalid_token"));
      throw refuse(401, "unauthorized", "This needs an API key, or a sign-in for programs.");
    },
  };
}
