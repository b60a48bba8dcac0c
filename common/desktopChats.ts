/** How the desktop's chats are told apart, in the account's history and in a computer's own. */

/** The `tool` of a conversation that was held in the desktop's window. */
export const RECORDING_TOOL = "corvane-desktop";

/** In a computer's history, a conversation of the account has this before its id at the service. */
export const ACCOUNT_COPY_PREFIX = "account:";

export const isAccountCopy = (id: string): boolean => id.startsWith(ACCOUNT_COPY_PREFIX);

/** The code with which the history refuses a conversation of the account that the user has deleted, here or elsewhere. */
export const CONVERSATION_DELETED = "CONVERSATION_DELETED";
