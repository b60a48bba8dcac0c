/** A list that comes in pages. A further page joins only the list that asked for it. */
import { useState } from "react";
import { errorText, type LoadOptions, useLoad } from "#ui/index.ts";

export interface ListPage<Item> {
  items: Item[];
  /** Empty on the last page. */
  cursor?: string | null | undefined;
}

/**
 * The first page comes through `useLoad`; `loadMore` writes further ones into the same data, so a
 * reload starts again from one page.
 */
export function usePagedList<Page extends ListPage<unknown>>(
  loadPage: (cursor?: string) => Promise<Page>,
  options: LoadOptions & { moreFailedText?: string } = {},
) {
  const list = useLoad(() => loadPage(), options);
  const cursor = list.data?.cursor;
  // Names the page to be asked for next. Once the key or the cursor changes, a mark or error kept
  // in `more` under another name no longer matches and counts as absent.
  const asked = JSON.stringify([options.key, cursor]);
  const [more, setMore] = useState({ asked: "", loading: false, error: "" });
  const { loading: loadingMore, error: moreError } =
    more.asked === asked ? more : { loading: false, error: "" };

  async function loadMore(): Promise<void> {
    if (!cursor || loadingMore) return;
    setMore({ asked, loading: true, error: "" });
    let error = "";
    try {
      const page = await loadPage(cursor);
      // If the list now ends at another cursor, the page is dropped, since its items would not
      // follow on. Otherwise 20 items shown and 20 more make 40.
      list.setData((shown) =>
        shown.cursor === cursor
          ? { ...shown, items: [...shown.items, ...page.items], cursor: page.cursor }
          : shown,
      );
    } catch (failure) {
      error = errorText(failure, options.moreFailedText);
    }
    // A late answer must not end the mark of a newer request.
    setMore((latest) => (latest.asked === asked ? { asked, loading: false, error } : latest));
  }

  return {
    ...list,
    hasMore: Boolean(cursor),
    loadingMore,
    moreError,
    loadMore,
    setItems: (change: (items: Page["items"]) => Page["items"]) =>
      list.setData((shown) => ({ ...shown, items: change(shown.items) })),
  };
}
