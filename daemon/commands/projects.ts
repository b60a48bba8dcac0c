/** Projects: what a conversation is given while one is active. */

import { clampNumber, cutText, textList } from "#common/normalise.ts";
import { MAX_LISTED_PROJECTS } from "#common/work.ts";
import { type Args, requiredText, takeWithinBytes } from "#node/commands.ts";
import type { ConversationSummary } from "#node/history/conversation.ts";
import type { History } from "#node/history/history.ts";
import { estimateTokens } from "#node/models/estimate.ts";
import { type CreateCommandGroup, defineCommands } from "../commandGroup.ts";
import { readPinnedMemories } from "../services/context.ts";
import type { Project, ProjectFields } from "../services/ownProjects.ts";

/** The fields that a command names; the others stay as they are. */
const changesIn = (args: Args): Partial<ProjectFields> => ({
  ...(args.title !== undefined && { title: requiredText(args, "title", 200) }),
  ...(args.systemPrompt !== undefined && { systemPrompt: cutText(args.systemPrompt, 32_000) }),
  ...(args.memoryScopeIds !== undefined && { memoryScopeIds: textList(args.memoryScopeIds, 100, 256) }),
  ...(args.preferredVendors !== undefined && { preferredVendors: textList(args.preferredVendors, 20, 64) }),
});

const idIn = (args: Args) => requiredText(args, "id", 64);
/** A pinned conversation may have been deleted since, or lie on another of the user's computers alone. */
const showWith = (history: Pick<History, "findLastTime">) => (project: Project) => ({
  ...project,
  pinnedCount: project.memoryScopeIds.filter((id) => history.findLastTime(id) !== undefined).length,
  referenceFileCount: 0,
  connectorCount: 0,
});

const rankOf = ({ active, synced }: Project) => (active ? 0 : synced ? 2 : 1);
/**
 * Of more projects than the window lists, the active one is never left out, since what is asked there goes by it. Those of
 * this computer come next: no other place has them.
 */
const chooseListed = (projects: readonly Project[]): readonly Project[] =>
  projects.length > MAX_LISTED_PROJECTS
    ? projects.toSorted((one, other) => rankOf(one) - rankOf(other)).slice(0, MAX_LISTED_PROJECTS)
    : projects;

type Memory = ConversationSummary & { readonly text: string };

const itemOf = ({ id, title, tool, timestamp, text }: Memory, included: boolean) => ({
  id,
  title,
  tool,
  timestamp,
  excerpt: text.slice(0, 2_000),
  included,
  tokenEstimate: estimateTokens(text.length),
});

export const projects = (({ projects, history, recall }) => ({
  commands: defineCommands({
    LIST_PROJECTS: async () => ({
      projects: takeWithinBytes(chooseListed(await projects.list()).map(showWith(history))),
      ...projects.freshness(),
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
      return projects.create(fields);
    },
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
    async PREVIEW_PROJECT_CONTEXT(args) {
      const project = projects.get(idIn(args));
      const limit = clampNumber(args.candidateLimit ?? 20, 1, 100);
      const pinned = readPinnedMemories({ history, recall }, project, true);
      const related = await recall.search(
        `${project.title} ${project.systemPrompt}`,
        limit + pinned.length + 1,
      );
      // The newest fill up the list: a conversation need not share words with the brief to be worth pinning.
      const newest = history.list({ limit: limit + pinned.length + 1 }).conversations;
      const candidates = new Map<string, Memory>();
      for (const found of related) candidates.set(found.id, { ...found, text: found.passage });
      for (const found of newest)
        if (!candidates.has(found.id)) candidates.set(found.id, { ...found, text: found.excerpt });
      for (const { id } of pinned) candidates.delete(id);
      const pinnedItems = pinned.map((memory) => itemOf(memory, true));
      const instructions = estimateTokens(project.systemPrompt.length);
      const { source, stale } = projects.freshness();
      return {
        project: showWith(history)(project),
        items: [...pinnedItems, ...[...candidates.values()].slice(0, limit).map((one) => itemOf(one, false))],
        tokenEstimate: pinnedItems.reduce((sum, item) => sum + item.tokenEstimate, instructions),
        source,
        stale,
        truncated: candidates.size > limit,
      };
    },
    /** For private mode, which shapes and sends its prompt without the daemon. */
    GET_PROJECT_CONTEXT(args) {
      const project = projects.get(idIn(args));
      return {
        brief: project.systemPrompt,
        pinned: readPinnedMemories({ history, recall }, project, args.stays_here === true).flatMap(
          ({ id, title, text, saidOn }) => (text ? [{ id, title, text, saidOn }] : []),
        ),
      };
    },
  }),
})) satisfies CreateCommandGroup;
