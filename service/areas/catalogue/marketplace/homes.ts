/** The homes of installed memories and sources. */
import { memoryBodyText } from "#common/memory.ts";
import { trimText } from "#common/normalise.ts";
import type { ServiceContext } from "../../../context.ts";
import { badRequest } from "../../../errors.ts";
import { createItemHomes, type ItemHome } from "../../../services/itemHomes.ts";
import { createAssertions } from "../../../services/memories/assertions.ts";
import { createMemoryScopes } from "../../../services/memories/scopes.ts";
import { createMemoryStore } from "../../../services/memories/store.ts";
import { createSources } from "../../../services/sources/sources.ts";

export function createMemoryHome({ use }: ServiceContext): ItemHome {
  const [assertions, store, scopes] = [
    use(createAssertions),
    use(createMemoryStore),
    use(createMemoryScopes),
  ];

  function read(accountId: string, id: string): string | undefined {
    const row = store.find(id);
    // Also covers an id that is not found: the missing row gives undefined, which is no account's
    // id.
    if (row?.account_id !== accountId) return undefined;
    const { deleted, scope, words } = store.stateOf(row);
    // What its user has given to a team since is the team's.
    return deleted || scopes.isShared(scope) ? undefined : memoryBodyText(words.body);
  }

  return {
    read,
    add(accountId, { body }, known) {
      const content = trimText(body.content, 20_000);
      // A `known` id is passed on as the target. The id that comes back is the one to keep, since
      // `remember` decides what becomes of the content.
      const { action, memory_id: id } = assertions.remember(accountId, { content, targetId: known });
      const place =
        action === "review" ? "waits for your decision under Reviews and imports" : "is in your memory";
      // The cut at 200 counts UTF-16 units and can split an emoji in two; toWellFormed replaces
      // the lone half, so that the message stays valid text.
      return { id, message: `"${content.slice(0, 200).toWellFormed()}" ${place}.` };
    },
  };
}

export function createSourceHome({ use }: ServiceContext): ItemHome {
  const sources = use(createSources);
  return {
    read: (accountId, id) => sources.find(accountId, id)?.url ?? undefined,
    add(accountId, { name, body }) {
      const url = trimText(body.url, 2_000);
      // Both checks are needed: canParse refuses an empty or broken address but accepts schemes
      // such as "mailto:", which the pattern then rules out.
      if (!URL.canParse(url) || !/^https?:/i.test(url))
        throw badRequest(`"${url}" is no address of a web page.`);
      // A source with exactly this address is used again, so a second install adds no duplicate.
      // The texts are compared as they stand: an address with a slash added at the end counts as
      // another.
      const known = sources.list(accountId).find(({ source_url }) => source_url === url);
      const { id } =
        known ?? sources.add(accountId, { type: "web", projectId: null, title: name, from: { url } });
      return {
        id,
        message: `"${name}" is among your sources, and answers can cite it once it has been read.`,
      };
    },
  };
}

/**
 * Registers both homes and returns the same `homes` object that `use` gave, so callers should get
 * it from here to find "memory" and "source" open.
 */
export function createHomes({ use }: ServiceContext) {
  const homes = use(createItemHomes);
  homes.open("memory", use(createMemoryHome));
  homes.open("source", use(createSourceHome));
  return homes;
}
