/** The list of what left this computer, as the core and the window keep it. */

interface Request {
  readonly destination: string;
  readonly summary: string;
}

/** The poll for the shared settings is listed with its last time only, or it would push every question out. */
export const isRepeatedPoll = (earlier: Request, later: Request): boolean =>
  later.summary === "GET /api/v1/commands/state" &&
  earlier.summary === later.summary &&
  earlier.destination === later.destination;
