/** Typed calls to the endpoints of a contract, through `apiClient`. Only an area's `api.ts` uses this. */
import {
  type Contract,
  type InputOf,
  type Method,
  type ParamsOf,
  type ReplyOf,
  splitRouteKey,
} from "#common/api/contract.ts";
import { apiClient } from "./client.ts";
import { ApiError } from "./errors.ts";
import { pathSegment } from "./pathSegment.ts";
import type { ApiRequestOptions } from "./types.ts";

/** A field that may be left out where an empty object would do. */
type Field<Name extends string, Value> = [Value] extends [undefined]
  ? { [K in Name]?: never }
  : Record<never, never> extends Value
    ? { [K in Name]?: Value }
    : { [K in Name]: Value };

type Address<Key, E> = Field<"params", ParamsOf<Key>> & Field<"query", InputOf<E, "query">>;
type Call<Key, E> = Address<Key, E> & Field<"body", InputOf<E, "body">> & ApiRequestOptions;
type Arguments<Input> = Record<never, never> extends Input ? [input?: Input] : [input: Input];

interface UntypedCall extends ApiRequestOptions {
  params?: Record<string, string>;
  query?: Record<string, unknown>;
  body?: unknown;
}

function buildPath(key: string, { params = {}, query = {} }: UntypedCall): string {
  const path = splitRouteKey(key)[1].replace(/:(\w+)/g, (_, name) => pathSegment(params[name] ?? ""));
  const search = new URLSearchParams();
  for (const [name, value] of Object.entries(query))
    if (value !== undefined && value !== null) search.set(name, String(value));
  return search.size > 0 ? `${path}?${search}` : path;
}

function send(method: Method, path: string, body: unknown, options: ApiRequestOptions) {
  if (method === "GET") return apiClient.get(path, options);
  return apiClient[method.toLowerCase() as Lowercase<Exclude<Method, "GET">>](path, body, options);
}

export function clientFor<C extends Contract>() {
  /** Rejects when the session has ended, so that no page takes that for an empty reply. */
  async function call<Key extends keyof C & string>(
    key: Key,
    ...[input]: Arguments<Call<Key, C[Key]>>
  ): Promise<ReplyOf<C[Key]>> {
    const { params, query, body, ...options } = (input ?? {}) as UntypedCall;
    const reply = await send(splitRouteKey(key)[0], buildPath(key, { params, query }), body, options);
    if (reply === undefined)
      throw new ApiError({
        message: "Session expired. Please sign in again.",
        code: "session_ended",
        status: 401,
      });
    return reply as ReplyOf<C[Key]>;
  }

  /** The path of an endpoint, for streams, files and links. It goes after `resolveApiBase()`. */
  call.path = <Key extends keyof C & string>(key: Key, ...[input]: Arguments<Address<Key, C[Key]>>): string =>
    buildPath(key, (input ?? {}) as UntypedCall);

  return call;
}
