/** Reads a project's brief and pinned memories from the daemon, for private mode's prompt. */

import { asRecord, capList, cutText } from "../../common/normalise.ts";
import type { ProjectContext } from "../primary-stage/shapePrompt.ts";
import type { IpcClient } from "../runtime/driftwellIpcClient.ts";
import { CodedError } from "../shared/errors.ts";

export async function readProjectContext(
  client: Pick<IpcClient, "request">,
  id: string,
): Promise<ProjectContext> {
  const { brief, pinned } = await client.request("GET_PROJECT_CONTEXT", { id }).catch((cause) => {
    throw new CodedError(
      "PROJECT_UNAVAILABLE",
      "The local service could not give the project's instructions. Try again, or switch context off to ask without them.",
      { cause },
    );
  });
  return {
    brief: cutText(brief, 32_000),
    pinned: capList(pinned, 100, (entry) => {
      const memory = asRecord(entry);
      return {
        id: cutText(memory.id, 256),
        title: cutText(memory.title, 240),
        text: cutText(memory.text, 100_000),
      };
    }),
  };
}
