/** Ninety days of calls to models. */

import { defaultModelOf } from "../../../../models/call.ts";
import { findModel } from "../../../../models/catalogue.ts";
import type { VendorId } from "../../../../models/vendors.ts";
import { DAY_MS } from "../../../periods.ts";
import { createCalls } from "../../../services/calls.ts";
import type { AddSamples } from "../../../testing/areaFixtures.ts";

/**
 * Anthropic stands twice, so it gets two of every five calls.
 */
const VENDORS: readonly VendorId[] = ["anthropic", "openai", "anthropic", "mistral", "google"];
const TASK_CLASSES = ["code.generate", "summarize.long_document", "agentic.tools"];

export default (({ cloud, ada, ben, teamId, projectId }) => {
  const calls = cloud.use(createCalls);
  for (let n = 0; n < 900; n += 1) {
    const vendor = VENDORS[n % VENDORS.length] as VendorId;
    const modelId = defaultModelOf({ vendor, credential: "" });
    const { inputPerMillion = 1, outputPerMillion = 4 } = findModel(vendor, modelId)?.pricing ?? {};
    // Remainders scatter the sizes but repeat on every run. For n = 1 they give 8,319 tokens in
    // and 713 out, which at the fallback prices of 1 and 4 costs 0.011171 dollars.
    const [inputTokens, outputTokens] = [400 + ((n * 7_919) % 9_000), 100 + ((n * 613) % 1_500)];
    // Every seventh call is Ben's, and only Ada's can belong to the project.
    const isBens = n % 7 === 0;
    // The power of 1.4 crowds the calls towards now: n = 0 is this moment, and n = 450 lies about
    // 34 days back instead of 45. Six calls in a row share a conversation id.
    calls.book({
      accountId: isBens ? ben.id : ada.id,
      // Use grows towards today.
      at: Date.now() - Math.round((n / 900) ** 1.4 * 90 * DAY_MS),
      teamId: n % 3 === 0 ? teamId : undefined,
      projectId: !isBens && n % 4 === 0 ? projectId : undefined,
      conversationId: `sample-${Math.floor(n / 6)}`,
      turnId: `sample-turn-${n}`,
      purpose: "chat",
      taskClass: TASK_CLASSES[n % TASK_CLASSES.length],
      vendor,
      modelId,
      keySource: "own",
      inputTokens,
      outputTokens,
      costUsd: (inputTokens * inputPerMillion + outputTokens * outputPerMillion) / 1_000_000,
      latencyMs: 600 + outputTokens * 4,
    });
  }
}) satisfies AddSamples;
