/** Puts an answered turn into the local history, where both its halves belong to one conversation. */
import type { IpcClient } from "./driftwellIpcClient.ts";

export interface AnsweredTurn {
  readonly sessionId: string;
  readonly prompt: string;
  readonly content: string;
  readonly vendor: string;
  readonly model: string;
}

/** What was said in private mode is never given to a model with a later question. */
export type TurnMode = "smart" | "private";

export const createTurnRecord =
  (client: IpcClient, mode: TurnMode) =>
  async ({ sessionId, prompt, content, vendor, model }: AnsweredTurn): Promise<void> => {
    const capture = (kind: "prompt" | "response", payload: string) =>
      client.request("CAPTURE", {
        raw_vendor: vendor,
        vendor_session_id: sessionId,
        client: "corvane-desktop",
        client_version: "0.1.0",
        mode,
        model,
        payload_kind: kind,
        payload,
      });
    await capture("prompt", prompt);
    await capture("response", content);
  };
