/** Stands for the title of an end-to-end encrypted conversation wherever that can't be opened. */
export const PRIVATE_TITLE = "Private conversation";
