/** Who asks, and the shape in which teams, spaces, rooms and whiteboards answer. */
import type { Args, Listener, Reply } from "../commands.ts";

export interface Caller {
  readonly accountId: string;
  /** Tells one computer of a person from another. Several windows may stand behind it. */
  readonly deviceId: string;
}

/** To refuse, a handler throws a CodedError whose text is shown to the user. */
export type Commands = Record<string, (args: Args, caller: Caller) => Reply>;
export type Subscriptions = Record<string, (args: Args, caller: Caller, listener: Listener) => void>;

/** The longest list that a window takes. */
export const LISTED = 100;

/** False when the account is no member. */
export type RemoveMember = (
  actorId: string,
  spaceId: string,
  accountId: string,
  options?: { readonly mayRemoveOwner?: boolean; readonly keepsBoards?: boolean },
) => boolean;
