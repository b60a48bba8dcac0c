/** The list of what left this computer, as the core and the window keep it. */

interface Request {
  readonly destination: string;
  readonly summary: string;
}

/** Daemon and window read from the account's service every few seconds. Such a request has no body. */
export const isPoll = ({ summary }: Request): boolean => summary.startsWith("GET /api/v1/");

/** A poll is listed with its last time only, or it would push every question out. */
export const isRepeatedPoll = (earlier: Request, later: Request): boolean =>
  isPoll(later) && earlier.summary === later.summary && earlier.destination === later.destination;
