/** Books each call of a turn in the ledger and the audit log, failed and stopped ones too: vendors bill them. */
import { randomUUID } from "node:crypto";
import type { Usage } from "#common/chat/wire.ts";
import { noteUse } from "#node/errors.ts";
import { cacheSavingOf, costOf } from "#node/vendors/catalogue.ts";
import { vendorOf } from "#node/vendors/chatModels.ts";
import type { ServiceContext } from "../../context.ts";
import { createAudit } from "../audit.ts";
import { callingProgram } from "../auth/callingProgram.ts";
import { createDiskReserve, KEPT_FOR_SIGNING_IN } from "../diskReserve.ts";
import { createCalls } from "../ledger/calls.ts";
import { createRareLog } from "../rareLog.ts";
import { createKeyShares } from "./keyShares.ts";
import { findPayingTeam, nameSharedKey } from "./keys.ts";
import type { BookedCall, Turn } from "./types.ts";

export type TurnLedger = ReturnType<ReturnType<typeof createLedger>["open"]>;

const ROLES = new Map([
  ["Combine", "synthesizer"],
  ["Verify", "verifier"],
]);

/** A call's part in its turn, from the label of its stage. */
export const roleOf = (label: string): string => ROLES.get(label) ?? label.toLowerCase().replaceAll(" ", "_");

/** Of all calls of a turn: vendors bill what they had answered when it broke off. */
export function sumUp(calls: readonly BookedCall[]): Usage {
  const sum = (figure: "inputTokens" | "outputTokens" | "costUsd") =>
    calls.reduce((total, call) => total + call[figure], 0);
  const [input_tokens, output_tokens] = [sum("inputTokens"), sum("outputTokens")];
  return {
    ...{ input_tokens, output_tokens, total_tokens: input_tokens + output_tokens },
    cost_usd: sum("costUsd"),
    ...(calls.some(({ isPriceUnknown }) => isPriceUnknown) && { cost_unknown: true }),
  };
}

export function createLedger({ use }: ServiceContext) {
  const [calls, audit, logRarely] = [use(createCalls), use(createAudit), use(createRareLog)];
  const [reserve, shares] = [use(createDiskReserve), use(createKeyShares)];
  /** The vendor has been paid: a full disk must neither hold up the answer nor keep its cost out of the budgets. */
  const keepAccount = (write: () => void) => noteUse(() => reserve.spend(write, KEPT_FOR_SIGNING_IN));

  return {
    open(
      turn: Turn,
      details: {
        taskClass: string;
        countRedactions(): Record<string, number>;
        /** Of earlier messages that were left out, and of what would have stood in the request twice. */
        compactedTokens: number;
        repeatedTokens: number;
        /** How many passages of outside texts the model did not get. */
        heldBack?: number;
      },
    ) {
      const { accountId, purpose, privacyMode, projectId } = turn;
      // Asked now: an answer may be booked at the end of a stream, outside the request.
      const program = callingProgram();
      const booked: BookedCall[] = [...(turn.lostCalls ?? [])];
      const sum = (
        figure: "inputTokens" | "outputTokens" | "costUsd" | "cacheReadTokens" | "reasoningTokens",
      ) => booked.reduce((total, call) => total + (call[figure] ?? 0), 0);

      /** Every call that answered would have been sent what was left out. */
      function savingOf(call: BookedCall, tokens: number) {
        const isSaved = tokens > 0 && call.role === "answer" && !call.errorCode;
        return isSaved ? { tokens, costUsd: costOf(call, tokens, 0) } : undefined;
      }

      function describe(call: BookedCall) {
        const redactions = details.countRedactions();
        return {
          conversationId: turn.conversationId,
          turnId: turn.runId ?? turn.id,
          turnIndex: turn.turnIndex,
          workItemId: turn.workItemId,
          personaId: turn.personaId,
          program,
          taskClass: details.taskClass,
          role: call.role,
          compacted: savingOf(call, details.compactedTokens),
          repeated: savingOf(call, details.repeatedTokens),
          fromCache: call.cacheReadTokens
            ? { tokens: call.cacheReadTokens, costUsd: cacheSavingOf(call, call.cacheReadTokens) }
            : undefined,
          // Both are counted once for the turn, however many models saw it.
          quarantines: booked.length === 0 ? details.heldBack : undefined,
          redactions: booked.length === 0 && Object.keys(redactions).length > 0 ? redactions : undefined,
        };
      }

      return {
        booked: booked as readonly BookedCall[],
        sum,

        book(call: BookedCall): void {
          const { vendor, modelId, keySource, keyTeamId, inputTokens, outputTokens, costUsd, latencyMs } =
            call;
          const status = call.errorCode ? "error" : "ok";
          const shared = { accountId, vendor, modelId, status, privacyMode } as const;
          const entry = {
            ...shared,
            id: randomUUID(),
            purpose,
            teamId: findPayingTeam(turn, { source: keySource, teamId: keyTeamId }),
            projectId,
            keySource,
            inputTokens,
            outputTokens,
            costUsd,
            isPriceUnknown: call.isPriceUnknown === true,
            latencyMs,
            // An incognito turn leaves only the figures that limits need.
            ...(privacyMode !== "incognito" && describe(call)),
          };
          keepAccount(() => void calls.book(entry));
          keepAccount(() =>
            audit.append({
              ...shared,
              kind: "model_call",
              callType: keySource === "shared" ? "managed" : "byok",
              tokensIn: inputTokens,
              tokensOut: outputTokens,
            }),
          );
          booked.push(call);
          if (call.errorCode === "PROVIDER_RATE_LIMITED")
            shares.noteRefusal(accountId, { vendor, source: keySource, teamId: keyTeamId });
          if (keySource === "shared" && ["PROVIDER_AUTH", "PROVIDER_QUOTA"].includes(call.errorCode ?? ""))
            logRarely(
              `${vendorOf(vendor).label} refuses ${nameSharedKey(vendor)}. See whether it is valid and paid.`,
            );
        },
      };
    },
  };
}
