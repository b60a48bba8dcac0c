/**
 * The shape of an area's contract: a plain table keyed by method and path. The service checks requests against it
 * (`defineRoutes`), and pages take their types from it (`clientFor`), with `import type` only.
 */
import type { z } from "zod";

export type Method = "GET" | "POST" | "PUT" | "PATCH" | "DELETE";
export type RouteKey = `${Method} /${string}`;

/**
 * Who may call an endpoint. Rights to shared things are checked by the handler, with `admit`. A "program" holds an
 * API key or a token from the sign-in for programs; cookies don't count.
 */
export type Access = "public" | "account" | "admin" | "operator" | "program";

/** The vendors whose programs the service answers in their own form. */
export type WireDialect = "openai" | "anthropic" | "google";

/** Carries the type of a reply; there is nothing in it at run time. */
export interface ReplyType<T> {
  readonly type?: T;
}

export interface Endpoint {
  readonly access: Access;
  /**
   * Whether a program may call it with an API key. Left out, it may if the endpoint only reads, or stands in for a model
   * vendor: a key changes nothing, least of all what bounds it, such as budgets, rules and redaction.
   */
  readonly admitsKeys?: boolean;
  /** Takes an account where strangers reach the service: for what its people show to each other. */
  readonly isForMembers?: boolean;
  /** Values arrive as texts: use `z.coerce` for numbers. */
  readonly query?: z.ZodType;
  /** A request without a body counts as `{}`. */
  readonly body?: z.ZodType;
  readonly reply: ReplyType<unknown>;
  /**
   * The name under which an administrator's or operator's request stands in the audit log; else its method and path
   * do. Only one that changes nothing and shows nobody's data may say `false`.
   */
  readonly audit?: string | false;
  /** Further spellings of the endpoint, with the same parameters. */
  readonly alias?: readonly RouteKey[];
  /** For a body that may be larger than `maxBodyBytesOf` has it, or must be smaller. */
  readonly maxBodyBytes?: number;
  /** A large `blob` in the body is encrypted where the body is read: the handler gets that from `sealedBlobOf`. */
  readonly sealsBlob?: boolean;
  /** The body's field with a file in base64. The handler gets its bytes from `readFile`, since a large one isn't there. */
  readonly fileIn?: string;
  /** What it removes or encrypts leaves the disk before the reply. Every DELETE does that without saying so. */
  readonly erases?: boolean;
  /**
   * Of a POST that only reads, or that sets what another request may have changed since. One that comes again, because
   * its answer was lost, is carried out again and gets no earlier answer.
   */
  readonly isIdempotent?: boolean;
  /** Parses a document or runs patterns, which can hold the service's thread: the account's time for that is limited. */
  readonly isHeavy?: boolean;
  /** Takes an API key and refuses requests as this vendor does, whose programs call it. */
  readonly dialect?: WireDialect;
  /** Lifts the CSRF guard. Only for a public endpoint that trusts a signature in the request, never its cookies. */
  readonly acceptsOtherSites?: boolean;
}

export type Contract = Readonly<Record<RouteKey, Endpoint>>;

/** A stranger's request may cost the service next to nothing. */
export const maxBodyBytesOf = ({ access, maxBodyBytes }: Pick<Endpoint, "access" | "maxBodyBytes">): number =>
  maxBodyBytes ?? (access === "public" ? 64 * 1_024 : 1_024 * 1_024);

export const admitsApiKeys = (key: string, { access, admitsKeys, dialect }: Endpoint): boolean =>
  admitsKeys ?? (access === "program" || dialect !== undefined || key.startsWith("GET "));

export const reply = <T>(): ReplyType<T> => ({});
/** For an endpoint that answers `{}`. */
export const emptyReply = reply<Record<string, never>>();
/** For a stream, a file or a redirect: the handler returns a `Response`. */
export const rawReply = reply<never>();

/** A last parameter with three dots, as in "/models/:name...", takes the slashes of a name along. */
type ParamNames<Path> = Path extends `${infer Start}...`
  ? ParamNames<Start>
  : Path extends `${string}/:${infer Name}/${infer Rest}`
    ? Name | ParamNames<`/${Rest}`>
    : Path extends `${string}/:${infer Name}`
      ? Name
      : never;

export type ParamsOf<Key> = { readonly [Name in ParamNames<Key>]: string };
export type ReplyOf<E> = E extends { reply: ReplyType<infer T> } ? T : never;

/** What a client sends as `query` or `body`. */
export type InputOf<E, Part extends "query" | "body"> =
  E extends Record<Part, infer Schema extends z.ZodType> ? z.input<Schema> : undefined;

/** What a handler gets as `query` or `body`. */
export type ParsedOf<E, Part extends "query" | "body"> =
  E extends Record<Part, infer Schema extends z.ZodType> ? z.output<Schema> : undefined;

export function splitRouteKey(key: string): [method: Method, path: string] {
  const blank = key.indexOf(" ");
  return [key.slice(0, blank) as Method, key.slice(blank + 1)];
}
