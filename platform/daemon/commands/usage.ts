/** What this month's answers have used and cost. */
import { clampNumber } from "../../../common/normalise.ts";
import { refuse, requiredText } from "../../commands.ts";
import { isVendorId } from "../../models/vendors.ts";
import type { CreateCommandGroup } from "../commandGroup.ts";
import type { Spending } from "../services/assistant.ts";

/**
 * Books model calls that were made elsewhere and sums up the spending of the current month. Both
 * commands work on the assistant's records: one adds a call, the other reads totals per vendor
 * from the first of the month and adds them up. Nothing is kept here between commands.
 */
export const usage: CreateCommandGroup = ({ assistant, now }) => ({
  commands: {
    /** A call that private mode made itself. */
    BOOK_MODEL_CALL(args) {
      const { vendor } = args;
      if (!isVendorId(vendor)) throw refuse("VENDOR_UNKNOWN", "That model vendor is not supported.");
      // Turns a value from outside into a whole number, so that tokens and times are booked
      // without fractions. The cost does not go through it and keeps its fractions.
      const count = (value: unknown) => Math.round(clampNumber(value));
      const call = {
        vendor,
        modelId: requiredText(args, "modelId", 256),
        inputTokens: count(args.inputTokens),
        outputTokens: count(args.outputTokens),
        costUsd: clampNumber(args.costUsd),
        latencyMs: count(args.latencyMs),
      };
      // A time that comes out as 0 is replaced by the current one.
      assistant.bookOnce(call, count(args.at) || now());
      return { booked: true };
    },

    async GET_USAGE_DASHBOARD() {
      const today = new Date(now());
      // The month starts at midnight of its first day in this computer's time zone, not in UTC: on
      // 17 May the sums begin with 1 May, 00:00 local time.
      const vendors = assistant.spending(new Date(today.getFullYear(), today.getMonth(), 1).getTime());
      const sum = (pick: (spending: Spending) => number) =>
        vendors.reduce((total, one) => total + pick(one), 0);
      // The average divides the total latency by all calls, so busy vendors weigh more: 900 ms
      // over 3 calls and 500 ms over 1 give 350. Without calls the field is left out, since 0
      // divided by 0 is not a number.
      const calls = sum((one) => one.calls);
      return {
        usage: {
          inputTokens: sum((one) => one.inputTokens),
          outputTokens: sum((one) => one.outputTokens),
          // Every answer comes through a key of the user's own; none is billed to the account.
          costUsd: 0,
          ...(calls > 0 && { averageLatencyMs: Math.round(sum((one) => one.latencyMs) / calls) }),
        },
        budget: { mode: "own keys", blocked: await assistant.isBlocked() },
        vendorSpend: vendors.map(({ vendor, costUsd, calls }) => ({ vendor, estimatedUsd: costUsd, calls })),
      };
    },
  },
});
