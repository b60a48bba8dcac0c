/**
 * The core process's way to the runtime daemon: JSON lines over a local socket. Each request has a connection
 * of its own; a subscription keeps one. The token is read anew for every connection, so a restarted daemon is
 * reached at once.
 */
import { lstatSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { createConnection, type Socket } from "node:net";
import { dirname } from "node:path";
import { cutText, oneOf } from "#common/normalise.ts";
import { DEFAULT_TOKEN_FILE, resolveEndpoint } from "#node/daemonAddress.ts";
import { hasDiskRoom } from "#node/diskRoom.ts";
import { CodedError, isCodedError, messageOf } from "#node/errors.ts";
import { createLineReader, parseLine } from "#node/jsonLines.ts";
import { ANSWER_TIMEOUT_MS } from "#node/vendors/patience.ts";
import type { Result } from "../bridge/contract.ts";
import type {
  ArgsOf,
  DaemonCommand,
  DaemonSubscriptionName,
  EventOf,
  OpeningOf,
  ReplyOf,
  Sent,
  SubscriptionArgs,
  Unread,
} from "./daemonCommands.ts";

export const SUPPORTED_PROTOCOL_VERSIONS = [1, 2] as const;

/**
 * For commands that wait for a model. The daemon ends them before this; who gives up earlier asks again and pays twice.
 */
export const MODEL_TIMEOUT_MS = ANSWER_TIMEOUT_MS + 10_000;

export type DaemonArgs = Record<string, unknown>;
export type DaemonReply = Record<string, unknown>;

export interface DaemonSubscription {
  close(): void;
  /** Writes a further command on the same connection; false when it can no longer be written. */
  send(command: string, args?: DaemonArgs): boolean;
}

export interface IpcClient {
  request<C extends DaemonCommand>(
    command: C,
    args?: Sent<ArgsOf<C>>,
    timeoutMs?: number,
  ): Promise<Unread<ReplyOf<C>>>;
  /** Answers with the fields of the line that opened the subscription. */
  subscribe<S extends DaemonSubscriptionName>(
    name: S,
    args?: Sent<SubscriptionArgs<S>>,
    onEvent?: (event: Unread<EventOf<S>>) => void,
    options?: { readonly onClose?: () => void },
  ): Promise<DaemonSubscription & Unread<OpeningOf<S>>>;
  negotiatedProtocolVersion(): number | undefined;
}

export interface IpcClientOptions {
  readonly endpoint?: string;
  readonly tokenPath?: string;
  readonly connect?: (endpoint: string) => Socket;
  readonly readToken?: () => Promise<string> | string;
  readonly timeoutMs?: number;
  readonly maxResponseBytes?: number;
}

/** A refusal by the daemon also carries the daemon's own code and details, for callers inside the core process. */
export class DaemonCommandError extends CodedError {
  readonly daemonCode?: string;
  readonly daemonDetails: unknown;
  constructor(message: string, daemonCode: unknown, daemonDetails?: unknown) {
    super("RUNTIME_COMMAND_FAILED", message);
    this.daemonDetails = daemonDetails;
    if (typeof daemonCode === "string") this.daemonCode = daemonCode;
  }
}

/** For a call whose screen can do something about these refusals: it hears them by the daemon's own code. */
export const keepCode =
  (codes: readonly string[]) =>
  (failure: unknown): never => {
    if (failure instanceof DaemonCommandError && failure.daemonCode && codes.includes(failure.daemonCode))
      throw new CodedError(failure.daemonCode, failure.message, { details: failure.daemonDetails });
    throw failure;
  };

/** With a full disk it cannot start, and only the user can help. */
const notRunning = () =>
  new CodedError(
    "RUNTIME_UNAVAILABLE",
    hasDiskRoom(dirname(DEFAULT_TOKEN_FILE))
      ? "Corvane's local service is not running."
      : "The disk is full, so Corvane's local service cannot start. Free some space, and it starts by itself.",
  );
const timedOut = (message: string) => new CodedError("RUNTIME_TIMEOUT", message);
const protocolError = (message: string) => new CodedError("RUNTIME_PROTOCOL_ERROR", message);

/** The failure that a reply reports, or undefined for a result. */
function commandError(reply: DaemonReply): CodedError | undefined {
  if (!reply.error) return undefined;
  const text = typeof reply.error === "string" ? reply.error : JSON.stringify(reply.error);
  if (reply.code === "IPC_COMMAND_UNSUPPORTED" || text.startsWith("Unknown message type:"))
    return new CodedError(
      "RUNTIME_VERSION_MISMATCH",
      "Corvane's local service is older than this version of Corvane Desktop and does not support this action. Update Corvane Desktop to install a matching one.",
    );
  return new DaemonCommandError(text, reply.code, reply.details);
}

/**
 * The socket lies in a folder that every user of the computer may write to. One that somebody else made would
 * receive the token and everything after it.
 */
function connectToOwnSocket(endpoint: string): Socket {
  if (process.getuid && lstatSync(endpoint).uid !== process.getuid()) throw notRunning();
  return createConnection(endpoint);
}

interface Listener {
  /** Every line after the handshake. */
  onLine(line: DaemonReply): void;
  /** The connection cannot go on; it is already destroyed. */
  onFailure(failure: CodedError): void;
}

export function createDriftwellIpcClient({
  endpoint,
  tokenPath = DEFAULT_TOKEN_FILE,
  connect = connectToOwnSocket,
  readToken = () => readFile(tokenPath, "utf8"),
  timeoutMs = 1_500,
  maxResponseBytes = 4 * 1024 * 1024,
}: IpcClientOptions = {}): IpcClient {
  let lastProtocolVersion: number | undefined;

  async function currentToken(): Promise<string> {
    let token = "";
    try {
      token = (await readToken()).trim();
    } catch {
      // Reported like a daemon that is not there.
    }
    if (token === "") throw notRunning();
    return token;
  }

  /** Connects, authenticates, writes the command and hands on what follows, until closed from either side. */
  function converse(token: string, command: string, args: DaemonArgs, { onLine, onFailure }: Listener) {
    const reader = createLineReader(maxResponseBytes);
    let version: number | undefined;
    let ended = false;
    let socket: Socket | undefined;

    const write = (message: object) => socket?.write(`${JSON.stringify(message)}\n`);
    // The type leads the line, and no argument can take its place or the version's.
    const writeCommand = (type: string, fields: DaemonArgs) =>
      write({ ...{ type }, ...fields, type, protocolVersion: version });
    const close = () => {
      ended = true;
      socket?.destroy();
    };
    const fail = (failure: CodedError) => {
      if (ended) return;
      close();
      onFailure(failure);
    };

    function handshake(reply: DaemonReply): void {
      const offered = SUPPORTED_PROTOCOL_VERSIONS.find((known) => known === reply.protocolVersion);
      if (offered === undefined) fail(protocolError("Corvane's local service uses an unsupported protocol."));
      else if (reply.ok !== true || reply.authenticated !== true)
        fail(new CodedError("RUNTIME_AUTH_FAILED", "The authentication failed at Corvane's local service."));
      else {
        version = offered;
        lastProtocolVersion = offered;
        writeCommand(command, args);
      }
    }

    try {
      socket = connect(endpoint ?? resolveEndpoint());
    } catch {
      queueMicrotask(() => fail(notRunning()));
      return { close, send: () => false };
    }
    socket.on("connect", () =>
      write({
        type: "AUTH",
        token,
        protocolVersion: SUPPORTED_PROTOCOL_VERSIONS[0],
        supportedProtocolVersions: SUPPORTED_PROTOCOL_VERSIONS,
        contractVersions: { capture: [1] },
      }),
    );
    socket.on("data", (piece: Buffer) => {
      const lines = ended ? [] : reader.push(piece);
      if (!lines) return fail(protocolError("The local service's response was too large."));
      for (const line of lines) {
        if (ended) return;
        const message = parseLine(line);
        if (message === undefined)
          return fail(protocolError("Corvane's local service returned invalid data."));
        if (message === "blank") continue;
        if (version === undefined) handshake(message);
        else onLine(message);
      }
    });
    socket.on("error", () => fail(notRunning()));
    socket.on("close", () =>
      fail(new CodedError("RUNTIME_UNAVAILABLE", "Corvane's local service closed the connection.")),
    );
    return {
      close,
      send(type: string, fields: DaemonArgs = {}) {
        if (ended || !socket?.writable) return false;
        writeCommand(type, fields);
        return true;
      },
    };
  }

  async function request(
    command: string,
    args: DaemonArgs = {},
    callTimeoutMs = timeoutMs,
  ): Promise<DaemonReply> {
    const token = await currentToken();
    return new Promise((resolve, reject) => {
      const settle = (act: () => void) => {
        clearTimeout(timer);
        connection.close();
        act();
      };
      const connection = converse(token, command, args, {
        onLine(reply) {
          const failure = commandError(reply);
          settle(() => (failure ? reject(failure) : resolve(reply)));
        },
        onFailure: (failure) => settle(() => reject(failure)),
      });
      const timer = setTimeout(
        () => settle(() => reject(timedOut("Corvane's local service did not respond in time."))),
        callTimeoutMs,
      );
    });
  }

  async function subscribe(
    command: string,
    args: DaemonArgs = {},
    onEvent: (event: DaemonReply) => void = () => {},
    { onClose = () => {} }: { readonly onClose?: () => void } = {},
  ): Promise<DaemonReply & DaemonSubscription> {
    const token = await currentToken();
    return new Promise((resolve, reject) => {
      let ready = false;
      const refuse = (failure: CodedError) => {
        clearTimeout(timer);
        connection.close();
        reject(failure);
      };
      const guarded = (listener: () => void) => {
        try {
          listener();
        } catch {
          // A subscriber's own fault never harms the connection.
        }
      };
      const connection = converse(token, command, args, {
        onLine(line) {
          if (ready) return guarded(() => onEvent(line));
          const failure = commandError(line);
          if (failure) return refuse(failure);
          if (line.ok !== true) return;
          ready = true;
          clearTimeout(timer);
          resolve({ ...line, close: connection.close, send: connection.send });
        },
        onFailure: (failure) => (ready ? guarded(onClose) : refuse(failure)),
      });
      const timer = setTimeout(
        () => refuse(timedOut("Corvane's local service did not open the subscription in time.")),
        timeoutMs,
      );
    });
  }

  // The types of the commands are for who writes and reads them; here all go the same way.
  return {
    request: request as IpcClient["request"],
    subscribe: subscribe as unknown as IpcClient["subscribe"],
    negotiatedProtocolVersion: () => lastProtocolVersion,
  };
}

export type RuntimeStatus = Result<"system.getRuntimeStatus">;

/** Tells whether the daemon answers and how it is. Never fails. */
export function createRuntimeStatusProvider(
  client: IpcClient = createDriftwellIpcClient(),
): () => Promise<RuntimeStatus> {
  return async () => {
    try {
      const reply = await client.request("GET_DAEMON_STATUS");
      const { engineReachable, pendingCount, lastSyncAt } = reply;
      const protocolVersion = client.negotiatedProtocolVersion();
      const unreachable = engineReachable === false;
      return {
        state: unreachable ? "degraded" : "ready",
        daemonConnected: true,
        compatibility: "compatible",
        ...(protocolVersion !== undefined && { protocolVersion }),
        ...(typeof engineReachable === "boolean" && { engineReachable }),
        ...(reply.accountReachable === false && { accountReachable: false }),
        syncEnabled: reply.syncEnabled === true,
        ...(reply.isFetching === true && { isFetching: true }),
        pendingCount: Number.isFinite(pendingCount) ? (pendingCount as number) : 0,
        ...(typeof lastSyncAt === "string" && { lastSyncAt }),
        message: unreachable
          ? "The local service is connected; your account was unreachable on the last sync."
          : "Corvane's local service is connected.",
      };
    } catch (failure) {
      const code = isCodedError(failure) ? failure.code : "";
      const incompatible = code === "RUNTIME_PROTOCOL_ERROR" || code === "RUNTIME_VERSION_MISMATCH";
      return {
        state: "unavailable",
        daemonConnected: false,
        compatibility: incompatible ? "incompatible" : "unknown",
        pendingCount: 0,
        message: messageOf(failure) || "Corvane's local service is not available.",
      };
    }
  };
}

export interface DaemonUpdateStatus {
  readonly state: "available" | "current" | "unavailable";
  readonly version?: string;
  readonly platform?: string;
  readonly reason?: string;
}

/** Asks the daemon whether a newer version exists. Never fails. */
export function createUpdateStatusProvider(
  client: IpcClient = createDriftwellIpcClient(),
): () => Promise<DaemonUpdateStatus> {
  return async () => {
    try {
      const { state, version, platform, reason } = await client.request("CHECK_FOR_UPDATE");
      return {
        state: oneOf(state, ["available", "current", "unavailable"], "unavailable"),
        ...(typeof version === "string" && { version: cutText(version, 32) }),
        ...(typeof platform === "string" && { platform: cutText(platform, 32) }),
        ...(typeof reason === "string" && { reason: cutText(reason, 64) }),
      };
    } catch (failure) {
      const unavailable = isCodedError(failure) && failure.code === "RUNTIME_UNAVAILABLE";
      return { state: "unavailable", reason: unavailable ? "runtime-unavailable" : "check-failed" };
    }
  };
}
