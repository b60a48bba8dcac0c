/** What the service has spent on a request whose reply never came, or came without its end. It knows that for a while. */
import type { Usage } from "#common/chat/wire.ts";
import { nextChance } from "../../../lib/api/connection.ts";
import { isRetryable } from "../../../lib/api/errors.ts";
import { getTurnUsage } from "../api.ts";
import type { Turn } from "./turn.ts";

/** The service keeps the figures of its latest turns only. */
const LONGEST_WAIT_MS = 600_000;

/** Where the connection was lost, the answer comes once it is back. */
export function findLostFigures(turnId: string, { privacy }: Turn): Promise<Usage | undefined> {
  const ask = () => getTurnUsage(turnId, { privacyMode: privacy });
  const askOnceBack = (failure: unknown) =>
    isRetryable(failure) ? nextChance(LONGEST_WAIT_MS).then(ask) : undefined;
  return ask()
    .catch(askOnceBack)
    .catch(() => undefined);
}
