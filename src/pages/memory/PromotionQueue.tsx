/** Moves conversations along the ladder of scopes. From a promoted one, the answers to the owner's teams are drawn. */
import type { PromotableConversation } from "#common/api/history.ts";
import { Badge, Button, LoadMore, PaneEmptyState, Skeleton, useAction, useConfirmDialog } from "#ui/index.ts";
import { ActionError } from "../../components/ActionError.tsx";
import { PageIntro } from "../../components/PageIntro.tsx";
import { QueryError } from "../../components/QueryError.tsx";
import { isHistoryEncrypted } from "../../lib/stores/auth.ts";
import { usePagedList } from "../../lib/usePagedList.ts";
import { type ContextScope, listPromotable, listPromotedTo, setContextScope } from "./api.ts";

/**
 * Lists conversations page by page and lets the user move each one to another scope. A row finds
 * its rung here, asks for consent where the step needs it, sends the change and then reports the
 * new scope. The page writes that scope into the loaded list, which gives the row its new badge
 * and buttons without a reload.
 */
const CONTEXT_SCOPES = [
  { scope: "private", label: "Private", tone: undefined },
  { scope: "team", label: "Team", tone: "good" },
  { scope: "org", label: "Org", tone: "warning" },
  { scope: "public", label: "Public", tone: "danger" },
] as const;

function ScopeRow({
  conversation,
  onChanged,
}: {
  conversation: PromotableConversation;
  onChanged(scope: ContextScope): void;
}) {
  // A conversation without a scope counts as private, which also makes its next change go through
  // the check of teams below.
  const { id, title, tool, timestamp, scope: current = "private" } = conversation;
  const { busy, error, run } = useAction();
  const [confirm, question] = useConfirmDialog();
  // A scope that is not on the ladder finds no rung. The badge then shows the raw value, and all
  // four buttons appear, since none is left out as the current one.
  const rung = CONTEXT_SCOPES.find(({ scope }) => scope === current);

  async function change(scope: ContextScope) {
    // Stays empty unless the conversation is private now, so the question about many teams is
    // asked on the first step out only. With two teams, private to team asks, and team to org does
    // not.
    let teams: string[] = [];
    const loadTeams = async () => {
      teams = await listPromotedTo();
    };
    // The names must be there before the question is put, as they decide whether it is needed and
    // what it says. If they cannot be loaded, the change ends here with the error in the row, and
    // nothing is shared.
    if (current === "private" && !(await run(loadTeams))) return;
    const isPublic = scope === "public";
    // Whoever means one team can be in others, too: a teacher in their class's.
    const isForMany = teams.length > 1;
    const name = title || "Untitled";
    // The dialog opens only if one of the two reasons holds; otherwise `wanted` is true at once.
    // When both hold, as from private to public with two teams, the title and button speak of
    // public and the message names the teams.
    const wanted =
      !(isPublic || isForMany) ||
      (await confirm({
        title: isPublic ? "Mark this conversation as public?" : "Share it with all of your teams?",
        message: isForMany
          ? `Answers in ${new Intl.ListFormat("en").format(teams)} can then draw on “${name}”. If it was held in a team's project, only that team's can.`
          : name,
        confirmLabel: isPublic ? "Mark as public" : "Share with all",
      }));
    // The order counts: a declined question sends no request, and a failed request leaves the old
    // scope on the page, because onChanged runs only after success.
    if (wanted && (await run(() => setContextScope(id, scope)))) onChanged(scope);
  }

  // All buttons of the row are disabled during a request, so a second change cannot start from a
  // scope that is about to be replaced. Other rows have their own `busy` and stay usable.
  return (
    <li>
      <div className="ruled-list__main">
        <strong>{title || "Untitled"}</strong>
        <p className="note">
          {tool} {timestamp && `· ${new Date(timestamp).toLocaleDateString()}`} ·{" "}
          <Badge tone={rung?.tone}>{rung?.label ?? current}</Badge>
        </p>
      </div>
      <div>
        {CONTEXT_SCOPES.filter((other) => other !== rung).map(({ scope, label }) => (
          <Button key={scope} small variant="quiet" disabled={busy} onClick={() => change(scope)}>
            → {label}
          </Button>
        ))}
      </div>
      <ActionError text={error} />
      {question}
    </li>
  );
}

export default function PromotionQueue() {
  // The reply's cursor is handed on unchanged and comes back as `before` for the next page.
  const list = usePagedList(async (before) => {
    const { conversations, cursor } = await listPromotable(before);
    return { items: conversations, cursor };
  });
  // Only the changed row gets a new object. It stays in its place in the list whatever the scope,
  // so a step can be taken back from the same row.
  const noteScope = (id: string, scope: ContextScope) =>
    list.setItems((listed) => listed.map((one) => (one.id === id ? { ...one, scope } : one)));

  // A failed first load and a failed further page are shown apart, the latter below the rows,
  // which stay on the page.
  return (
    <div className="page flow">
      <PageIntro title="Context scope">
        Conversations start private. What a promoted one says, now or later, can stand in the answers that
        members and guests of your present teams get in the team's projects and rooms, if you may write there.
        Nobody sees it listed.
        {isHistoryEncrypted() && " End-to-end encrypted ones reach no team, whatever you choose here."}
      </PageIntro>
      <QueryError error={list.error} onRetry={list.reload} />
      {!list.data && !list.error && <Skeleton />}
      {list.data?.items.length === 0 && <PaneEmptyState text="No conversations to promote." />}
      <ul className="ruled-list">
        {list.data?.items.map((conversation) => (
          <ScopeRow
            key={conversation.id}
            conversation={conversation}
            onChanged={(scope) => noteScope(conversation.id, scope)}
          />
        ))}
      </ul>
      <ActionError text={list.moreError} />
      <LoadMore hasMore={list.hasMore} loading={list.loadingMore} onLoadMore={list.loadMore} />
    </div>
  );
}
