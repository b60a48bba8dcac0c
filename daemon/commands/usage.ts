/** What this month's answers have used and cost. */
import { groupBy, sumBy } from "#common/figures.ts";
import { clampNumber } from "#common/normalise.ts";
import { isVendorId } from "#common/vendors.ts";
import { refuseCommand, requiredText } from "#node/commands.ts";
import { type CreateCommandGroup, defineCommands } from "../commandGroup.ts";
import { isBlocked } from "../services/spendingLimits.ts";

export const usage = (({ usage, now }) => ({
  commands: defineCommands({
    /** A call that private mode made itself. */
    BOOK_MODEL_CALL(args) {
      const { vendor } = args;
      // Besides refusing unknown vendors, this check narrows the type, so the call below can carry
      // the vendor without a cast.
      if (!isVendorId(vendor)) throw refuseCommand("VENDOR_UNKNOWN", "That model vendor is not supported.");
      // Tokens, milliseconds and the time are booked as whole numbers. The cost goes through
      // clampNumber alone, since rounding would turn a fraction of a dollar into 0 or 1.
      const count = (value: unknown) => Math.round(clampNumber(value));
      const call = {
        vendor,
        modelId: requiredText(args, "modelId", 256),
        inputTokens: count(args.inputTokens),
        outputTokens: count(args.outputTokens),
        costUsd: clampNumber(args.costUsd),
        latencyMs: count(args.latencyMs),
      };
      // A time that comes out as 0 counts as not given, and the daemon's clock is used instead.
      usage.bookPrivateCall(call, count(args.at) || now());
      return { booked: true };
    },

    async GET_USAGE_DASHBOARD() {
      const { scope, spending, averageQuality } = await usage.readMonth();
      // Divides the summed latency further down: 3,000 ms over 4 answers give 750. With no answers
      // the average is left out, as it would be a division by zero.
      const answered = sumBy(spending, (row) => row.answered);
      const ownKeys = spending.filter((row) => row.key_source === "own");
      // Any row whose key source is not "own" lands here, so every row is in exactly one of the
      // two groups. Tokens are summed over both, but costUsd covers only this group; spending on
      // own keys appears under vendorSpend, the dearest vendor first.
      const managed = spending.filter((row) => row.key_source !== "own");
      return {
        scope,
        usage: {
          inputTokens: sumBy(spending, (row) => row.tokens_in),
          outputTokens: sumBy(spending, (row) => row.tokens_out),
          costUsd: sumBy(managed, (row) => row.cost_usd),
          ...(answered > 0 && {
            averageLatencyMs: Math.round(sumBy(spending, (row) => row.latency_ms) / answered),
          }),
          ...(averageQuality && { averageQuality }),
        },
        budget: {
          mode: managed.length > 0 ? "shared keys" : "own keys",
          blocked: isBlocked(usage.readLimits()),
        },
        vendorSpend: [...groupBy(ownKeys, (row) => row.vendor)]
          .map(([vendor, rows]) => ({
            vendor,
            estimatedUsd: sumBy(rows, (row) => row.cost_usd),
            calls: sumBy(rows, (row) => row.calls),
          }))
          .sort((a, b) => b.estimatedUsd - a.estimatedUsd),
      };
    },
  }),
})) satisfies CreateCommandGroup;
