/**
 * What a group of commands is made of; index.ts tells how to add one. Names, arguments and replies stand in the
 * application's table of commands.
 */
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
} from "#core/runtime/daemonCommands.ts";
import type { Args, Reply, Subscriber } from "#node/commands.ts";
import type { Services } from "./services.ts";

/** The call that a command came with. */
export interface Call {
  /** Aborted when the peer has gone: nobody waits for the answer any more, and nobody should pay for it. */
  readonly signal: AbortSignal;
}

type Awaitable<T> = T | Promise<T>;

export interface CommandGroup {
  /** The returned object is the reply. To refuse, throw a CodedError: its text is shown to the user. */
  readonly commands?: {
    readonly [C in DaemonCommand]?: (args: Unread<ArgsOf<C>>, call: Call) => Awaitable<Sent<ReplyOf<C>>>;
  };
  /** The returned fields stand beside `ok: true` in the opening line. */
  readonly subscriptions?: {
    readonly [S in DaemonSubscriptionName]?: (
      args: Unread<SubscriptionArgs<S>>,
      subscriber: Subscriber<Sent<EventOf<S>>>,
    ) => Awaitable<Sent<OpeningOf<S>> | undefined>;
  };
  /** Ends what the group does on its own. The data is still open. */
  readonly close?: () => void;
}

/** A group as the server sees it, which passes on whatever comes. */
export interface ServedGroup {
  readonly commands?: Readonly<Record<string, ((args: Args, call: Call) => Awaitable<Reply>) | undefined>>;
  readonly subscriptions?: Readonly<
    Record<string, ((args: Args, subscriber: Subscriber) => Awaitable<Reply | undefined>) | undefined>
  >;
}

export type CreateCommandGroup = (services: Services) => CommandGroup;
