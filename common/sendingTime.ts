/** What a slow line carries in a millisecond (200 kbit/s). Over one, large files and long chats would else never arrive. */
const SLOW_LINE_BYTES = 25;
/** The service waits no longer for the end of a request. */
const LONGEST_SENDING_MS = 300_000;

/** How much longer a request of this length may take than one without a body, in whole milliseconds. */
export const sendingTimeOf = (length: number): number =>
  Math.min(Math.ceil(length / SLOW_LINE_BYTES), LONGEST_SENDING_MS);
