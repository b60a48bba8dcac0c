/**
 * Searches the words of conversations. The service looks through those that it can read. What is encrypted end to end is
 * read here, and patterns are tried here. With end-to-end encryption all is read here: what somebody looks for is in the
 * encrypted ones too.
 */
import type { HistoryListItem } from "#common/api/history.ts";
import { conversationMessageText, type TextMatch } from "#common/chat/messageText.ts";
import { sumBy } from "#common/figures.ts";
import { pluralize } from "#common/text.ts";
import { openConversationBody, readInGroups } from "../../../lib/history/stored.ts";
import { isHistoryEncrypted } from "../../../lib/stores/auth.ts";
import { findInConversations, type HistoryQuery, searchByMeaning } from "../api.ts";
import { createMatcher, textMatchOf } from "./filters.ts";
import { loadWholeList } from "./wholeList.ts";

const SEARCHED_AT_ONCE = 200;
/** In characters. The texts of years are more than a phone's browser holds: beyond this, the next search reads them again. */
const MOST_KEPT = 100_000_000;

export interface SearchProgress {
  found: HistoryListItem[];
  searched: number;
  total: number;
}

interface ContentSearch {
  query: HistoryQuery;
  text: string;
  mode: string;
  /** What was read here already, by conversation and date. It is filled. */
  texts: Map<string, string>;
  isWanted(): boolean;
  onProgress(progress: SearchProgress): void;
}

export interface FoundContent {
  found: HistoryListItem[];
  /** Why some may be missing. */
  notice: string;
  /** None has the words as they were typed, and each has them in different places. */
  isApart?: boolean;
}

const keyOf = ({ id, updated_at }: HistoryListItem) => `${updated_at} ${id}`;

/** Adds the texts of those that can be read. */
async function readTexts(hits: readonly HistoryListItem[], texts: Map<string, string>): Promise<void> {
  const byId = new Map(hits.filter((hit) => !texts.has(keyOf(hit))).map((hit) => [hit.id, hit]));
  for await (const { id, ...stored } of readInGroups([...byId.keys()])) {
    const body = await openConversationBody(stored).catch(() => undefined);
    const hit = byId.get(id);
    if (hit && body !== undefined) texts.set(keyOf(hit), conversationMessageText(body));
  }
}

async function askService(hits: readonly HistoryListItem[], text: string, match: TextMatch) {
  const found = new Set<string>();
  for (let ids = hits.map(({ id }) => id); ids.length > 0; ) {
    const reply = await findInConversations({ ids, text, match });
    for (const id of reply.found) found.add(id);
    ids = reply.rest;
  }
  return found;
}

/** Stops after the group that it searches once `isWanted` says no. An unreadable conversation only adds a notice. */
async function searchAs(
  mode: string,
  { query, text, texts, isWanted, onProgress }: ContentSearch,
  among?: readonly HistoryListItem[],
): Promise<FoundContent> {
  const { hits, complete } = among ? { hits: among, complete: true } : await loadWholeList(query, isWanted);
  const matches = createMatcher(text, mode);
  const match = isHistoryEncrypted() ? undefined : textMatchOf(mode);
  const isForService = ({ storage_mode }: HistoryListItem) => match !== undefined && storage_mode !== "e2e";
  const matching = new Set<HistoryListItem>();
  const listFound = () => hits.filter((hit) => matching.has(hit));
  const unread: HistoryListItem[] = [];

  const waiting = [...hits];
  // Years take seconds to search. The service's index names the likeliest at once, so these come first.
  if (match && waiting.length > SEARCHED_AT_ONCE)
    searchByMeaning(text, query).then(
      (likely) => {
        const ids = new Set(likely.hits.map(({ id }) => id));
        waiting.sort((one, other) => Number(ids.has(other.id)) - Number(ids.has(one.id)));
      },
      () => {},
    );
  while (waiting.length > 0 && isWanted()) {
    onProgress({ found: listFound(), searched: hits.length - waiting.length, total: hits.length });
    const group = waiting.splice(0, SEARCHED_AT_ONCE);
    const [inService] = await Promise.all([
      match && askService(group.filter(isForService), text, match).catch(() => undefined),
      readTexts(
        group.filter((hit) => !isForService(hit)),
        texts,
      ).catch(() => {}),
    ]);
    for (const hit of group) {
      const own = texts.get(keyOf(hit));
      if (isForService(hit) ? !inService : own === undefined) unread.push(hit);
      else if (isForService(hit) ? inService?.has(hit.id) : matches(own ?? "")) matching.add(hit);
    }
    if (sumBy([...texts.values()], ({ length }) => length) > MOST_KEPT)
      for (const hit of group) texts.delete(keyOf(hit));
  }

  const failed = unread.filter(({ storage_mode }) => storage_mode !== "e2e").length;
  const notices = [
    failed < unread.length &&
      "Some encrypted conversations could not be searched. Unlock your vault to search all message content.",
    failed > 0 && `${pluralize(failed, "conversation")} could not be downloaded.`,
    !complete && "History pagination did not complete; try again.",
  ];
  return { found: listFound(), notice: notices.filter(Boolean).join(" ") };
}

/**
 * Few remember a sentence as it was said: words that stand together nowhere are looked for apart. Whoever deletes all that is
 * found must know that.
 */
export async function searchContent(search: ContentSearch): Promise<FoundContent> {
  if (search.mode !== "contains" || !/\s/.test(search.text.trim())) return searchAs(search.mode, search);
  const apart = await searchAs("words", search);
  if (apart.found.length === 0 || !search.isWanted()) return apart;
  const together = await searchAs(search.mode, search, apart.found);
  return together.found.length > 0
    ? { ...apart, found: together.found }
    : { ...apart, notice: together.notice || apart.notice, isApart: true };
}
