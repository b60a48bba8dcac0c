/** The newest conversations, in the sidebar. */
import { useEffect } from "react";
import { Link } from "react-router";
import { pathSegment } from "#common/pathSegment.ts";
import { useLoad } from "#ui/index.ts";
import { isOnline } from "../../lib/api/connection.ts";
import { ENCRYPTION_KEY_CHANGED } from "../../lib/crypto/contentKey.ts";
import { CONVERSATIONS_CHANGED } from "../../lib/history/changes.ts";
import { keepConversations } from "../../lib/history/keptAnswers.ts";
import { fetchForLater } from "../../lib/history/stored.ts";
import { useWindowEvent } from "../../lib/useWindowEvent.ts";
import { listRecentConversations } from "./api.ts";

const SHOWN = 6;

/** Models like to put the titles that they write in quotes. */
const withoutQuotes = (title: string) => title.replace(/^"(.*)"$/s, "$1");

export function RecentConversations({ onNavigate }: { onNavigate(): void }) {
  const { data, reload } = useLoad(listRecentConversations);
  const conversations = data ?? [];
  const isLoaded = data !== undefined;
  // Without a connection the latest conversations open all the same. What is said here is kept as it is saved.
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the list is there
  useEffect(() => {
    if (isLoaded && isOnline()) void keepConversations(conversations, fetchForLater).catch(() => {});
  }, [isLoaded]);
  useWindowEvent(CONVERSATIONS_CHANGED, reload);
  useWindowEvent(ENCRYPTION_KEY_CHANGED, reload);
  useWindowEvent("online", reload);
  // Something may have been said or deleted on another device, or in another tab.
  useWindowEvent("focus", reload);
  if (conversations.length === 0) return null;
  return (
    <div className="sidebar__recent">
      <h2 className="note">Recent</h2>
      <ul>
        {conversations.slice(0, SHOWN).map(({ id, title }) => (
          <li key={id}>
            <Link dir="auto" to={`/app/conversation/${pathSegment(id)}`} onClick={onNavigate}>
              {withoutQuotes(title ?? "") || "Untitled"}
            </Link>
          </li>
        ))}
      </ul>
    </div>
  );
}
