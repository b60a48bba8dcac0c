/** What the memories in force are about, counted: the facts and goals, their topics, and whom and what they name. */

import type { KnowledgeNode } from "#common/api/memory.ts";
import { createTextFilter } from "#common/foldText.ts";
import { memoryBodyText } from "#common/memory.ts";
import type { ServiceContext } from "../../context.ts";
import type { MemoryState } from "./memoryState.ts";
import { createMemoryScopes } from "./scopes.ts";
import { createMemorySearch } from "./search.ts";
import { createMemoryStore, type MemoryRow, textOfMemory } from "./store.ts";

interface Wanted {
  readonly q: string;
  /** All when empty. Places count as entities, too. */
  readonly types: readonly string[];
  readonly limit: number;
}

/** The newest ones; older memories would hold up other requests. */
const READ = 3_000;
const LABEL_LENGTH = 120;

export function createKnowledgeGraph({ use }: ServiceContext) {
  const [scopes, search, store] = [use(createMemoryScopes), use(createMemorySearch), use(createMemoryStore)];

  function nodeOf(
    { id }: MemoryRow,
    { kind, words: { body, summary, profileField, sources } }: MemoryState,
  ): KnowledgeNode {
    const text = memoryBodyText(body);
    const label = profileField ? `${summary}: ${text}` : text;
    return {
      id: `memory ${id}`,
      label: label.length > LABEL_LENGTH ? `${label.slice(0, LABEL_LENGTH).toWellFormed()}…` : label,
      nodeType: kind === "goal" ? "goal" : "fact",
      // A correction says something else, so it is no repetition.
      mentionCount: 1 + sources.filter(({ relation }) => relation === "repetition").length,
      memory_id: id,
    };
  }

  return {
    /** Those that are mentioned most come first. */
    list(accountId: string, { q, types, limit }: Wanted): KnowledgeNode[] {
      const nodes = new Map<string, KnowledgeNode>();
      const count = (nodeType: KnowledgeNode["nodeType"], label: string) => {
        const id = `${nodeType} ${label.toLowerCase()}`;
        const node = nodes.get(id) ?? { id, label, nodeType, mentionCount: 0 };
        nodes.set(id, { ...node, mentionCount: node.mentionCount + 1 });
      };
      for (const row of search.listInForce(scopes.listReadable(accountId), READ)) {
        const state = store.stateOf(row);
        const node = nodeOf(row, state);
        nodes.set(node.id, node);
        for (const topic of state.words.topics) count("topic", topic);
        // A correction can have taken a name out, which a team that reads the memory now must not hear.
        const text = textOfMemory(state);
        for (const { name, type } of state.words.names)
          if (createTextFilter(name)(text)) count(type === "place" ? "place" : "entity", name);
      }
      const holdsText = createTextFilter(q);
      const isWanted = ({ nodeType, label }: KnowledgeNode) =>
        (types.length === 0 ||
          types.includes(nodeType) ||
          (nodeType === "place" && types.includes("entity"))) &&
        holdsText(label);
      return [...nodes.values()]
        .filter(isWanted)
        .sort((a, b) => b.mentionCount - a.mentionCount)
        .slice(0, limit);
    },
  };
}
