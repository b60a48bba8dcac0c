/** One group: its threads, what is shared in it, and its members. */
import { useId, useState } from "react";
import { Link, useNavigate, useParams } from "react-router";
import { pluralize } from "#common/text.ts";
import { AlertLine, InlineConfirm, LoadingState, Tabs, useAction, useLoad } from "#ui/index.ts";
import { GonePage } from "../../components/GonePage.tsx";
import { PageIntro } from "../../components/PageIntro.tsx";
import { QueryError } from "../../components/QueryError.tsx";
import { failureCode } from "../../lib/api/errors.ts";
import { authStore } from "../../lib/stores/auth.ts";
import { useCatchUp } from "../../lib/useCatchUp.ts";
import { useEventStream } from "../../lib/useEventStream.ts";
import { WORDS_STAY } from "./parts/texts.ts";
import { deleteGroup, groupStreamUrl, loadGroup, removeGroupMember } from "./social/api.ts";
import { GroupMembersTab } from "./social/GroupMembersTab.tsx";
import { GroupThreadsTab } from "./social/GroupThreadsTab.tsx";

/**
 * The value is the label as well, and the panel below compares it with the same literals, so a tab
 * has to be renamed in both places.
 */
const TABS = ["Threads", "Shared", "Members"].map((value) => ({ value, label: value }));
const TRAIL = <Link to="/app/groups">Groups</Link>;

export default function GroupDetail() {
  const { groupId = "" } = useParams();
  // Without a user this is empty and matches no owner, so the page offers to leave and not to
  // delete.
  const userId = authStore((state) => state.user?.id) ?? "";
  const [tab, setTab] = useState("Threads");
  // `revision` flips whenever the Members tab is opened or left, while `key` ties the data to the
  // group in the address.
  const {
    data: group,
    error,
    reload,
  } = useLoad(() => loadGroup(groupId), { key: groupId, revision: tab === "Members" });
  // It ends for whoever is removed, also by the group's end.
  useEventStream(groupStreamUrl(groupId), useCatchUp(reload));
  const leaving = useAction();
  const navigate = useNavigate();
  const panelId = useId();

  // The order of these checks matters. "Not found" comes before the look at `group`, so a group
  // that was already shown gives way to the notice once a reload finds it gone. Other errors take
  // the whole page only if nothing has loaded; otherwise the group stays, with the error above it.
  if (!group && !error) return <LoadingState label="Loading..." />;
  if (failureCode(error) === "not_found") return <GonePage what="Group" trail={TRAIL} />;
  if (!group)
    return (
      <div className="page flow">
        <PageIntro trail={TRAIL} title="Group" />
        <QueryError error={error} what="the group" onRetry={reload} />
      </div>
    );

  const isOwner = group.ownerId === userId;
  // Navigates only if `run` reports success. After a failure the user stays here and reads
  // `leaving.error` above the tabs.
  async function leaveAfter(request: () => Promise<unknown>) {
    if (await leaving.run(request)) await navigate("/app/groups");
  }
  // An owner can delete the group but is not offered to leave it. For the others, leaving is the
  // removal of a member with their own id, after a question that tells them what stays behind.
  const wayOut = isOwner ? (
    <InlineConfirm
      variant="danger"
      question="Cannot be undone."
      confirmLabel="Delete"
      onConfirm={() => leaveAfter(() => deleteGroup(groupId))}
    >
      Delete group
    </InlineConfirm>
  ) : (
    <InlineConfirm
      variant="plain"
      question={WORDS_STAY}
      confirmLabel="Leave"
      onConfirm={() => leaveAfter(() => removeGroupMember(groupId, userId))}
    >
      Leave group
    </InlineConfirm>
  );

  // Only the chosen tab is mounted. A change in the Members tab reloads the group, which also
  // corrects the number of members under the title.
  return (
    <div className="page flow">
      <PageIntro trail={TRAIL} title={group.name} action={wayOut}>
        {group.description && `${group.description} · `}
        {pluralize(group.members.length, "member")}
      </PageIntro>
      <QueryError error={error} what="the group" onRetry={reload} />
      {leaving.error && <AlertLine onDismiss={leaving.clearError}>{leaving.error}</AlertLine>}
      <Tabs label="Group" value={tab} options={TABS} onPick={setTab} panelId={panelId} />
      <div id={panelId} className="flow people-tab" role="tabpanel" aria-label={tab}>
        {tab === "Threads" && <GroupThreadsTab groupId={groupId} />}
        {tab === "Shared" && (
          <p className="note people-empty">
            Nothing shared in this group yet. No page can share a conversation into a group.
          </p>
        )}
        {tab === "Members" && <GroupMembersTab group={group} userId={userId} onChanged={reload} />}
      </div>
    </div>
  );
}
