/**
 * The web app's one gateway to the cloud API. The session travels in cookies; a lapsed one is renewed once and the
 * request sent again. When the session has ended for good, a call resolves with nothing: the page is on its way to
 * the sign-in page by then.
 */
import { asRecord, parseJson } from "#common/normalise.ts";
import { createRequestKeys } from "#common/unansweredRequests.ts";
import { randomId } from "../randomId.ts";
import { authStore } from "../stores/auth.ts";
import { type AnswerOptions, readAnswer } from "./answerStream.ts";
import { resolveApiBase } from "./base.ts";
import { doubtConnection, untilAnswered } from "./connection.ts";
import { clientDiagnostics } from "./diagnostics.ts";
import { deliverSignOut } from "./endSession.ts";
import { ApiError, errorFromBody, isConnectionFailure, unreachable } from "./errors.ts";
import { fetchWithTimeout, type PendingReply } from "./fetchWithTimeout.ts";
import { modeOfRequest } from "./privacyMode.ts";
import { hardLogout, refreshSession, type SessionRefresh } from "./sessionRefresh.ts";
import type { ApiRequestOptions, StreamResult } from "./types.ts";

/** Paths whose 401 says something about what was sent, not about the session. */
const REFRESH_EXEMPT_PATHS = [
  "/auth/login",
  "/v1/auth/login",
  "/auth/register",
  "/v1/auth/register",
  "/auth/refresh",
  "/v1/auth/refresh",
  "/auth/magic-login",
  "/v1/auth/magic-login",
  "/oauth/exchange",
  "/v1/oauth/exchange",
  "/oauth/2fa/verify",
  "/v1/oauth/2fa/verify",
  "/v1/oauth/setup-encryption",
  "/v1/auth/password-reset",
  "/v1/auth/salt",
] as const;

type Method = "GET" | "POST" | "PUT" | "PATCH" | "DELETE";
type Json = Record<string, unknown>;

export interface Command {
  commandId: string;
  args?: unknown;
  surface?: string;
  idempotencyKey?: string | undefined;
  expectedRevision?: number | undefined;
}

export interface Answer<T> {
  data: T;
  headers: Headers;
}

export interface ApiClientOptions {
  base?: string;
  send?: typeof fetch;
  refresh?(since: number): Promise<SessionRefresh>;
  endSession?(): void;
}

const notFromService = ({ status }: Response) =>
  new ApiError({
    message: "Service returned an unexpected response. Please try again.",
    code: "NON_JSON_RESPONSE",
    status,
  });

/** The same reply. Its body stays a stream, so that the browser can keep a large one on the disk. */
function countReceived(response: Response, onReceived?: (bytes: number) => void): Response {
  if (!onReceived || !response.body) return response;
  let bytes = 0;
  const counter = new TransformStream<Uint8Array, Uint8Array>({
    transform(piece, controller) {
      bytes += piece.length;
      onReceived(bytes);
      controller.enqueue(piece);
    },
  });
  return new Response(response.body.pipeThrough(counter), { headers: response.headers });
}

