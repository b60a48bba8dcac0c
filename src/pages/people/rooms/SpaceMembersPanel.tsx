/** The members of a space. Managers invite, change roles and remove people, but never the last manager. */
import { X } from "lucide-react";
import { useState } from "react";
import { useNavigate } from "react-router";
import type { SpaceMember } from "#common/api/spaces.ts";
import { requireOthers } from "#common/people/requireOthers.ts";
import { capitalize } from "#common/text.ts";
import { SPACE_MANAGER_ROLES, SPACE_ROLES } from "#common/vocabulary.ts";
import { Avatar, Badge, InlineConfirm, Select, SvgIcon, useAction, useLoad } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { authStore } from "../../../lib/stores/auth.ts";
import { notifyToast } from "../../../lib/toastBus.ts";
import { InviteForm } from "../parts/InviteForm.tsx";
import { KeysThatStay } from "../parts/KeysThatStay.tsx";
import { LoadedList } from "../parts/LoadedList.tsx";
import { PendingInvites } from "../parts/PendingInvites.tsx";
import { Section } from "../parts/Section.tsx";
import { WORDS_STAY } from "../parts/texts.ts";
import {
  changeRole,
  inviteToSpace,
  listSpaceInvites,
  listSpaceMembers,
  removeSpaceMember,
  revokeSpaceInvite,
  type SpaceRole,
} from "./api.ts";

/**
 * Loads the members and gives each a row with the controls that fit who is looking: managers get a
 * role menu and a remove button for others, and a user's own row can offer to leave. The rows know
 * nothing of requests. They run the callbacks they are given inside their own useAction, so a
 * failure shows in the row it concerns. Changes of role and removals reach the loaded list after
 * the service has agreed, and the count of managers follows from that list. Invites are loaded on
 * their own and only for managers.
 */
const isManager = (role: string) => SPACE_MANAGER_ROLES.some((one) => one === role);
/**
 * Narrows a plain string to SpaceRole, so that onRole can't be called with one of a team's own
 * roles.
 */
const isSpaceRole = (role: string): role is SpaceRole => SPACE_ROLES.some((one) => one === role);

/**
 * Pairs of value and label for the invite form. The const assertion keeps the values literal
 * instead of widening them to string.
 */
const INVITED_ROLES = [
  ["member", "Member"],
  ["admin", "Admin"],
  ["guest", "Guest"],
] as const;

const LOOK_THERE_TOO =
  "Whiteboards and groups that you share with them can stay open to them: look there, too.";

/**
 * Words for the question before someone is removed. No boards give the general hint, one gives
 * "your whiteboard Plan", and two give "your whiteboards Plan, Ideas".
 */
function describeRemoval(boards: readonly string[]): string {
  if (boards.length === 0) return LOOK_THERE_TOO;
  const named = `${boards.length === 1 ? "whiteboard" : "whiteboards"} ${boards.join(", ")}`;
  return `They also leave your ${named}. If they are to stay there, remove them on the Team page. Groups that you share with them can stay open to them: look there, too.`;
}

interface MemberRowProps {
  member: SpaceMember;
  isSelf: boolean;
  isManaged: boolean;
  isLeavable: boolean;
  /**
   * Takes precedence over isManaged: the row may show its controls, but the remove button is
   * disabled and the menu offers only manager roles.
   */
  isLastManager: boolean;
  isConfirming: boolean;
  onConfirming(isOpen: boolean): void;
  /**
   * This and onRemove have to reject on failure, as the row can show only an error that reaches
   * its run.
   */
  onRole(role: SpaceRole): Promise<void>;
  onRemove(): Promise<void>;
}

function MemberRow({ member, isLastManager, ...row }: MemberRowProps) {
  // Both lists may be missing and then count as empty.
  const { display_name, handle, role, entered_keys: keys = [], your_whiteboards: boards = [] } = member;
  const { busy, error, run } = useAction();
  // An empty display name gives way to the handle as well, which ?? would not do.
  const name = display_name || handle || "Unknown";
  // A team's own roles, such as "viewer", are shown but not offered.
  const options = [...new Set([...SPACE_ROLES, role])].map((value) => ({
    value,
    label: isSpaceRole(value) ? capitalize(value) : value,
    disabled: !isSpaceRole(value) || (isLastManager && !isManager(value)),
  }));
  // One question for both buttons: on the user's own row it speaks of what they wrote, on
  // another's of the whiteboards and groups shared with them.
  const question = (
    <>
      {row.isSelf ? WORDS_STAY : describeRemoval(boards)} <KeysThatStay keys={keys} isOwn={row.isSelf} />
    </>
  );
  // Also the button's accessible name, so that a screen reader is told why it is disabled.
  const removeTitle = isLastManager ? "Cannot remove the last admin" : "Remove from space";
  return (
    <li className="space-member">
      <Avatar name={name} initials={(handle || display_name || "??").slice(0, 2).toUpperCase()} />
      <div className="ruled-list__main">
        <strong>
          {name} {row.isSelf && <span className="note">(you)</span>}
        </strong>
        {handle && <span className="note">@{handle}</span>}
      </div>
      {row.isManaged ? (
        <div className="row">
          <Select
            quiet
            aria-label={`Role of ${name}`}
            title={isLastManager ? "Cannot demote the last admin" : undefined}
            disabled={busy}
            value={role}
            options={options}
            onPick={(next) => isSpaceRole(next) && run(() => row.onRole(next))}
          />
          <InlineConfirm
            className="button--icon"
            aria-label={removeTitle}
            title={removeTitle}
            disabled={busy || isLastManager}
            question={question}
            confirmLabel="Remove"
            open={row.isConfirming}
            onOpenChange={row.onConfirming}
            onConfirm={() => run(row.onRemove)}
          >
            <SvgIcon of={X} small />
          </InlineConfirm>
        </div>
      ) : (
        <div className="row">
          <Badge tone={isManager(role) ? "good" : undefined}>
            {isSpaceRole(role) ? capitalize(role) : role}
          </Badge>
          {row.isLeavable && (
            <InlineConfirm
              disabled={busy}
              question={question}
              confirmLabel="Leave"
              open={row.isConfirming}
              onOpenChange={row.onConfirming}
              onConfirm={() => run(row.onRemove)}
            >
              Leave
            </InlineConfirm>
          )}
        </div>
      )}
      <ActionError text={error} />
    </li>
  );
}

