/** Requests to the account's service whose failures the user gets to read, and the events that it streams. */

import { randomUUID } from "node:crypto";
import { buildRequest, type UntypedCall } from "#common/apiCalls.ts";
import { asRecord, cutText } from "#common/normalise.ts";
import { createRequestKeys } from "#common/unansweredRequests.ts";
import { type Listener, type Reply, refuseCommand } from "#node/commands.ts";
import { CodedError, isCodedError } from "#node/errors.ts";
import { createLineReader, parseLine } from "#node/jsonLines.ts";
import type { Ask, AskOptions } from "./accountApi.ts";
import type { Privacy } from "./privacy.ts";
import type { Session } from "./session.ts";

/** The service says something four times as often; a line that is only dead says nothing at all. */
const SILENCE_MS = 60_000;
const LINE_CAP = 8 * 1024 * 1024;

/** Commands that add something, which must not be there twice. */
const ADDS = /^(?:CREATE|INVITE|POST)_/;

interface ServiceRequest extends AskOptions {
  readonly method?: string;
  readonly body?: object;
}

export const unreachable = () =>
  refuseCommand("CLOUD_UNREACHABLE", "The service of your account can't be reached. Check your connection.");

/** The status with which the service refused a request. Undefined for any other failure. */
export const refusalStatus = (failure: unknown): unknown =>
  isCodedError(failure) && failure.code === "CLOUD_REFUSED" ? asRecord(failure.details).status : undefined;

function refused(refusal: unknown, status: number): CodedError {
  const { message } = asRecord(refusal);
  const reason = cutText(message, 600) || `The cloud service answered with status ${status}.`;
  return new CodedError("CLOUD_REFUSED", reason, { details: { status } });
}

async function readPieces({ body }: Response, onPiece: () => void): Promise<unknown> {
  const pieces: Uint8Array[] = [];
  for await (const piece of body as AsyncIterable<Uint8Array>) {
    onPiece();
    pieces.push(piece);
  }
  return JSON.parse(Buffer.concat(pieces).toString());
}

export type AccountService = ReturnType<typeof createAccountService>;

export function createAccountService(
  session: Pick<Session, "cloud" | "onChange">,
  privacy: Pick<Privacy, "isLocalOnly" | "onChange">,
) {
  const sendOnce = createRequestKeys(
    randomUUID,
    (failure) => isCodedError(failure) && failure.code === "CLOUD_UNREACHABLE",
  );
  let sessions = 0;
  session.onChange(() => {
    sessions++;
  });

  async function send(
    path: string,
    { method = "GET", body, signal, aboutAccount = false, repeatKey }: ServiceRequest = {},
  ): Promise<Response> {
    const response = await session
      .cloud(path, {
        method,
        aboutAccount,
        ...(body && {
          headers: {
            "content-type": "application/json",
            ...(repeatKey && { "idempotency-key": repeatKey }),
          },
          body: JSON.stringify(body),
        }),
        ...(signal && { signal }),
      })
      .catch((failure) => {
        throw isCodedError(failure) ? failure : unreachable();
      });
    if (response.ok) return response;
    const refusal = await response.json().catch(() => undefined);
    // A proxy answers for a service that is gone, and that may have carried the request out.
    if (refusal === undefined && [502, 503, 504].includes(response.status)) throw unreachable();
    throw refused(refusal, response.status);
  }

  async function passOn(lines: AsyncIterable<Uint8Array>, listener: Listener, heard: () => void) {
    const reader = createLineReader(LINE_CAP);
    for await (const piece of lines) {
      heard();
      const complete = reader.push(Buffer.from(piece));
      if (!complete) return;
      for (const event of complete.map(parseLine)) if (typeof event === "object") listener.send(event);
    }
  }

  /** A reply that has outlived its session belongs to another account, or to none. */
  async function askPath(path: string, request: ServiceRequest = {}): Promise<Reply> {
    const askedIn = sessions;
    const response = await send(path, request);
    const { onPiece } = request;
    const reply = asRecord(
      await (onPiece ? readPieces(response, onPiece) : response.json()).catch(() => {
        throw unreachable();
      }),
    );
    if (sessions !== askedIn && !request.aboutAccount)
      throw refuseCommand("SIGNED_OUT", "Sign in to Corvane first.");
    // What takes minutes, such as a model's answer, has begun its reply before it failed.
    if (typeof reply.late_status === "number") throw refused(reply, reply.late_status);
    return reply;
  }

  async function ask(key: string, input: UntypedCall & AskOptions = {}): Promise<Reply> {
    const { params, query, body, ...options } = input;
    const { method, path } = buildRequest(key, input);
    return askPath(path, { method, ...options, ...(body !== undefined && { body: body as object }) });
  }

  /**
   * A JSON reply of any length, which may take its time as long as it goes on: years of conversations are longer than a text
   * can be.
   */
  async function* download(path: string): AsyncGenerator<Uint8Array, void> {
    const over = new AbortController();
    const silence = setTimeout(() => over.abort(), SILENCE_MS).unref();
    try {
      const response = await send(path, { signal: over.signal, aboutAccount: true });
      // A network that wants a sign-in of its own answers with a page.
      if (!response.headers.get("content-type")?.startsWith("application/json")) throw unreachable();
      for await (const piece of response.body as AsyncIterable<Uint8Array>) {
        silence.refresh();
        yield piece;
      }
    } catch (failure) {
      throw isCodedError(failure) ? failure : unreachable();
    } finally {
      clearTimeout(silence);
      over.abort();
    }
  }

  return {
    send,
    ask: ask as Ask,
    download,

    /** For what adds something: it is there once, also when the answer was lost and the user tries again. */
    askToAdd: ((key: string, input: UntypedCall & AskOptions = {}) =>
      sendOnce(`${key} ${JSON.stringify(input.body)}`, (repeatKey) =>
        ask(key, { ...input, repeatKey }),
      )) as Ask,

    /** For teams, rooms and whiteboards, whose commands here and there are the same. */
    askPeople(command: string, args: object, signal: AbortSignal): Promise<Reply> {
      const ask = (repeatKey?: string) =>
        askPath(`/v1/people/${command}`, { method: "POST", body: args, signal, repeatKey });
      return ADDS.test(command) ? sendOnce(`${command} ${JSON.stringify(args)}`, ask) : ask();
    },

    /** Answers once the stream stands. However it ends, the listener is ended too, and so knows to come again. */
    async follow(path: string, body: object, listener: Listener): Promise<void> {
      const over = new AbortController();
      const silence = setTimeout(() => over.abort(), SILENCE_MS).unref();
      const stopWatching = session.onChange(() => over.abort());
      const stopObeying = privacy.onChange(() => privacy.isLocalOnly() && over.abort());
      over.signal.addEventListener("abort", () => {
        clearTimeout(silence);
        stopWatching();
        stopObeying();
      });
      listener.onClose(() => over.abort());
      const response = await send(path, { method: "POST", body, signal: over.signal }).catch((failure) => {
        over.abort();
        throw failure;
      });
      void passOn(response.body as AsyncIterable<Uint8Array>, listener, () => silence.refresh())
        .catch(() => {})
        .finally(() => {
          over.abort();
          listener.end();
        });
    },
  };
}
