/**
 * The account session. Signing in happens in the system browser: its page hands the tokens to a one-time
 * address on this computer. They lie in the credential store; where there is none, they live as long as the
 * daemon does.
 */

import { randomBytes, timingSafeEqual } from "node:crypto";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as delay } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import { asRecord, cutText } from "#common/normalise.ts";
import { refuseCommand } from "#node/commands.ts";
import { isKeyringLocked, type Keystore } from "#node/keystore.ts";
import { isLoopbackHost } from "#node/privateAddress.ts";
import { sharePending } from "#node/queue.ts";
import { isDefaultKeyringLocked } from "#node/secretService.ts";
import { withoutRedirects } from "#node/withoutRedirects.ts";
import { readBody } from "./http.ts";
import { createListeners } from "./listeners.ts";

const ACCOUNT = "session";
const FLOW_LIFETIME_MS = 10 * 60_000;
const CALL_TIMEOUT_MS = 5_000;
const RESTORE_PATIENCE_MS = 1_000;
/** A token that was just used is not tried out again before it is handed on. */
const TRUSTED_MS = 60_000;
/** The service takes a token for an hour. Near that end each use is a try, as whoever gets it from here can't renew it. */
const SURE_MS = 58 * 60_000;

export interface SessionUser {
  /** Stays when the address changes. Earlier releases did not keep it. */
  readonly id?: string;
  readonly name?: string;
  readonly email?: string;
}

interface Tokens {
  readonly origin: string;
  readonly accessToken: string;
  readonly refreshToken: string | null;
  /** When the access token came. Earlier releases did not keep it. */
  readonly receivedAt?: number;
  readonly user?: SessionUser;
}

interface Flow {
  readonly server: Server;
  readonly timer: NodeJS.Timeout;
}

export interface CloudRequest extends RequestInit {
  /** The user asks this of the account itself, so "Local only" lets it pass. */
  readonly aboutAccount?: boolean;
}

export type Session = ReturnType<typeof createSession>;

const isOnThisComputer = (origin: string) => isLoopbackHost(new URL(origin).hostname);

/**
 * The window may belong to another service than at its last start, which must not get this one's tokens. The user's own, on
 * this computer, may only have another port.
 */
function followService(stored: Tokens, origin = stored.origin): Tokens | undefined {
  const isMoved = [stored.origin, origin].every(isOnThisComputer);
  return isMoved ? { ...stored, origin } : stored.origin === origin ? stored : undefined;
}

function allowedOrigin(value: unknown): string {
  const url = typeof value === "string" && URL.canParse(value) ? new URL(value) : undefined;
  const loopback = url?.protocol === "http:" && ["localhost", "127.0.0.1"].includes(url.hostname);
  if (!url || !(url.protocol === "https:" || loopback))
    throw refuseCommand("INVALID_ARGUMENT", "The sign-in page's address is not valid.");
  return url.origin;
}

