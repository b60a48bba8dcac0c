/** How many of an account's conversations came from each tool. */
import { sumBy } from "#common/figures.ts";
import type { ServiceContext } from "../context.ts";
import { createConversations } from "./conversations/conversations.ts";

/** Corvane's own clients name themselves "dw-web" and the like. */
const isOwnTool = (tool: string) => /^(dw|corvane)\b/.test(tool);

export function createToolCounts({ db, use }: ServiceContext) {
  use(createConversations);
  const select = db
    .prepare<[string], [tool: string, count: number]>(
      "SELECT tool, count(*) FROM conversations WHERE account_id = ? GROUP BY 1 ORDER BY 2 DESC, 1",
    )
    .raw();
  return {
    /** The most used tool first. */
    list: (accountId: string) => select.all(accountId),
    countImported: (accountId: string) =>
      sumBy(select.all(accountId), ([tool, count]) => (isOwnTool(tool) ? 0 : count)),
  };
}
