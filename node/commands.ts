/** What commands and their replies are made of, wherever they are carried out. */
import { CodedError } from "./errors.ts";

/** The arguments as they came. Who names those that it reads can be held to a table of commands. */
export type Args<Name extends string = string> = Readonly<Record<Name, unknown>>;
export type Reply = Record<string, unknown>;

/** The receiving end of an open subscription. */
export interface Listener<Event = Reply> {
  /** Sends one event line. Events sent before the handler has answered go out right after the opening line. */
  send(event: Event): void;
  /** Runs once, when the peer has gone or the subscription was ended. */
  onClose(listener: () => void): void;
  end(): void;
}

/** The peer of an open subscription. */
export interface Subscriber<Event = Reply> extends Listener<Event> {
  /** Takes further commands of one type that arrive on this connection. They get no reply. */
  onCommand(type: string, listener: (args: Args) => void): void;
}

export const refuseCommand = (code: string, message: string): CodedError => new CodedError(code, message);

/** A text argument that must be there, cut to what its column holds. */
export function requiredText<Name extends string>(
  args: Partial<Args<Name>>,
  name: Name,
  max: number,
): string {
  const value = args[name];
  if (typeof value !== "string" || value === "")
    throw refuseCommand("INVALID_ARGUMENT", `The runtime needs "${name}".`);
  if (value.length > max)
    throw refuseCommand("INVALID_ARGUMENT", `"${name}" is longer than ${max} characters.`);
  return value;
}

/** An ISO 8601 text. */
export const isoDate = (timestamp: number): string => new Date(timestamp).toISOString();

/** A reply line may have 4 MiB, and has other fields too. */
const MOST_LISTED_BYTES = 3_900_000;

/** As many of the items, first ones first, as fit a reply line. */
export function takeWithinBytes<T>(items: readonly T[]): T[] {
  let bytes = 0;
  const kept: T[] = [];
  for (const item of items) {
    bytes += Buffer.byteLength(JSON.stringify(item)) + 1;
    if (bytes > MOST_LISTED_BYTES) break;
    kept.push(item);
  }
  return kept;
}
