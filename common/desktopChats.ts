/** How the desktop's chats are told apart, in the account's history and in a computer's own. */
import { pluralize } from "./text.ts";

/** The `tool` of a conversation that was held in the desktop's window. */
export const RECORDING_TOOL = "corvane-desktop";

/** In a computer's history, a conversation of the account has this before its id at the service. */
export const ACCOUNT_COPY_PREFIX = "account:";

export const isAccountCopy = (id: string): boolean => id.startsWith(ACCOUNT_COPY_PREFIX);

/**
 * What a computer's readable export lacks: of what the account encrypts end to end, the computer has only the titles, and
 * a history of years takes minutes to come.
 */
export const describeLack = ({ encrypted = 0, isFetching = false }): string =>
  (encrypted > 0
    ? ` It lacks what was said in ${pluralize(encrypted, "end-to-end encrypted conversation")}: “Download my data” in the web app saves that.`
    : "") +
  (isFetching
    ? " Conversations of your account that have not reached this computer yet are not in it: export again once they have."
    : "");

/** The code with which the history refuses a conversation of the account that the user has deleted, here or elsewhere. */
export const CONVERSATION_DELETED = "CONVERSATION_DELETED";
