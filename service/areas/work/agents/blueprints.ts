/** The ready-made agents. */
import type { AgentSettings } from "./runStore.ts";

interface Blueprint extends AgentSettings {
  readonly name: string;
  readonly description: string;
}

/**
 * Given to requests that name no agent. It has no name or description and so is not offered among
 * the blueprints, though its runs are listed with theirs.
 */
export const GENERAL_AGENT: AgentSettings = {
  id: "general",
  instructions: "",
  tools: ["search_web", "read_context_memory", "read_spending", "write_workspace_note"],
  modelRef: null,
  maxCostUsd: 0.5,
  maxSteps: 8,
};

/**
 * The order here is the order in the overview. A request names an agent by its id, and runs are
 * listed by it too, so changing an id breaks requests that use the old one and takes its earlier
 * runs off the list.
 */
export const BLUEPRINTS: readonly Blueprint[] = [
  {
    id: "spend_review",
    name: "Spend review",
    description: "Sum up what I spent on models this week and say where a cheaper model would do.",
    instructions: "Base every figure on read_spending. Name the largest items first.",
    tools: ["read_spending", "write_workspace_note"],
    modelRef: null,
    maxCostUsd: 0.25,
    maxSteps: 4,
  },
  {
    id: "memory_brief",
    name: "Memory brief",
    description: "Collect the open questions and recent decisions from my memory into a short brief.",
    instructions: "Look things up with read_context_memory, and say so where the memory holds nothing.",
    tools: ["read_context_memory", "write_workspace_note"],
    modelRef: null,
    maxCostUsd: 0.3,
    maxSteps: 6,
  },
  {
    id: "research_note",
    name: "Research note",
    description: "Research a subject and keep the findings as a note.",
    instructions:
      "Search the web if you have a tool for it, and name your sources. Without one, say that you did not search.",
    tools: ["search_web", "read_context_memory", "write_workspace_note"],
    modelRef: null,
    maxCostUsd: 0.5,
    maxSteps: 8,
  },
];
