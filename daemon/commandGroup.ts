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

/** The names of the fields, at any depth, that a value has beside those of its type. */
type Surplus<Given, Known> = Given extends readonly (infer Item)[]
  ? Known extends readonly (infer KnownItem)[]
    ? Surplus<Item, KnownItem>
    : never
  : Given extends object
    ? Known extends object
      ? {
          [Field in keyof Given]-?: Field extends keyof Known
            ? Surplus<NonNullable<Given[Field]>, NonNullable<Known[Field]>>
            : Field;
        }[keyof Given]
      : never
    : never;

type SurplusIn<C, Handler> = C extends DaemonCommand
  ? Handler extends (...args: never[]) => infer Answer
    ? Surplus<Awaited<Answer>, ReplyOf<C>>
    : never
  : never;

/** Refuses the commands that answer more than the application knows. */
export type WithKnownReplies<Commands> = {
  readonly [C in keyof Commands]: [SurplusIn<C, Commands[C]>] extends [never]
    ? unknown
    : { readonly "The application knows no such field of the reply": SurplusIn<C, Commands[C]> };
};

/** TypeScript lets a function answer more than it promises, so that a renamed optional field would go unnoticed. */
export const defineCommands = <const Commands extends NonNullable<CommandGroup["commands"]>>(
  commands: Commands & WithKnownReplies<Commands>,
): Commands => commands;

export type CreateCommandGroup = (services: Services) => CommandGroup;

type Groups = Readonly<Record<string, CreateCommandGroup>>;
type Answered<All extends Groups, Part extends keyof CommandGroup> = {
  [G in keyof All]: ReturnType<All[G]> extends { readonly [P in Part]: infer Handlers }
    ? keyof Handlers
    : never;
}[keyof All];
type Unanswered<All extends Groups> =
  | Exclude<DaemonCommand, Answered<All, "commands">>
  | Exclude<DaemonSubscriptionName, Answered<All, "subscriptions">>;

/** Refuses to compile while no group answers something that the application can ask. */
export const createEveryGroup = <All extends Groups>(
  groups: All & Readonly<Record<Unanswered<All>, "answered by a group">>,
  services: Services,
): CommandGroup[] => Object.values<CreateCommandGroup>(groups).map((create) => create(services));