/**
 * One load serves both parts: the form reloads it after an invite, and PendingInvites gets the
 * same object.
 */
function SpaceInvites({ spaceId }: { spaceId: string }) {
  const invites = useLoad(() => listSpaceInvites(spaceId), { key: spaceId });
  async function invite(email: string, role: SpaceRole) {
    // If this rejects, there is neither toast nor reload, and the error goes back to InviteForm
    // through submit.
    await inviteToSpace(spaceId, email, role);
    notifyToast(`${email} is invited.`, "success");
    await invites.reload();
  }
  return (
    <>
      <Section title="Invite member">
        <InviteForm draft={`space-member:${spaceId}`} roles={INVITED_ROLES} button="Invite" submit={invite} />
      </Section>
      <PendingInvites invites={invites} revoke={(id) => revokeSpaceInvite(spaceId, id)} />
    </>
  );
}

export function SpaceMembersPanel({ spaceId, ownRole }: { spaceId: string; ownRole: string }) {
  const members = useLoad(() => listSpaceMembers(spaceId), { key: spaceId });
  const ownId = authStore((state) => state.user?.id);
  const navigate = useNavigate();
  // One id for the whole list, so opening the question in one row closes it in another.
  const [confirmingId, setConfirmingId] = useState<string>();
  // Counted from the list as it stands, so it follows each change of role and each removal. With
  // one manager among five members it is 1, and that manager can be neither demoted nor removed,
  // nor leave. With two, either can go. Until the list is loaded it is 0.
  const managerCount = members.data?.filter(({ role }) => isManager(role)).length ?? 0;

  async function setRole(userId: string, role: SpaceRole) {
    // The request comes first: if it is refused, the change below is skipped and the menu goes on
    // showing the old role.
    await changeRole(spaceId, userId, role);
    members.setData((all) => all.map((member) => (member.user_id === userId ? { ...member, role } : member)));
  }
  async function remove(userId: string) {
    await removeSpaceMember(spaceId, userId);
    // Taken out here instead of loading the list again, so the count of managers is up to date
    // with the next draw.
    members.setData((all) => all.filter((member) => member.user_id !== userId));
  }
  async function leave(userId: string) {
    // Asked anew, because others may have left or changed roles since the panel was loaded, and
    // managerCount would not know of it.
    const present = await listSpaceMembers(spaceId);
    members.setData(present);
    // Its result isn't used, so it can prevent the leaving only by throwing, and has to stand
    // before the removal. The list set above then already shows who is left.
    requireOthers(present, "space");
    await removeSpaceMember(spaceId, userId);
    // The user is no longer a member, so the page is left instead of the list being changed.
    return navigate("/app/rooms");
  }

  return (
    <>
      {isManager(ownRole) && (
        <>
          <SpaceInvites spaceId={spaceId} />
          {/* A teacher would else make a pupil's mother a "Parent". */}
          <p className="note">
            Parent, Lead and Admin may do the same: invite and remove people, and change their roles.
          </p>
        </>
      )}
      <LoadedList list={members} what="the members" loadingLabel="Loading members…" empty="No members found.">
        {(member) => (
          <MemberRow
            key={member.user_id}
            member={member}
            isSelf={member.user_id === ownId}
            isManaged={isManager(ownRole) && member.user_id !== ownId}
            isLeavable={member.user_id === ownId && !(isManager(member.role) && managerCount <= 1)}
            isLastManager={isManager(member.role) && managerCount <= 1}
            isConfirming={confirmingId === member.user_id}
            onConfirming={(isOpen) => setConfirmingId(isOpen ? member.user_id : undefined)}
            onRole={(role) => setRole(member.user_id, role)}
            onRemove={() => (member.user_id === ownId ? leave : remove)(member.user_id)}
          />
        )}
      </LoadedList>
    </>
  );
}
