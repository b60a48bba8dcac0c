/** What the last pull of the account's history has told. There is none before an account's first. */
import type { Documents } from "../documents.ts";

export interface PullState {
  readonly cursor: number;
  /** The account's conversations are encrypted end to end, with a key that this computer doesn't have. */
  readonly isEndToEnd: boolean;
  readonly isManualOnly: boolean;
  /** The account has conversations that are not here yet. */
  readonly hasMore?: boolean | undefined;
  /** Earlier versions did not note which copies a model on this computer has answered. */
  readonly knowsLocal?: true | undefined;
}

const STATE = "account-history";

export const readPullState = (documents: Pick<Documents, "get">) =>
  documents.get<PullState | null>(STATE, null);

export const writePullState = (documents: Documents, state: PullState | null): void =>
  documents.set(STATE, state);
