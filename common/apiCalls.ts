/** The types of a call to an endpoint, from its contract: for the web app's pages (`clientFor`) and for the daemon. */
import { type Contract, type InputOf, type Method, type ParamsOf, splitRouteKey } from "./api/contract.ts";
import { pathSegment } from "./pathSegment.ts";

/** A field that may be left out where an empty object would do. */
type Field<Name extends string, Value> = [Value] extends [undefined]
  ? { [K in Name]?: never }
  : Record<never, never> extends Value
    ? { [K in Name]?: Value }
    : { [K in Name]: Value };

export type AddressOf<Key, E> = Field<"params", ParamsOf<Key>> & Field<"query", InputOf<E, "query">>;
export type CallOf<C extends Contract, Key extends keyof C> = AddressOf<Key, C[Key]> &
  Field<"body", InputOf<C[Key], "body">>;
/** What may be left out whole where all of it may. */
export type OptionalInput<Input> = Record<never, never> extends Input ? [input?: Input] : [input: Input];

/** The same call at run time. */
export interface UntypedCall {
  params?: Record<string, string>;
  query?: Record<string, unknown>;
  body?: unknown;
}

/** The method and the path with its query. Parameters can't lead to another endpoint. */
export function buildRequest(
  key: string,
  { params = {}, query = {} }: UntypedCall,
): { method: Method; path: string } {
  const [method, template] = splitRouteKey(key);
  const path = template.replace(/:(\w+)(?:\.{3})?/g, (_, name) => pathSegment(params[name] ?? ""));
  const search = new URLSearchParams();
  for (const [name, value] of Object.entries(query))
    if (value !== undefined && value !== null) search.set(name, String(value));
  // Older browsers don't know `search.size`, and would ask without the query.
  const asked = String(search);
  return { method, path: asked ? `${path}?${asked}` : path };
}
