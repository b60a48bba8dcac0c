/** What the ledger names by an id alone: projects, conversations and tasks, as their owner has called them. */
import type { ServiceContext } from "../../context.ts";
import { createConversations } from "../conversations/conversations.ts";
import { createProjects } from "../projects.ts";

/** Undefined for what is gone, has no name, or is not the account's to see. */
type FindName = (accountId: string, id: string) => string | null | undefined;
type NamedKey = "project_id" | "conversation_id" | "work_item_id";

export function createContextNames({ use }: ServiceContext) {
  const [projects, conversations] = [use(createProjects), use(createConversations)];
  const finders = new Map<NamedKey, FindName>([
    ["project_id", (accountId, id) => projects.find(accountId, id)?.title],
    ["conversation_id", (accountId, id) => conversations.find(accountId, id)?.title],
  ]);
  return {
    /** For an area that keeps what the ledger names by this key. */
    add: (key: NamedKey, find: FindName): void => void finders.set(key, find),
    find: (accountId: string, key: NamedKey, id: string): string | null =>
      finders.get(key)?.(accountId, id) || null,
  };
}
