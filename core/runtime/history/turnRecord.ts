/** Puts an answered turn into the local history, where both its halves belong to one conversation. */
import { answerIdOf } from "#common/chat/mergeMessages.ts";
import { RECORDING_TOOL } from "#common/desktopChats.ts";
import { cutText } from "#common/normalise.ts";
import { isDiskFull } from "#node/errors.ts";
import type { IpcClient } from "../driftwellIpcClient.ts";

export interface AnsweredTurn {
  /** The question's id. The answer's follows from it. */
  readonly turnId?: string | undefined;
  readonly sessionId: string;
  readonly prompt: string;
  readonly content: string;
  readonly vendor: string;
  readonly model: string;
  /** When the history or another device has recorded it. Without this, it is new. */
  readonly recordedAt?: string | undefined;
  /** The project in which it was asked. Empty for none; left out where nobody knows. */
  readonly projectId?: string | undefined;
  /** Whose account was signed in on the other device that has recorded it. Here the daemon knows. */
  readonly owner?: string | undefined;
}

/** What was said in private mode lies in the vault alone, and goes along with later questions of private mode only. */
export type TurnMode = "smart" | "private";

/** Where a turn that was to be saved is missing: in any history, for which a full disk may be the reason, or on the other devices. */
export type UnsavedTurn = "history" | "devices" | "disk-full";

export const explainUnsaved = (failure: unknown): UnsavedTurn =>
  isDiskFull(failure) ? "disk-full" : "history";

export interface TurnKeeper {
  /** Never fails, since the turn has been answered; says where it is missing when the vault did not take it. */
  keep(turn: AnsweredTurn, mode: TurnMode): Promise<UnsavedTurn | undefined>;
}

export const createTurnRecord =
  (client: IpcClient, sharedHistory?: TurnKeeper) =>
  async (turn: AnsweredTurn): Promise<UnsavedTurn | undefined> => {
    const { turnId, sessionId, prompt, content, vendor, model, recordedAt } = turn;
    const capture = (kind: "prompt" | "response", payload: string, id: string | undefined) =>
      client.request("CAPTURE", {
        raw_vendor: vendor,
        vendor_session_id: sessionId,
        client: RECORDING_TOOL,
        client_version: "0.1.0",
        mode: "smart",
        model,
        payload_kind: kind,
        payload,
        message_id: id,
        captured_at: recordedAt,
        project_id: turn.projectId,
        owner: turn.owner,
      });
    const { captured, captured_at, project_id } = await capture("prompt", prompt, turnId);
    const projectId = cutText(project_id, 64);
    // With private memory the daemon takes nothing, and the encrypted vault alone keeps the turn.
    if (captured === false) return sharedHistory?.keep({ ...turn, projectId }, "private");
    await capture("response", content, turnId && answerIdOf(turnId));
    const kept = { ...turn, projectId, recordedAt: cutText(captured_at, 64) || undefined };
    return sharedHistory?.keep(kept, "smart");
  };
