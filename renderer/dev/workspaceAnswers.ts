/** What the workspaces find on the made-up user's computer. */
import type { Answers } from "./fakeBridge.ts";

const project = (id: string, title: string, memories: number, active = false) => ({
  id,
  title,
  systemPrompt: "",
  memoryScopeIds: Array.from({ length: memories }, (_, index) => `m${index}`),
  preferredVendors: [],
  referenceFileCount: 0,
  connectorCount: 0,
  active,
});

export function workspaceAnswers(): Answers {
  let projects = [project("p1", "Harbour Library", 14, true), project("p2", "Summer school", 3)];
  const activate = (id: string | null) => {
    projects = projects.map((one) => ({ ...one, active: one.id === id }));
  };

  return {
    "projects.list": () => ({ projects, source: "cloud", stale: false }),
    "projects.activate": ({ id }) => {
      activate(id);
      return { activeProjectId: id, synced: true };
    },
    "projects.deactivate": () => {
      activate(null);
      return { deactivated: true, synced: true };
    },
    "chat.send": ({ prompt }) => ({
      content: `You asked: ${prompt}\n\nStrengthen the floor. Replace it only in the two bays that will stand under the new stacks.`,
      model: "Mistral Large",
      vendor: "Mistral",
      mode: "council",
      usage: { inputTokens: 8200, outputTokens: 1212, costUsd: 0.0684, latencyMs: 14_200 },
      context: {
        enabled: true,
        count: 4,
        tokens: 1180,
        sources: [
          { id: "s1", title: "Floor survey, reading room" },
          { id: "s2", title: "Damp report 2019" },
        ],
      },
      trace: [
        { label: "Retrieve context", detail: "4 of 212 memories, 1,180 tokens", status: "complete" },
        { label: "Hide personal details", detail: "2 names, 1 telephone number", status: "complete" },
        { label: "Combine the answers", detail: "Mistral Large, 7.3 s", status: "complete" },
      ],
      verification: { level: "basic", verdict: "high", score: 91, autoUpgraded: false, flags: [] },
    }),
  };
}
