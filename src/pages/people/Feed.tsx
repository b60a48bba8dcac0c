/** What the user's connections and groups have done. The newest page is read again every minute. */
import { Rss } from "lucide-react";
import { useEffect } from "react";
import { Avatar, LoadMore, useAction, useLoad } from "#ui/index.ts";
import { ActionError } from "../../components/ActionError.tsx";
import { EmptyPanel } from "../../components/EmptyPanel.tsx";
import { PageIntro } from "../../components/PageIntro.tsx";
import { LoadedList } from "./parts/LoadedList.tsx";
import { formatRelativeTime } from "./parts/texts.ts";
import { loadFeedPage } from "./social/api.ts";

const REFRESH_MS = 60_000;

/**
 * Several names can stand for one act, such as `joined_group` and `group_join`. A name without an
 * entry is shown with its underscores as spaces: `left_group` would read "left group".
 */
const FEED_ACTION_TEXT = new Map([
  ["connected", "made a new connection"],
  ["connection", "made a new connection"],
  ["shared", "shared a conversation"],
  ["shared_conversation", "shared a conversation"],
  ["joined_group", "joined a group"],
  ["group_join", "joined a group"],
  ["added_member", "added somebody to a group"],
  ["created_thread", "posted a thread"],
  ["replied_thread", "replied to a thread"],
]);

export default function Feed() {
  // Without a cursor the newest page is asked for, so every reload puts that page in place of what
  // is shown.
  const feed = useLoad(() => loadFeedPage());
  const older = useAction();
  // Taken out of `feed` so that the timer's effect depends on this function alone, and not on an
  // object that changes with the data.
  const { reload } = feed;
  useEffect(() => {
    const timer = setInterval(reload, REFRESH_MS);
    return () => clearInterval(timer);
  }, [reload]);

  // The last item's `createdAt` is the cursor for the next page. With A and B shown, B's time is
  // sent; if C and D come back, the list becomes A to D, and `hasMore` is taken from the new page.
  // If the last item has changed meanwhile, the answer is dropped and the list stays as it is.
  async function loadMore() {
    const cursor = feed.data?.items.at(-1)?.createdAt;
    const page = await loadFeedPage(cursor);
    // A refresh in between has dropped the pages that this one follows.
    feed.setData((shown) =>
      shown.items.at(-1)?.createdAt === cursor ? { ...page, items: [...shown.items, ...page.items] } : shown,
    );
  }

  // `LoadedList` gets the bare items, while `hasMore` is read from the page around them. A failure
  // to load older items has its own line below the list, apart from the feed's own error.
  return (
    <div className="page flow">
      <PageIntro title="Feed" />
      <LoadedList
        list={{ ...feed, data: feed.data?.items }}
        what="the feed"
        loadingLabel="Loading feed..."
        empty={
          <EmptyPanel
            icon={Rss}
            title="Nothing in your feed yet."
            text="Connect with people and join groups to see activity here."
          />
        }
      >
        {({ id, actor, action, metadata, createdAt }) => (
          <li key={id}>
            <Avatar name={actor.handle} />
            <div className="ruled-list__main">
              <p>
                <strong>@{actor.handle}</strong> {FEED_ACTION_TEXT.get(action) ?? action.replaceAll("_", " ")}
              </p>
              {metadata && (
                <p className="note people-clamped people-clamped--two">{metadata.title ?? metadata.note}</p>
              )}
            </div>
            <span className="note">{formatRelativeTime(createdAt)}</span>
          </li>
        )}
      </LoadedList>
      <ActionError text={older.error} />
      <LoadMore
        hasMore={feed.data?.hasMore ?? false}
        loading={older.busy}
        busyLabel="Loading..."
        onLoadMore={() => older.run(loadMore)}
      />
    </div>
  );
}
