/**
 * Models that take some questions in OpenAI's newer form alone, as their vendor has said: mostly deployments at Azure,
 * whose names don't tell what they stand for.
 */
import { asksForNewerForm } from "#node/vendors/refusals.ts";
import type { KeyedCandidate } from "../../services/assistant/models.ts";
import type { Json } from "./dialects/dialect.ts";

const MOST_KEPT = 5_000;

interface Asked {
  readonly accountId: string;
  readonly body: Json;
}

export function createNewerForm() {
  const known = new Set<string>();
  /**
   * The same model may take questions without tools as they come. Each account learns for itself, as refusals can repeat a
   * program's own words.
   */
  const nameQuestion = ({ connection, modelId }: KeyedCandidate, { accountId, body: { tools } }: Asked) => {
    const hasTools = Array.isArray(tools) && tools.length > 0;
    return [accountId, connection.vendor, connection.endpoint, modelId, hasTools].join(" ");
  };

  return {
    isNeededBy: (candidate: KeyedCandidate, asked: Asked): boolean =>
      known.has(nameQuestion(candidate, asked)),

    /** Learns from the vendor's refusal, if it is one because of the question's form. */
    async listen(candidate: KeyedCandidate, asked: Asked, response: Response): Promise<void> {
      const isRefusal = response.status === 400 || response.status === 404;
      if (!isRefusal || !asksForNewerForm(candidate.connection.vendor, await response.clone().text())) return;
      if (known.size >= MOST_KEPT) known.clear();
      known.add(nameQuestion(candidate, asked));
    },
  };
}
