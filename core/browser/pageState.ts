/** What an agent gets to know of a page. */
import { asRecord, capList, cutText } from "#common/normalise.ts";
import type { PageReading } from "./page/pageTools.ts";

/** What is not listed is there all the same: an agent that doesn't know would say that a shop has no such button. */
const MORE_ELEMENTS =
  "The page has more elements than these. Look for others by the words on or beside them.";

export type PageState = Omit<PageReading, "hasMore"> & { readonly more?: string };

/** Without a page, the state is the empty one. */
export function bounded(reading: unknown): PageState {
  const { url, title, text, elements, hasMore, refused } = asRecord(reading);
  const reasons = capList(refused, 20, (reason) => cutText(reason, 500) || undefined);
  return {
    url: cutText(url, Number.POSITIVE_INFINITY),
    title: cutText(title, 500),
    text: cutText(text, 12_000),
    elements: capList(elements, 100, (element) => {
      const { role, label, type } = asRecord(element);
      return { role: cutText(role, 80), label: cutText(label, 256), type: cutText(type, 80) };
    }),
    ...(hasMore === true && { more: MORE_ELEMENTS }),
    ...(reasons.length > 0 && { refused: reasons }),
  };
}
