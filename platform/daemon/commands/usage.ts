/** What this month's answers have used and cost. */
import { clampNumber } from "../../../common/normalise.ts";
import { refuse, requiredText } from "../../commands.ts";
import { usageOf } from "../../models/catalogue.ts";
import { isVendorId } from "../../models/vendors.ts";
import type { CreateCommandGroup } from "../commandGroup.ts";
import { hasUnknownCost, type Spending } from "../services/assistant.ts";

export const usage: CreateCommandGroup = ({ assistant, now }) => ({
  commands: {
    /** A call that private mode made itself. `reply` holds the vendor's token counts and none of its words. */
    BOOK_MODEL_CALL(args) {
      const { vendor } = args;
      if (!isVendorId(vendor)) throw refuse("VENDOR_UNKNOWN", "That model vendor is not supported.");
      const model = { vendor, modelId: requiredText(args, "modelId", 256) };
      const used = usageOf(model, args.reply);
      const call = { ...model, ...used, latencyMs: Math.round(clampNumber(args.latencyMs)) };
      assistant.book(call);
      return { ...used, costUnknown: hasUnknownCost(call) };
    },

    async GET_USAGE_DASHBOARD() {
      const today = new Date(now());
      const vendors = assistant.spending(new Date(today.getFullYear(), today.getMonth(), 1).getTime());
      const sum = (pick: (spending: Spending) => number) =>
        vendors.reduce((total, one) => total + pick(one), 0);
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
