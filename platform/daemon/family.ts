/** What a family of commands is made of; index.ts tells how to add one. */
import { CodedError } from "../../core/shared/errors.ts";
import type { Services } from "./services.ts";

export type Args = Readonly<Record<string, unknown>>;
export type Reply = Record<string, unknown>;

/** The peer of an open subscription. */
export interface Subscriber {
  /** Sends one event line. Events sent before the handler has answered go out right after the opening line. */
  send(event: Reply): void;
  /** Runs once, when the peer has gone or the subscription was ended. */
  onClose(listener: () => void): void;
  /** Takes further commands of one type that arrive on this connection. They get no reply. */
  onCommand(type: string, listener: (args: Args) => void): void;
  end(): void;
}

/** The call that a command came with. */
export interface Call {
  /** Aborted when the peer has gone: nobody waits for the answer any more, and nobody should pay for it. */
  readonly signal: AbortSignal;
}

export interface Family {
  /** The returned object is the reply. To refuse, throw a CodedError: its text is shown to the user. */
  readonly commands?: Record<string, (args: Args, call: Call) => Reply | Promise<Reply>>;
  /** The returned fields stand beside `ok: true` in the opening line. */
  readonly subscriptions?: Record<
    string,
    (args: Args, subscriber: Subscriber) => Reply | undefined | Promise<Reply | undefined>
  >;
  /** Ends what the family does on its own. The data is still open. */
  readonly close?: () => void;
}

export type CreateFamily = (services: Services) => Family;

export const refuse = (code: string, message: string): CodedError => new CodedError(code, message);

/** A text argument that must be there, cut to what its column holds. */
export function requiredText(args: Args, name: string, max: number): string {
  const value = args[name];
  if (typeof value !== "string" || value === "")
    throw refuse("INVALID_ARGUMENT", `The runtime needs "${name}".`);
  if (value.length > max) throw refuse("INVALID_ARGUMENT", `"${name}" is longer than ${max} characters.`);
  return value;
}

/** An ISO 8601 text. */
export const isoDate = (timestamp: number): string => new Date(timestamp).toISOString();

/** As many of the items, first ones first, as fit a reply line of `maxBytes` with room for its other fields. */
export function fitting<T>(items: readonly T[], maxBytes = 3_900_000): T[] {
  let bytes = 0;
  const kept: T[] = [];
  for (const item of items) {
    bytes += Buffer.byteLength(JSON.stringify(item)) + 1;
    if (bytes > maxBytes) break;
    kept.push(item);
  }
  return kept;
}
