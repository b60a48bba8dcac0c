/**
 * Every request that the desktop window may send to the core process, in one table, with the types that
 * follow from it. Nothing here knows the shell or Node.js, so windows may import it for its types.
 */
import { account } from "./contract/account.ts";
import { agents } from "./contract/agents.ts";
import { artifacts } from "./contract/artifacts.ts";
import { browser } from "./contract/browser.ts";
import { capture } from "./contract/capture.ts";
import { chat } from "./contract/chat.ts";
import { collaboration } from "./contract/collaboration.ts";
import { commands } from "./contract/commands.ts";
import { connections } from "./contract/connections.ts";
import type { EVENTS } from "./contract/events.ts";
import { files } from "./contract/files.ts";
import { history } from "./contract/history.ts";
import { identity } from "./contract/identity.ts";
import { integrations } from "./contract/integrations.ts";
import { models } from "./contract/models.ts";
import { primaryStage } from "./contract/primaryStage.ts";
import { privacy } from "./contract/privacy.ts";
import { projects } from "./contract/projects.ts";
import { retrieval } from "./contract/retrieval.ts";
import { routines } from "./contract/routines.ts";
import { sync } from "./contract/sync.ts";
import { system } from "./contract/system.ts";
import { teams } from "./contract/teams.ts";
import { tesk } from "./contract/tesk.ts";
import { vault } from "./contract/vault.ts";
import { work } from "./contract/work.ts";
import type { Infer, SchemaNode } from "./schema.ts";

/** The version of the contract as a whole. */
export const BRIDGE_VERSION = 1;

export interface BridgeMethodDef {
  readonly summary: string;
  /** Null: the method takes no payload. */
  readonly params: SchemaNode | null;
  readonly result: SchemaNode;
}

export interface BridgeNamespaceDef {
  readonly summary: string;
  readonly methods: { readonly [method: string]: BridgeMethodDef };
}

/** The order of the namespaces and of their methods is the order in which capabilities are listed. */
export const NAMESPACES = {
  chat,
  commands,
  account,
  models,
  projects,
  artifacts,
  routines,
  teams,
  collaboration,
  identity,
  vault,
  sync,
  work,
  browser,
  capture,
  files,
  retrieval,
  primaryStage,
  history,
  connections,
  privacy,
  integrations,
  system,
  agents,
  tesk,
} as const satisfies { readonly [namespace: string]: BridgeNamespaceDef };

export type Namespace = keyof typeof NAMESPACES;
type Methods<N extends Namespace> = (typeof NAMESPACES)[N]["methods"];
export type Method<N extends Namespace> = keyof Methods<N> & string;

/** A method's address, such as "chat.send". */
export type Channel = { [N in Namespace]: `${N}.${Method<N>}` }[Namespace];

type Definition<C extends Channel> = C extends `${infer N extends Namespace}.${infer M}`
  ? M extends keyof Methods<N>
    ? Methods<N>[M]
    : never
  : never;

/** What a method takes; undefined when it takes nothing. */
export type Payload<C extends Channel> =
  Definition<C> extends { params: infer P extends SchemaNode } ? Infer<P> : undefined;

/** What a method answers with when it succeeds. */
export type Result<C extends Channel> = Definition<C> extends { result: infer R } ? Infer<R> : never;

export type EventChannel = keyof typeof EVENTS;
export type EventPayload<E extends EventChannel> = Infer<(typeof EVENTS)[E]["payload"]>;

export interface BridgeError {
  code: string;
  /** Written for the user. */
  message: string;
  details?: unknown;
}

/** Every answer of the bridge. Only a caller that may not call at all gets none. */
export type BridgeEnvelope<T = unknown> = { ok: true; data: T } | { ok: false; error: BridgeError };

type Call<P, R> = [P] extends [undefined]
  ? () => Promise<BridgeEnvelope<R>>
  : (payload: P) => Promise<BridgeEnvelope<R>>;

type Subscribers<N extends Namespace> = {
  [E in EventChannel as E extends `${N}.${infer Name}` ? `on${Capitalize<Name>}` : never]: (
    listener: (payload: EventPayload<E>) => void,
  ) => () => void;
};

/** The object `corvaneDesktop` that the desktop window's page finds. */
export type CorvaneDesktop = { readonly bridgeVersion: number } & {
  readonly [N in Namespace]: {
    readonly [M in Method<N>]: Call<Payload<`${N}.${M}` & Channel>, Result<`${N}.${M}` & Channel>>;
  } & Subscribers<N>;
};

export interface MethodRecord extends BridgeMethodDef {
  readonly namespace: Namespace;
  readonly method: string;
  readonly channel: Channel;
}

export function listMethods(): MethodRecord[] {
  return Object.entries<BridgeNamespaceDef>(NAMESPACES).flatMap(([namespace, { methods }]) =>
    Object.entries(methods).map(([method, definition]) => ({
      namespace: namespace as Namespace,
      method,
      channel: `${namespace}.${method}` as Channel,
      ...definition,
    })),
  );
}

/** Only names that the table itself defines are found, so "toString" isn't. */
export function getMethod(namespace: string, method: string): BridgeMethodDef | undefined {
  if (!Object.hasOwn(NAMESPACES, namespace)) return undefined;
  const { methods }: BridgeNamespaceDef = NAMESPACES[namespace as Namespace];
  return Object.hasOwn(methods, method) ? methods[method] : undefined;
}
