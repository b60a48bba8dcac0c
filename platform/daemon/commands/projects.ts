/** Projects: what a conversation is given while one is active. */
import { clampNumber, cutText, textList } from "../../../common/normalise.ts";
import { type Args, fitting, requiredText } from "../../commands.ts";
import { estimateTokens } from "../../models/estimate.ts";
import type { CreateCommandGroup } from "../commandGroup.ts";
import type { Project, ProjectFields } from "../services/ownProjects.ts";

/** The fields that a command names; the others stay as they are. */
const changesIn = (args: Args): Partial<ProjectFields> => ({
  ...(args.title !== undefined && { title: requiredText(args, "title", 200) }),
  ...(args.systemPrompt !== undefined && { systemPrompt: cutText(args.systemPrompt, 32_000) }),
  ...(args.memoryScopeIds !== undefined && { memoryScopeIds: textList(args.memoryScopeIds, 100, 256) }),
  ...(args.preferredVendors !== undefined && { preferredVendors: textList(args.preferredVendors, 20, 64) }),
});

const idIn = (args: Args) => requiredText(args, "id", 64);
/**
 * Both counts are fixed at 0 in each reply and are not read from the project.
 */
const shown = (project: Project) => ({ ...project, referenceFileCount: 0, connectorCount: 0 });

export const projects: CreateCommandGroup = ({ projects, history }) => ({
  commands: {
    LIST_PROJECTS: async () => ({
      projects: fitting((await projects.list()).slice(0, 100).map(shown)),
      ...projects.freshness(),
    }),
    // The title is required here, although a change may leave it out. The empty defaults come
    // before the named fields, so a field that the command gives replaces its default and the
    // project always has all four.
    CREATE_PROJECT(args) {
      const title = requiredText(args, "title", 200);
      const fields = {
        systemPrompt: "",
        memoryScopeIds: [],
        preferredVendors: [],
        ...changesIn(args),
        title,
      };
      return projects.create(fields);
    },
    // Fields that the command leaves out are absent from the change, not undefined, so a spread
    // over the old project cannot blank them.
    UPDATE_PROJECT: async (args) => ({
      updated: true,
      ...(await projects.update(idIn(args), changesIn(args))),
    }),
    ACTIVATE_PROJECT: async (args) => ({
      activeProjectId: idIn(args),
      ...(await projects.activate(idIn(args))),
    }),
    DEACTIVATE_PROJECT: async () => ({ deactivated: true, ...(await projects.deactivate()) }),
    DELETE_PROJECT: async (args) => ({ deleted: true, ...(await projects.remove(idIn(args))) }),
    PREVIEW_PROJECT_CONTEXT(args) {
      const project = projects.get(idIn(args));
      const limit = clampNumber(args.candidateLimit ?? 20, 1, 100);
      // One more than the limit is asked for, only to learn whether there are more. With a limit
      // of 20 it asks for 21; if 21 come back, 20 are shown and truncated is true.
      const found = history.related(`${project.title} ${project.systemPrompt}`, limit + 1);
      const items = found.slice(0, limit).map(({ id, title, tool, timestamp, passage }) => {
        // The token estimate is made from the cut excerpt, so a passage of 5,000 characters counts
        // as 2,000.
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
      // The project's own instructions are the starting value of the sum, so the total is theirs
      // plus that of the listed items, even when no item is found.
      const instructions = estimateTokens(project.systemPrompt.length);
      return {
        project: shown(project),
        items,
        tokenEstimate: items.reduce((sum, item) => sum + item.tokenEstimate, instructions),
        ...projects.freshness(),
        truncated: found.length > limit,
      };
    },
  },
});