export function createSession(options: {
  secrets: Keystore;
  log: (message: string) => void;
  /** Of the service that the application belongs to. Without it, any that was signed in at. */
  origin?: string | undefined;
  fetch?: typeof fetch;
  /** For the requests that are about the account itself. */
  accountFetch?: typeof fetch;
}) {
  const { secrets, log, fetch: send = fetch, accountFetch = send } = options;
  let flow: Flow | undefined;
  let persistence: "secure-store" | "ephemeral" = "secure-store";
  let tokens: Tokens | undefined;
  const accountChanges = createListeners();
  const statusChanges = createListeners();
  let changes = 0;
  let isRestored = false;
  let isSigningOut = false;
  const changed = () => {
    changes++;
    isRestored = true;
    accountChanges.notify();
  };
  let isLocked = false;
  async function restore(): Promise<void> {
    const changesBefore = changes;
    try {
      const text = await secrets.getSecret(ACCOUNT);
      // Somebody may have signed in or out meanwhile.
      if (changes === changesBefore) {
        persistence = "secure-store";
        if (text) tokens = followService(JSON.parse(text) as Tokens, options.origin);
      }
      isRestored = true;
    } catch (failure) {
      persistence = "ephemeral";
      // Who did not unlock the keyring this time has not signed out.
      isLocked = isKeyringLocked(failure);
      isRestored ||= !isLocked;
    }
  }
  const restored = restore().finally(statusChanges.notify);
  /** Its user may have opened the keyring since, for something else. Nobody is asked to for this. */
  const restoreOnceOpen = sharePending(async () => {
    if (await isDefaultKeyringLocked()) return;
    await restore();
    if (isRestored) statusChanges.notify();
  });

  async function keep(next: Tokens): Promise<void> {
    tokens = next;
    try {
      await secrets.setSecret(ACCOUNT, JSON.stringify(next));
      persistence = "secure-store";
    } catch {
      persistence = "ephemeral";
    }
    statusChanges.notify();
  }

  async function forget(): Promise<void> {
    tokens = undefined;
    changed();
    statusChanges.notify();
    if (persistence === "secure-store") await secrets.deleteSecret(ACCOUNT);
  }

  const call = (held: Tokens, path: string, { aboutAccount, ...init }: CloudRequest = {}) =>
    withoutRedirects(aboutAccount ? accountFetch : send)(`${held.origin}/api${path}`, {
      ...init,
      signal: init.signal ?? AbortSignal.timeout(CALL_TIMEOUT_MS),
      headers: { ...init.headers, authorization: `Bearer ${held.accessToken}` },
    });

  /** One renewal for everybody who needs it: each ends the tokens of the one before. */
  const renew = sharePending(async (): Promise<void> => {
    const held = tokens;
    if (!held?.refreshToken) return;
    const response = await call(held, "/v1/auth/refresh", {
      aboutAccount: true,
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify({ refreshToken: held.refreshToken }),
    });
    const { accessToken, refreshToken } = asRecord(
      response.ok && (await response.json().catch(() => undefined)),
    );
    // The user may have signed out meanwhile.
    if (tokens !== held) return;
    if (typeof accessToken === "string")
      await keep({
        ...held,
        accessToken,
        refreshToken: typeof refreshToken === "string" ? refreshToken : held.refreshToken,
        receivedAt: Date.now(),
      });
    else if (response.status === 401) await forget();
  });

  /** Fails while nobody is signed in. The window knows the sentence and offers to sign in. */
  async function requireTokens(): Promise<Tokens> {
    await restored;
    if (!tokens) throw refuseCommand("SIGNED_OUT", "Sign in to Corvane first.");
    return tokens;
  }

  /** A call to the cloud service in the user's name. Access that has run out is renewed once. */
  async function cloud(path: string, init?: CloudRequest): Promise<Response> {
    const held = await requireTokens();
    const { accessToken } = held;
    const changesBefore = changes;
    const response = await call(held, path, init);
    if (response.status !== 401) return response;
    if (tokens?.accessToken === accessToken) await renew();
    // New tokens may be another account's, which must not get what this one has sent.
    if (changes !== changesBefore) return response;
    return tokens && tokens.accessToken !== accessToken ? call(tokens, path, init) : response;
  }

  async function fetchUser(request?: CloudRequest): Promise<SessionUser> {
    const response = await cloud("/v1/auth/me", request);
    const body = asRecord(response.ok ? await response.json() : undefined);
    const user = asRecord(body.user ?? body);
    const name = cutText(user.display_name, 160) || cutText(user.name, 160);
    const email = cutText(user.email, 320);
    const id = cutText(user.id, 160);
    return { ...(id && { id }), ...(name && { name }), ...(email && { email }) };
  }

  function endFlow(): void {
    if (!flow) return;
    clearTimeout(flow.timer);
    flow.server.close();
    flow = undefined;
    statusChanges.notify();
  }

  /** Serves the sign-in page's one delivery. Its texts are shown to the user there. */
  async function takeTokens(
    request: IncomingMessage,
    response: ServerResponse,
    origin: string,
    nonce: string,
  ) {
    const answer = (status: number, text = "") =>
      response.writeHead(status, { "content-type": "text/plain" }).end(text);
    if (request.headers.origin !== origin) return answer(403, "This page may not sign in here.");
    response.setHeader("access-control-allow-origin", origin);
    response.setHeader("vary", "origin");
    if (request.url !== "/callback") return answer(404);
    if (request.method === "OPTIONS") {
      response.setHeader("access-control-allow-methods", "POST");
      response.setHeader("access-control-allow-headers", "content-type");
      response.setHeader("access-control-allow-private-network", "true");
      return answer(204);
    }
    if (request.method !== "POST") return answer(405);
    const body = asRecord(await readBody(request));
    const given = Buffer.from(cutText(body.nonce, 64));
    if (given.length !== nonce.length || !timingSafeEqual(given, Buffer.from(nonce)))
      return answer(403, "This sign-in has expired. Start again from Corvane Desktop.");
    if (typeof body.accessToken !== "string" || body.accessToken === "")
      return answer(400, "The sign-in carried no access.");
    endFlow();
    const refreshToken = typeof body.refreshToken === "string" ? body.refreshToken : null;
    changed();
    await keep({ origin, accessToken: body.accessToken, refreshToken, receivedAt: Date.now() });
    const user = await fetchUser({ aboutAccount: true }).catch(() => ({}));
    if (tokens) await keep({ ...tokens, user });
    return answer(204);
  }

  const readUserAgain = sharePending(async (): Promise<void> => {
    const changesBefore = changes;
    const user = await fetchUser().catch((): SessionUser => ({}));
    if (tokens && changes === changesBefore && user.id && !isDeepStrictEqual(user, tokens.user))
      await keep({ ...tokens, user });
  });

  let tried = { accessToken: "", at: 0 };
  /** An access token that the service takes, for the application's own window. */
  async function access(): Promise<string | undefined> {
    await restored;
    const mayHaveRunOut = Date.now() - (tokens?.receivedAt ?? 0) > SURE_MS;
    const isUntried = tokens?.accessToken !== tried.accessToken || Date.now() - tried.at > TRUSTED_MS;
    if (tokens && (mayHaveRunOut || isUntried)) {
      await readUserAgain();
      tried = { accessToken: tokens?.accessToken ?? "", at: Date.now() };
    }
    return tokens?.accessToken;
  }

  return {
    cloud,
    access,
    readUserAgain,

    /** Hears when the account is left or another one takes its place. The returned function ends that. */
    onChange: accountChanges.add,
    /** Hears when `status` may answer otherwise. */
    onStatusChange: statusChanges.add,

    /** False while the credential store has not answered, or is locked. */
    isSignedOut: (): boolean => isRestored && !tokens,

    /** Tells a listener of `onChange` the user's own sign-out from a session that has ended. */
    isSigningOut: (): boolean => isSigningOut,

    async requireSignIn(): Promise<void> {
      await requireTokens();
    },

    async status() {
      // A locked credential store asks the user first; nobody who only wants to know waits for that.
      if (!isRestored) {
        const restoring = isLocked ? restoreOnceOpen() : restored;
        await Promise.race([restoring, delay(RESTORE_PATIENCE_MS, undefined, { ref: false })]);
      }
      return {
        authenticated: tokens !== undefined,
        flowActive: flow !== undefined,
        persistence,
        // It may be asking for its password.
        ...(!isRestored && !isLocked && { isRestoring: true }),
        ...(tokens?.user && { user: tokens.user }),
      };
    },

    async startFlow(originGiven: unknown): Promise<{ port: number; nonce: string }> {
      const origin = allowedOrigin(originGiven);
      if (flow) throw refuseCommand("FLOW_ACTIVE", "A sign-in is already in progress.");
      const nonce = randomBytes(32).toString("hex");
      const server = createServer((request, response) => {
        takeTokens(request, response, origin, nonce).catch((failure) => {
          log(`Sign-in failed: ${String(failure)}`);
          if (!response.headersSent) response.writeHead(500);
          response.end();
        });
      });
      flow = { server, timer: setTimeout(endFlow, FLOW_LIFETIME_MS).unref() };
      statusChanges.notify();
      await new Promise<void>((resolve, reject) => {
        server.once("error", reject);
        server.listen(0, "127.0.0.1", resolve);
      }).catch((failure) => {
        endFlow();
        throw failure;
      });
      return { port: (server.address() as AddressInfo).port, nonce };
    },

    cancelFlow: endFlow,

    async signOut(): Promise<void> {
      endFlow();
      isSigningOut = true;
      await cloud("/v1/auth/logout", { method: "POST", aboutAccount: true }).catch(() => undefined);
      await forget().finally(() => {
        isSigningOut = false;
      });
    },
  };
}
