/**
 * Finds the teams, spaces, rooms and whiteboards that a command means. What a signed-in user makes lies with the
 * account, where other people meet it. What was made without an account stays on this computer, also afterwards.
 */

import { randomUUID } from "node:crypto";
import type { ArgsOf, DaemonCommand, ReplyOf, Sent } from "#core/runtime/daemonCommands.ts";
import { type Args, type Listener, type Reply, refuseCommand, takeWithinBytes } from "#node/commands.ts";
import type { Database } from "#node/database.ts";
import { createPeople } from "#node/people/index.ts";
import { MAX_TEAMS } from "#node/people/teams.ts";
import { type Caller, type Commands, LISTED } from "#node/people/types.ts";
import type { WithKnownReplies } from "../commandGroup.ts";
import type { AccountService } from "./accountService.ts";
import type { Privacy } from "./privacy.ts";
import type { Session } from "./session.ts";

/** The commands that list what lies in both places: the field of the reply, and how long it may be. */
const LISTS: Record<string, [field: string, max: number]> = {
  LIST_TEAMS: ["teams", MAX_TEAMS],
  LIST_SPACES: ["spaces", LISTED],
  LIST_WHITEBOARDS: ["whiteboards", LISTED],
};

type Served = ReturnType<typeof createPeople>["commands"];
type Command = keyof Served;
type Subscription = keyof ReturnType<typeof createPeople>["subscriptions"];

/** Every command and subscription, as a function of its own. */
export type RoutedCommands = {
  readonly [C in Command]: (args: Args, call: { signal: AbortSignal }) => Promise<ReturnType<Served[C]>>;
};
export type RoutedSubscriptions = {
  readonly [S in Subscription]: (args: Args, listener: Listener) => Promise<undefined>;
};

/** The commands that the window sends, with the application's own arguments and replies. Others pass between daemon and service. */
type FromWindow = {
  readonly [C in DaemonCommand & Command]: (
    args: Args<keyof ArgsOf<C> & string>,
    caller: Caller,
  ) => Sent<ReplyOf<C>>;
};

/** The one person of this computer. */
function ownId(db: Database): string {
  db.exec("CREATE TABLE IF NOT EXISTS accounts (id TEXT PRIMARY KEY, email TEXT NOT NULL, name TEXT) STRICT");
  db.prepare("INSERT INTO accounts SELECT ?, '', 'You' WHERE NOT EXISTS (SELECT 1 FROM accounts)").run(
    randomUUID(),
  );
  return String(db.prepare("SELECT id FROM accounts").pluck().get());
}

export function createPeopleRouter(options: {
  db: Database;
  now: () => number;
  session: Session;
  accountService: AccountService;
  privacy: Pick<Privacy, "isLocalOnly">;
}) {
  const { db, now, session, accountService, privacy } = options;
  const caller = { accountId: ownId(db), deviceId: "this computer" };
  const here = createPeople({
    db,
    now,
    sendInvitation() {
      throw refuseCommand(
        "NO_ACCOUNT",
        "This team was made without an account and stays on this computer. Sign in and make a new team to invite people.",
      );
    },
  });
  const commands: Commands = here.commands satisfies FromWindow & WithKnownReplies<Served>;

  async function liesHere({ id, spaceId, roomId, boardId }: Args): Promise<boolean> {
    const named = id ?? spaceId ?? roomId ?? boardId;
    // With "Local only", lists and new things are this computer's; what lies with the account is refused.
    if (named === undefined && privacy.isLocalOnly()) return true;
    return here.holds(String(named)) || !(await session.status()).authenticated;
  }

  async function askAnywhere(command: Command, args: Args, signal: AbortSignal): Promise<Reply> {
    const askHere = () => commands[command]?.(args, caller) ?? {};
    if (await liesHere(args)) return askHere();
    const reply = await accountService.askPeople(command, args, signal);
    const list = LISTS[command];
    if (!list) return reply;
    const [field, max] = list;
    // The account's give way: this computer's stand nowhere else.
    const own = [askHere()[field]].flat();
    return {
      [field]: takeWithinBytes([...[reply[field] ?? []].flat().slice(0, max - own.length), ...own]),
    };
  }

  return {
    liesHere,
    commands: Object.keys(commands) as Command[],
    subscriptions: Object.keys(here.subscriptions) as Subscription[],

    /** The service answers with the same functions as this computer. */
    async ask<C extends Command>(
      command: C,
      args: Args,
      signal: AbortSignal,
    ): Promise<ReturnType<Served[C]>> {
      return (await askAnywhere(command, args, signal)) as ReturnType<Served[C]>;
    },

    async follow(subscription: Subscription, args: Args, listener: Listener): Promise<undefined> {
      if (await liesHere(args)) here.subscriptions[subscription](args, caller, listener);
      else await accountService.follow(`/v1/people/${subscription}`, args, listener);
    },
  };
}
