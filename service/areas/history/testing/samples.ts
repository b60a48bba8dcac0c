/** Conversations from the chat and from other assistants, with a trace, shares and sources. */
import { createConversationTurns } from "../../../services/conversations/turns.ts";
import { createScheduler } from "../../../services/scheduler.ts";
import type { AddSamples } from "../../../testing/areaFixtures.ts";
import { createConversationShares } from "../shares.ts";
import { uploadConversation } from "./conversations.ts";

const CONVERSATIONS = [
  [
    "dw-web",
    "Strengthen or replace the timber floor?",
    "**Strengthen it.** The survey gives joists of 75 × 250 mm, which carry a reading room well.\n\n- Replace only the two bays under the stacks.\n- Keep the boards where they are.",
  ],
  [
    "dw-web",
    "Questions for the heritage office",
    "Ask whether the ceiling may come down in one piece, and which boards may be lifted.",
  ],
  [
    "chatgpt",
    "A week in Oslo by train",
    "Take the night train, stay near the harbour and keep one day for the islands.",
  ],
  [
    "claude",
    "Letter to the neighbours",
    "While the floor is open we work from eight to four, and never on Sundays.",
  ],
  [
    "gemini",
    "Fire protection of open joists",
    "A joist of this depth chars about 0.8 mm a minute, so thirty minutes leave enough section.",
  ],
  ["deepseek", "Survey tables to CSV", "Wrote 214 rows. Three joists have no measured depth."],
  ["mcp-editor", "Deflection check in beam-check.ts", "The limit for a timber floor is span over 360."],
] as const;

export default (async ({ cloud, ada, ben, teamId, projectId, daysAgo }) => {
  for (const [at, [tool, title, answer]] of CONVERSATIONS.entries()) {
    const conversation = { id: `sample-${at}`, tool, title, answer, ...(tool === "dw-web" && { projectId }) };
    await daysAgo(at * at * 2, () => uploadConversation(ada, conversation));
  }
  await uploadConversation(ada, {
    id: "sample-on-devices",
    tool: "cursor",
    title: "Notes kept on my devices",
    record: {
      updated_at: new Date(cloud.clock.now - 86_400_000 * 80).toISOString(),
      plane: "private-synced",
      tool_chain: ["cursor"],
      capture_manifest: { capture_path: "tier1-protocol", content_hash: "9f2c41d07be3" },
    },
  });

  const figures = {
    vendor: "openai",
    model: "gpt-4o",
    tokens_in: 412,
    tokens_out: 96,
    cost_usd: 0.002,
    latency_ms: 1840,
  };
  cloud.use(createConversationTurns).record(ada.id, "sample-0", {
    turnIndex: 0,
    snapshot: {
      ...figures,
      privacy_mode: "smart",
      call_mode: "byok",
      artifacts_active: [],
      fallback_chain: [],
    },
    trace: {
      ...figures,
      stages: ["classify", "retrieve", "generate"].map((stage) => ({ stage, status: "done" })),
    },
  });

  const shares = cloud.use(createConversationShares);
  shares.add(ada.id, "sample-0", {
    mode: "link",
    target_type: "space",
    target_id: teamId,
    note: "For Thursday's meeting",
  });
  shares.add(ada.id, "sample-3", { mode: "copy", target_type: "user", target_id: ben.id });

  const content = "Floor survey\nThe joists span 4.9 m at 400 mm centres. Two bays show beetle damage.";
  await ada.post("/v1/sources", { type: "text", content });
  await ada.post("/v1/sources", {
    type: "pdf",
    title: "Listing of 1974",
    url: "https://example.org/listing.pdf",
  });
  await cloud.use(createScheduler).runDue();
}) satisfies AddSamples;
