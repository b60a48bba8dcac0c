/** Typed calls to the endpoints of a contract, through `apiClient`. Only an area's `api.ts` uses this, and what pages share. */

import type { Contract, Method, ReplyOf } from "#common/api/contract.ts";
import {
  type AddressOf,
  buildRequest,
  type CallOf,
  type OptionalInput,
  type UntypedCall,
} from "#common/apiCalls.ts";
import { apiClient } from "./client.ts";
import { ApiError } from "./errors.ts";
import type { ApiRequestOptions } from "./types.ts";

function send(method: Method, path: string, body: unknown, options: ApiRequestOptions) {
  if (method === "GET") return apiClient.get(path, options);
  return apiClient[method.toLowerCase() as Lowercase<Exclude<Method, "GET">>](path, body, options);
}

export function clientFor<C extends Contract>() {
  /** Rejects when the session has ended, so that no page takes that for an empty reply. */
  async function call<Key extends keyof C & string>(
    key: Key,
    ...[input]: OptionalInput<CallOf<C, Key> & ApiRequestOptions>
  ): Promise<ReplyOf<C[Key]>> {
    const { params, query, body, ...options } = (input ?? {}) as UntypedCall & ApiRequestOptions;
    const { method, path } = buildRequest(key, { params, query } as UntypedCall);
    const reply = await send(method, path, body, options);
    if (reply === undefined)
      throw new ApiError({
        message: "Session expired. Please sign in again.",
        code: "session_ended",
        status: 401,
      });
    return reply as ReplyOf<C[Key]>;
  }

  /** The path of an endpoint, for streams, files and links. It goes after `resolveApiBase()`. */
  call.path = <Key extends keyof C & string>(
    key: Key,
    ...[input]: OptionalInput<AddressOf<Key, C[Key]>>
  ): string => buildRequest(key, (input ?? {}) as UntypedCall).path;

  return call;
}
