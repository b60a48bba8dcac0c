/**
 * Prices private mode's calls and has them counted in the daemon's usage. While the daemon is away they wait in a
 * file. No word of a question or an answer goes to either.
 */

import type { VendorId } from "#common/vendors.ts";
import { readJsonFileSync, writeOwnerFileSync } from "#node/ownerFiles.ts";
import { sharePending } from "#node/queue.ts";
import type { Traffic } from "#node/vendors/spent.ts";
import type { ListedModel } from "#node/vendors/vendors.ts";
import type { Result } from "../bridge/contract.ts";
import type { ArgsOf } from "../runtime/daemonCommands.ts";
import type { IpcClient } from "../runtime/driftwellIpcClient.ts";

export interface VendorCall extends Traffic {
  readonly vendor: VendorId;
  readonly modelId: string;
  /** What its vendor's list says of the model. */
  readonly listed?: ListedModel | undefined;
  readonly latencyMs: number;
}

export type CallUsage = Result<"primaryStage.dispatch">["usage"];
export type BookedCall = Pick<VendorCall, "vendor" | "modelId"> & CallUsage;

export async function priceCall({
  vendor,
  modelId,
  listed,
  latencyMs,
  ...traffic
}: VendorCall): Promise<CallUsage> {
  // The tables are large, and the window's start is not to wait for them.
  const { spentOn } = await import("#node/vendors/spent.ts");
  const model = { vendor, modelId, ...(listed && { listed }) };
  const { inputTokens, outputTokens, costUsd, isPriceUnknown } = spentOn(model, {
    ...traffic,
    workedMs: latencyMs,
  });
  return {
    ...{ inputTokens, outputTokens, costUsd, latencyMs },
    ...(isPriceUnknown && { costUnknown: true }),
  };
}

export function createUsageBook({
  client,
  filePath,
}: {
  client: Pick<IpcClient, "request">;
  filePath: string;
}) {
  const stored = readJsonFileSync(filePath);
  const waiting: ArgsOf<"BOOK_MODEL_CALL">[] = Array.isArray(stored) ? stored : [];
  const save = () => writeOwnerFileSync(filePath, JSON.stringify(waiting));

  /** Hands the waiting calls to the daemon. What it does not take is tried again the next time. */
  const flush = sharePending(async () => {
    try {
      for (let call = waiting[0]; call; call = waiting[0]) {
        await client.request("BOOK_MODEL_CALL", call);
        waiting.shift();
        save();
      }
    } catch {
      // The daemon is away.
    }
  });

  return {
    flush,
    async book(call: BookedCall): Promise<void> {
      waiting.push({ ...call, at: Date.now() });
      save();
      await flush();
    },
  };
}