export function createApiClient({
  base = resolveApiBase(),
  send = (...args) => fetch(...args),
  refresh = refreshSession,
  endSession = hardLogout,
}: ApiClientOptions = {}) {
  const sendOnce = createRequestKeys(
    randomId,
    (failure) => !(failure instanceof ApiError) || isConnectionFailure(failure),
  );

  /** Sends the request, after a 401 once more with a renewed session. No reply: the session has ended. */
  async function exchange(
    method: Method,
    path: string,
    body: unknown,
    options: ApiRequestOptions,
    repeatKey?: string,
  ): Promise<{ reply: PendingReply; ended: boolean }> {
    const hasBody = body !== undefined && body !== null;
    const headers: Record<string, string> = {};
    if (hasBody) headers["Content-Type"] = "application/json";
    const mode = options.privacyMode ?? modeOfRequest(path);
    if (mode) headers["X-DW-Privacy-Mode"] = mode;
    if (repeatKey) headers["Idempotency-Key"] = repeatKey;
    // Another account may have signed in in another tab. A service of another origin has to know a header before
    // browsers send it there, and may be older than this page.
    const accountId = authStore.getState().user?.id;
    if (accountId && method !== "GET" && base.startsWith("/")) headers["X-Account-Id"] = accountId;

    const exempt = REFRESH_EXEMPT_PATHS.some((prefix) => path.startsWith(prefix));
    if (exempt) await deliverSignOut();

    const sentAt = performance.now();
    const init = { method, headers, credentials: "include", ...(hasBody && { body: JSON.stringify(body) }) };
    const reply = await untilAnswered(
      () => fetchWithTimeout(send, base + path, init as RequestInit, options),
      {
        mayRepeat: method === "GET" && options.repeats !== false,
      },
    );
    // A proxy answers for a service that is gone.
    if ([502, 503, 504].includes(reply.response.status) && !isJson(reply.response)) doubtConnection();
    // A network or a proxy wants its user to sign in first, and has passed nothing on.
    if (reply.response.ok && reply.response.headers.get("content-type")?.startsWith("text/html")) {
      doubtConnection();
      reply.abort();
      throw notFromService(reply.response);
    }
    if (reply.response.status !== 401 || options.retry401 === false || exempt) return { reply, ended: false };

    reply.release();
    reply.response.body?.cancel().catch(() => {});
    const outcome = await refresh(sentAt);
    if (outcome.ok) return exchange(method, path, body, { ...options, retry401: false }, repeatKey);
    if (!outcome.hardLogout) {
      throw new ApiError({
        message: "Session refresh failed. Please retry.",
        code: "refresh_transient_failure",
        status: 503,
      });
    }
    endSession();
    return { reply, ended: true };
  }

  async function readBody<T>(reply: PendingReply, read: (response: Response) => Promise<T>): Promise<T> {
    try {
      return await read(reply.response);
    } catch (failure) {
      const cause = reply.explain(failure);
      // Browsers say no more of a line that breaks while the reply is on its way.
      if (!(cause instanceof TypeError)) throw cause;
      doubtConnection();
      throw unreachable();
    } finally {
      reply.release();
    }
  }

  const readText = (reply: PendingReply) => readBody(reply, (response) => response.text());

  async function readJson(reply: PendingReply): Promise<Json> {
    const text = await readText(reply);
    if (!isJson(reply.response)) return {};
    const body = parseJson(text);
    const { late_status: lateStatus } = asRecord(body);
    // The reply had begun before it failed.
    if (typeof lateStatus === "number") throw errorFromBody(asRecord(body), lateStatus);
    return (body ?? {}) as Json;
  }

  async function refuseFailure(method: Method, path: string, reply: PendingReply): Promise<void> {
    const { response } = reply;
    if (response.ok) return;
    clientDiagnostics.recordFailedApiCall({
      method,
      path,
      status: response.status,
      requestId: response.headers.get("x-request-id"),
    });
    const body = await readJson(reply);
    if (isJson(response)) throw errorFromBody(body, response.status);
    throw notFromService(response);
  }

  async function requestJson<T>(
    method: Method,
    path: string,
    body: unknown,
    options: ApiRequestOptions = {},
    repeatKey?: string,
  ): Promise<T | undefined> {
    const { reply, ended } = await exchange(method, path, body, options, repeatKey);
    if (ended) return undefined;
    await refuseFailure(method, path, reply);
    return (await readJson(reply)) as T;
  }

  return {
    get: <T = Json>(path: string, options?: ApiRequestOptions) =>
      requestJson<T>("GET", path, undefined, options),

    async getText(path: string, options: ApiRequestOptions = {}): Promise<string | undefined> {
      const { reply, ended } = await exchange("GET", path, undefined, options);
      if (ended) return undefined;
      await refuseFailure("GET", path, reply);
      return readText(reply);
    },

    /** For a file, which may be too large for a text. `onReceived` hears how many bytes are here. */
    async getBlob(
      path: string,
      { onReceived, ...options }: ApiRequestOptions & { onReceived?: (bytes: number) => void } = {},
    ): Promise<Blob | undefined> {
      const { reply, ended } = await exchange("GET", path, undefined, options);
      if (ended) return undefined;
      await refuseFailure("GET", path, reply);
      return readBody(reply, (response) => countReceived(response, onReceived).blob());
    },

    post: <T = Json>(path: string, body?: unknown, options?: ApiRequestOptions) =>
      sendOnce(`${path} ${JSON.stringify(body)}`, (key) => requestJson<T>("POST", path, body, options, key)),
    put: <T = Json>(path: string, body?: unknown, options?: ApiRequestOptions) =>
      requestJson<T>("PUT", path, body, options),
    patch: <T = Json>(path: string, body?: unknown, options?: ApiRequestOptions) =>
      requestJson<T>("PATCH", path, body, options),
    delete: <T = Json>(path: string, body?: unknown, options?: ApiRequestOptions) =>
      requestJson<T>("DELETE", path, body, options),

    async postWithHeaders<T = Json>(
      path: string,
      body?: unknown,
      options: ApiRequestOptions = {},
    ): Promise<Answer<T | Record<string, never>>> {
      const { reply, ended } = await exchange("POST", path, body, options);
      const { headers } = reply.response;
      if (ended) return { data: {}, headers };
      await refuseFailure("POST", path, reply);
      return { data: (await readJson(reply)) as T, headers };
    },

    /** One AI turn: an event stream folded into its result, or plain JSON when the service answers so. */
    async postOrchestrate(
      path: string,
      body: unknown,
      options: AnswerOptions = {},
    ): Promise<Answer<Partial<StreamResult>>> {
      const { reply, ended } = await exchange("POST", path, body ?? {}, options);
      const { response } = reply;
      const { headers } = response;
      if (ended) return { data: {}, headers };
      if (headers.get("content-type")?.includes("text/event-stream")) {
        return { data: await readAnswer(reply, options), headers };
      }
      const data = await readJson(reply);
      if (response.ok) return { data, headers };
      const error = errorFromBody(data, response.status);
      throw new ApiError({
        message: error.message,
        code: error.code,
        status: response.status,
        action: data.action ?? error.action,
        body: data,
      });
    },

    commandState: <T = Json>(options?: ApiRequestOptions) =>
      requestJson<T>("GET", "/v1/commands/state", undefined, options),

    executeCommand: <T = Json>(command: Command, options?: ApiRequestOptions) =>
      requestJson<T>(
        "POST",
        "/v1/commands/execute",
        {
          protocolVersion: 1,
          requestId: randomId(),
          commandId: command.commandId,
          args: command.args,
          confirmed: true,
          surface: command.surface ?? "web",
          ...(command.idempotencyKey ? { idempotencyKey: command.idempotencyKey } : {}),
          ...(Number.isInteger(command.expectedRevision)
            ? { expectedRevision: command.expectedRevision }
            : {}),
        },
        options,
      ),

    resolveCommand: <T = Json>(
      prompt: string,
      { providerOutput, ...options }: ApiRequestOptions & { providerOutput?: unknown } = {},
    ) =>
      requestJson<T>(
        "POST",
        "/v1/commands/resolve",
        { prompt, ...(providerOutput ? { provider_output: providerOutput } : {}) },
        options,
      ),
  };
}

const isJson = (response: Response) =>
  response.headers.get("content-type")?.includes("application/json") ?? false;

export const apiClient = createApiClient();
