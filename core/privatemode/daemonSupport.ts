/** What private mode asks of the daemon. No word of a question or an answer goes there. */
import { asRecord, capList, clampNumber, cutText } from "../../common/normalise.ts";
import type { Result } from "../bridge/contract.ts";
import type { ProjectContext } from "../primary-stage/shapePrompt.ts";
import type { IpcClient } from "../runtime/driftwellIpcClient.ts";

/**
 * One answered model call as bookCall takes it: every field but the reply goes to the daemon as it
 * stands.
 */
export interface VendorCall {
  readonly vendor: string;
  readonly modelId: string;
  /** The vendor's parsed reply. */
  readonly reply: unknown;
  readonly latencyMs: number;
}

export type CallUsage = Result<"primaryStage.dispatch">["usage"];

/**
 * Both methods cut or clamp the daemon's replies before passing them on, so callers get bounded
 * values even from a malformed reply.
 */
export function createDaemonSupport(client: Pick<IpcClient, "request">) {
  return {
    async readProject(id: string): Promise<ProjectContext> {
      const { brief, pinned } = await client.request("GET_PROJECT_CONTEXT", { id });
      return {
        brief: cutText(brief, 32_000),
        pinned: capList(pinned, 100, (entry) => {
          // The text in after follows the memory: shapePrompt searches it for a secret that runs
          // over the end, but keeps it out of the prompt.
          const memory = asRecord(entry);
          return {
            id: cutText(memory.id, 256),
            title: cutText(memory.title, 240),
            text: cutText(memory.text, 100_000),
            after: cutText(memory.after, 100_000),
          };
        }),
      };
    },

    /** Has the call priced and counted in this month's usage. */
    async bookCall({ reply, ...call }: VendorCall): Promise<CallUsage> {
      // The reply also holds the answer, so these four fields alone are picked from it; spreading
      // the whole reply would send the chat's words along.
      const { usage, usageMetadata, model, modelVersion } = asRecord(reply);
      const booked = await client.request("BOOK_MODEL_CALL", {
        ...call,
        reply: { usage, usageMetadata, model, modelVersion },
      });
      // Latency is the caller's own measurement; the other figures are the daemon's.
      return {
        inputTokens: clampNumber(booked.inputTokens),
        outputTokens: clampNumber(booked.outputTokens),
        costUsd: clampNumber(booked.costUsd),
        latencyMs: call.latencyMs,
        ...(booked.costUnknown === true && { costUnknown: true }),
      };
    },
  };
}
