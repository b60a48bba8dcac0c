/** What a group of commands is made of; index.ts tells how to add one. */
import type { Args, Reply, Subscriber } from "#node/commands.ts";
import type { Services } from "./services.ts";

/** The call that a command came with. */
export interface Call {
  /** Aborted when the peer has gone: nobody waits for the answer any more, and nobody should pay for it. */
  readonly signal: AbortSignal;
}

export interface CommandGroup {
  /** The returned object is the reply. To refuse, throw a CodedError: its text is shown to the user. */
  readonly commands?: Record<string, (args: Args, call: Call) => Reply | Promise<Reply>>;
  /** The returned fields stand beside `ok: true` in the opening line. */
  readonly subscriptions?: Record<
    string,
    (args: Args, subscriber: Subscriber) => Reply | undefined | Promise<Reply | undefined>
  >;
  /** Ends what the group does on its own. The data is still open. */
  readonly close?: () => void;
}

export type CreateCommandGroup = (services: Services) => CommandGroup;
