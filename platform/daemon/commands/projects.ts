/** Projects: what a conversation is given while one is active. */
import { clampNumber, cutText } from "../../../core/shared/normalise.ts";
import { estimateTokens } from "../../models/estimate.ts";
import { type Args, type CreateFamily, fitting, requiredText } from "../family.ts";
import type { Project, ProjectFields } from "../services/projects.ts";

const textList = (value: unknown, max: number): string[] =>
  (Array.isArray(value) ? value : [])
    .filter((item) => typeof item === "string" && item !== "")
    .map((item) => item.slice(0, max));

/** The fields that a command names; the others stay as they are. */
const changesIn = (args: Args): Partial<ProjectFields> => ({
  ...(args.title !== undefined && { title: requiredText(args, "title", 200) }),
  ...(args.systemPrompt !== undefined && { systemPrompt: cutText(args.systemPrompt, 32_000) }),
  ...(args.memoryScopeIds !== undefined && { memoryScopeIds: textList(args.memoryScopeIds, 256) }),
  ...(args.preferredVendors !== undefined && { preferredVendors: textList(args.preferredVendors, 64) }),
});

const shown = (project: Project) => ({ ...project, referenceFileCount: 0, connectorCount: 0 });

export const projects: CreateFamily = ({ projects, history }) => ({
  commands: {
    LIST_PROJECTS: () => ({
      projects: fitting(projects.list().slice(0, 100).map(shown)),
      source: "cache",
      stale: false,
    }),
    CREATE_PROJECT(args) {
      const title = requiredText(args, "title", 200);
      const fields = {
        systemPrompt: "",
        memoryScopeIds: [],
        preferredVendors: [],
        ...changesIn(args),
        title,
      };
      return { id: projects.create(fields), synced: false };
    },
    UPDATE_PROJECT(args) {
      projects.update(requiredText(args, "id", 64), changesIn(args));
      return { updated: true, synced: false };
    },
    ACTIVATE_PROJECT(args) {
      const id = requiredText(args, "id", 64);
      projects.activate(id);
      return { activeProjectId: id, synced: false };
    },
    DEACTIVATE_PROJECT() {
      projects.deactivate();
      return { deactivated: true, synced: false };
    },
    DELETE_PROJECT(args) {
      projects.remove(requiredText(args, "id", 64));
      return { deleted: true, synced: false };
    },
    PREVIEW_PROJECT_CONTEXT(args) {
      const project = projects.get(requiredText(args, "id", 64));
      const limit = clampNumber(args.candidateLimit ?? 20, 1, 100);
      const found = history.related(`${project.title} ${project.systemPrompt}`, limit + 1);
      const items = found.slice(0, limit).map(({ id, title, tool, timestamp, passage }) => {
        const excerpt = passage.slice(0, 2_000);
        return {
          id,
          title,
          tool,
          timestamp,
          excerpt,
          included: true,
          tokenEstimate: estimateTokens(excerpt.length),
        };
      });
      const instructions = estimateTokens(project.systemPrompt.length);
      return {
        project: shown(project),
        items,
        tokenEstimate: items.reduce((sum, item) => sum + item.tokenEstimate, instructions),
        source: "cache",
        stale: false,
        truncated: found.length > limit,
      };
    },
  },
});
