/** The projects of the made-up user, and the memories that can go along with them. */
import type { Result } from "#core/bridge/contract.ts";
import type { Answers } from "./fakeBridge.ts";

/**
 * Manages a list of projects, of which one at most is active, and previews the memories that would
 * go along with each. The functions share the list inside projectAnswers and replace it at each
 * change. A project holds only the ids of its memories; the preview matches these against the
 * fixed table to mark what is included.
 */
type Project = Result<"projects.list">["projects"][number];

/**
 * Each row holds id, title, tool, excerpt and token estimate, in the order in which the preview
 * unpacks them. The const assertion keeps the rows as tuples, so each position has its own type.
 */
const MEMORIES = [
  [
    "m0",
    "Strengthen or replace the floor",
    "corvane-desktop",
    "Strengthen it. Replace it only in the two bays that will stand under the new stacks.",
    420,
  ],
  [
    "m1",
    "Questions for the heritage office",
    "corvane-desktop",
    "The timber floor is named in the listing, the ceiling below it is not.",
    310,
  ],
  [
    "m20",
    "Survey tables to CSV",
    "cli",
    "Wrote 214 rows. Three joists of the timber floor have no span.",
    96,
  ],
  ["m21", "Letter to the neighbours", "corvane-desktop", "", 180],
] as const;

/**
 * memories is a number, from which ids counting up from m0 are made: 14 gives m0 to m13, and 0
 * gives an empty list.
 */
const project = (id: string, title: string, memories: number, more: Partial<Project> = {}): Project => ({
  id,
  title,
  systemPrompt: "",
  memoryScopeIds: Array.from({ length: memories }, (_, index) => `m${index}`),
  preferredVendors: [],
  referenceFileCount: 0,
  connectorCount: 0,
  active: false,
  ...more,
});

export function projectAnswers(): Answers {
  let projects = [
    project("p1", "Harbour Library", 14, {
      active: true,
      referenceFileCount: 6,
      connectorCount: 1,
      preferredVendors: ["mistral", "anthropic"],
      updatedAt: "2026-12-18T10:42:00.000Z",
      systemPrompt:
        "We restore a reading room of 1911. Answer as an engineer to an architect: the number first, then the reason. The floor and the gallery are listed.",
    }),
    project("p2", "Summer school", 3, { updatedAt: "2026-11-27T08:15:00.000Z" }),
  ];
  // Sets the flag on every project in one pass, so the old one is switched off as the new one is
  // switched on. null equals no id and leaves none active.
  const activate = (id: string | null) => {
    projects = projects.map((one) => ({ ...one, active: one.id === id }));
  };
  const find = (id: string) => {
    const found = projects.find((one) => one.id === id);
    if (!found) throw new Error("That project no longer exists.");
    return found;
  };

  return {
    "projects.list": () => ({ projects, source: "cloud", stale: false }),
    "projects.create": ({ title, systemPrompt = "" }) => {
      const id = `p${Date.now()}`;
      projects = [...projects, project(id, title, 0, { systemPrompt })];
      return { id, synced: true };
    },
    "projects.update": ({ id, ...changes }) => {
      // Only the fields that were sent are overwritten. The id is split off beforehand, so it
      // serves to find the project and is not itself a change.
      projects = projects.map((one) => (one.id === id ? { ...one, ...changes } : one));
      return { updated: true, synced: true };
    },
    "projects.activate": ({ id }) => {
      activate(id);
      return { activeProjectId: id, synced: true };
    },
    "projects.deactivate": () => {
      activate(null);
      return { deactivated: true, synced: true };
    },
    "projects.remove": ({ id }) => {
      projects = projects.filter((one) => one.id !== id);
      return { deleted: true, synced: true };
    },
    "projects.preview": ({ id }) => {
      const { memoryScopeIds } = find(id);
      // Every memory in the table is listed, and included tells which ones the project has. For
      // both starting projects that is m0 and m1, as their ids end at m13 and m2, below m20 and
      // m21.
      const items = MEMORIES.map(([memory, title, tool, excerpt, tokenEstimate]) => ({
        id: memory,
        title,
        tool,
        excerpt,
        tokenEstimate,
        timestamp: 0,
        included: memoryScopeIds.includes(memory),
      }));
      // Reckons 240 for each id the project holds, not the sum of the rows shown, since a project
      // can hold ids that the table lacks. Harbour Library comes to 14 × 240 = 3360.
      const tokenEstimate = memoryScopeIds.length * 240;
      return { project: find(id), items, tokenEstimate, source: "cloud", stale: false, truncated: true };
    },
  };
}
