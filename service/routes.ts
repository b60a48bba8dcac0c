/** Joins an area's contract with its handlers. Every `routes.ts` under `areas/` exports the result as its default. */
import type { Context } from "hono";
import type { Contract, Endpoint, ParamsOf, ParsedOf, ReplyOf } from "#common/api/contract.ts";
import type { ServiceContext } from "./context.ts";
import type { Account } from "./services/accounts.ts";
import type { Session } from "./services/auth/sessions.ts";

interface Caller {
  readonly account: Account;
  readonly session: Session;
}

export type RouteRequest<Key, E extends Endpoint> = (E["access"] extends "public"
  ? Partial<Caller>
  : Caller) & {
  readonly params: ParamsOf<Key>;
  readonly query: ParsedOf<E, "query">;
  readonly body: ParsedOf<E, "body">;
  /** Aborted when the client has gone. */
  readonly signal: AbortSignal;
  /** For headers, cookies and a status other than 200. */
  readonly c: Context;
};

type Answer<E> = ReplyOf<E> | Response;

export type Handlers<C extends Contract> = {
  readonly [Key in keyof C]: C[Key] extends Endpoint
    ? (request: RouteRequest<Key, C[Key]>) => Answer<C[Key]> | Promise<Answer<C[Key]>>
    : never;
};

export interface Route {
  readonly key: string;
  readonly endpoint: Endpoint;
  readonly handle: (request: object) => unknown;
}

export type CreateRoutes = (context: ServiceContext) => Route[];

/** A missing handler or a wrong reply fails to compile. A public endpoint never answers 401 for a missing session. */
export function defineRoutes<C extends Contract>(
  contract: C,
  createHandlers: (context: ServiceContext) => Handlers<NoInfer<C>>,
): CreateRoutes {
  return (context) => {
    const handlers = createHandlers(context) as Record<string, Route["handle"]>;
    return Object.entries(contract).map(([key, endpoint]) => ({
      key,
      endpoint,
      handle: handlers[key] as Route["handle"],
    }));
  };
}
