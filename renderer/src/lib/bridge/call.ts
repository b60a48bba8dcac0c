/**
 * The one way from the window to the core process. A call finds its method on the page's bridge object, sends the
 * payload without fields that have no value, and either answers with the data or throws a ClientError whose
 * message can be shown as it is.
 */
import type {
  BridgeEnvelope,
  Channel,
  CorvaneDesktop,
  EventChannel,
  EventPayload,
  Payload,
  Result,
} from "#core/bridge/contract.ts";

export type { Payload, Result };

type Loose = Record<string, Record<string, unknown> | undefined>;
type Method = (...payload: unknown[]) => Promise<BridgeEnvelope | undefined>;
type Args<C extends Channel> = [Payload<C>] extends [undefined] ? [] : [payload: Payload<C>];

export function desktopBridge(): CorvaneDesktop | undefined {
  return (globalThis as { corvaneDesktop?: CorvaneDesktop }).corvaneDesktop;
}

export class ClientError extends Error {
  override name = "ClientError";
  code?: string;
  details?: unknown;
}

interface ClientRules {
  /** Said when the bridge lacks the method; without it, the failure sentence. */
  missing?: string;
  /** Said when a failure comes without a message of its own. */
  failure?: string;
  /** What the error keeps of the bridge's error beside its message. */
  keeps?: readonly ("code" | "details")[];
}

const withValues = (payload: object) =>
  Object.fromEntries(Object.entries(payload).filter(([, value]) => value !== undefined));

/** Of all that the bridge refuses as malformed, a long text is what a user can bring about, by pasting. */
function explain({ message, details }: { message: string; details?: unknown }): string {
  for (const issue of Array.isArray(details) ? details : []) {
    const limit = /^expected string with length <= (\d+)$/.exec(issue?.message)?.[1];
    if (limit)
      return `This text is too long. It can have at most ${Number(limit).toLocaleString()} characters.`;
  }
  return message;
}

export function bridgeClient({ missing, failure, keeps = [] }: ClientRules) {
  return async function call<C extends Channel>(channel: C, ...[payload]: Args<C>): Promise<Result<C>> {
    const [namespace = "", method = ""] = channel.split(".");
    const target = (desktopBridge() as Loose | undefined)?.[namespace]?.[method];
    if (typeof target !== "function")
      throw new ClientError(missing ?? failure ?? "This action is unavailable.");

    const run = target as Method;
    const envelope = payload === undefined ? await run() : await run(withValues(payload as object));
    if (envelope?.ok) return envelope.data as Result<C>;

    const error = new ClientError((envelope && explain(envelope.error)) || failure || "This action failed.");
    if (envelope && keeps.includes("code")) error.code = envelope.error.code;
    if (envelope && keeps.includes("details")) error.details = envelope.error.details;
    throw error;
  };
}

export type Listener<E extends EventChannel> = (payload: EventPayload<E>) => void;

/** Listens to an event of the core process; on a bridge without it, nothing is ever heard. */
export function subscribe<E extends EventChannel>(channel: E, listener: Listener<E>): () => void {
  const [namespace = "", name = ""] = channel.split(".");
  const target = (desktopBridge() as Loose | undefined)?.[namespace]?.[
    `on${name.charAt(0).toUpperCase()}${name.slice(1)}`
  ];
  if (typeof target !== "function") return () => {};
  return target(listener);
}
