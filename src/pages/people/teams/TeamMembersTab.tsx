/** The team's members, and the invitation that team and project administrators send. */
import { type RefObject, useEffect, useRef } from "react";
import type { TeamMember } from "#common/api/people/teams.ts";
import { requireOthers } from "#common/people/requireOthers.ts";
import { isManagingRole } from "#common/people/teams.ts";
import { Avatar, Badge, Checkbox } from "#ui/index.ts";
import { formatDate } from "../../../lib/format.ts";
import { useCachedQuery } from "../../../lib/requestCache.ts";
import { authStore } from "../../../lib/stores/auth.ts";
import { notifyToast } from "../../../lib/toastBus.ts";
import { InviteForm } from "../parts/InviteForm.tsx";
import { KeysThatStay } from "../parts/KeysThatStay.tsx";
import { LoadedList } from "../parts/LoadedList.tsx";
import { Section } from "../parts/Section.tsx";
import { WORDS_STAY } from "../parts/texts.ts";
import { type DirectRole, inviteMember, listMembers, removeMember } from "./api.ts";
import type { TeamTabProps } from "./tabProps.ts";
import { useRemoval } from "./useRemoval.tsx";

/**
 * Lists a team's members and lets them be invited, removed or leave, depending on the viewer's
 * role. The list comes from a query cache and is edited in place after a removal, while leaving
 * fetches it afresh first. Two separate removal questions serve removing others and leaving
 * oneself. The order of these roles matters: a project administrator is offered the first two
 * entries, so Project Admin must stay last.
 */
const ROLES = [
  ["member", "Member"],
  ["viewer", "Viewer"],
  ["project_admin", "Project Admin"],
] as const;

/** Any other role looks like a member. */
const ROLE_TONES: Record<string, "good" | "warning" | "muted"> = {
  team_admin: "good",
  project_admin: "warning",
  viewer: "muted",
};

/**
 * A role without an entry in ROLE_TONES passes an undefined tone, which leaves the look to the
 * badge's default. The text is the raw role id.
 */
export function TeamRoleBadge({ role }: { role: string }) {
  return (
    <span className="team-role">
      <Badge tone={ROLE_TONES[role]}>{role}</Badge>
    </span>
  );
}

/** In the question before a removal. Each question begins with a yes. */
function WhiteboardsToo({ titles, isWanted }: { titles: readonly string[]; isWanted: RefObject<boolean> }) {
  // Sets the answer back to yes when the question appears. The ref outlives the question, so
  // without this a box unticked for one member would still count for the next, although its
  // checkbox starts ticked.
  useEffect(() => {
    isWanted.current = true;
  }, [isWanted]);
  return (
    <>
      They take part in your {titles.length === 1 ? "whiteboard" : "whiteboards"} {titles.join(", ")}.
      <Checkbox
        defaultChecked
        onChange={({ target }) => {
          // Written to a ref, which causes no render. The checkbox keeps its own visible state
          // through defaultChecked.
          isWanted.current = target.checked;
        }}
      >
        Also remove them there
      </Checkbox>
    </>
  );
}

export function TeamMembersTab({ team, onChange, onLeft }: TeamTabProps) {
  // With no user in the store both values are undefined. No row then counts as the viewer's own,
  // and the operator's rights do not apply.
  const { id: ownId, is_operator: isOperator } = authStore((state) => state.user) ?? {};
  const members = useCachedQuery(`teams:${team.id}:members`, () => listMembers(team.id));
  const removal = useRemoval("Remove this member?", "The member could not be removed.");
  const leaving = useRemoval("Leave this team?", "You could not leave the team.", "Leave team");
  // Shared between the question, which writes it, and remove, which reads it once the removal is
  // confirmed. A ref gives remove the latest answer even if its closure comes from an earlier
  // render.
  const leavesWhiteboards = useRef(true);

  // The toast comes after the request, so a rejected invitation shows none and the error goes back
  // to the form that called this.
  async function invite(email: string, role: DirectRole) {
    await inviteMember(team.id, email, role);
    notifyToast(`${email} is invited.`, "success");
  }
  async function remove({ user_id }: TeamMember) {
    // The flag is the opposite of the checkbox: ticked sends false, unticked sends true.
    await removeMember(team.id, user_id, !leavesWhiteboards.current);
    // The cache entry may hold no data at this point, so the updater starts from an empty list.
    members.setData((all = []) => all.filter((member) => member.user_id !== user_id));
    // The count belongs to the team record that the parent owns, so it has to be passed up. From 5
    // members it goes to 4 without loading the team again.
    onChange({ ...team, memberCount: team.memberCount - 1 });
  }
  // Leaving depends on who else is in the team, and the cached list may be out of date. The steps
  // must keep this order: fetch, check, then remove.
  async function leave({ user_id }: TeamMember) {
    const present = await listMembers(team.id);
    // Shows the fresh list even if the check below stops the leaving, so the viewer sees the
    // members it was judged by.
    members.setData(present);
    // An error thrown here ends the function before anything is removed.
    requireOthers(present, "team");
    await removeMember(team.id, user_id);
    // The list is not edited as in remove, since the viewer no longer belongs to the team. The
    // parent decides what to show next.
    onLeft();
  }
  /** The team's administrator is its owner, whom only whoever runs the service removes. */
  const isRemovable = (member: TeamMember) =>
    isManagingRole(team.role) &&
    member.user_id !== ownId &&
    (isOperator || !["owner", "team_admin"].includes(member.role));

  // Builds the question's text for one member. The whiteboards default to an empty list, and the
  // checkbox about them appears only if there is at least one. The paragraph about the account is
  // for operators.
  const describeRemoval = ({ email, your_whiteboards: boards = [], entered_keys }: TeamMember) => (
    <>
      {email || "This person"} will lose access to the team, and to whiteboards and groups of members with
      whom they share no other team or space.{" "}
      {isOperator && (
        <strong>
          Their account on this service stays, and can go on using its keys. The command "corvane-service
          remove" ends it, and deletes their conversations, memory and files for good: ask them for an export
          first.{" "}
        </strong>
      )}
      <KeysThatStay keys={entered_keys} />
      {boards.length > 0 && <WhiteboardsToo titles={boards} isWanted={leavesWhiteboards} />}
    </>
  );

  return (
    <>
      {removal.notices}
      {leaving.notices}
      {["team_admin", "project_admin"].includes(team.role) && (
        <Section title="Invite member">
          <InviteForm
            draft={`team-member:${team.id}`}
            roles={team.role === "team_admin" ? ROLES : ROLES.slice(0, 2)}
            button="Invite"
            submit={invite}
          />
        </Section>
      )}
      <Section title="Members">
        <LoadedList list={{ ...members, reload: members.refetch }} what="the members" empty="No members yet">
          {(member) => (
            <li key={member.user_id} className="team-member">
              <Avatar name={member.email || member.name} />
              <div className="ruled-list__main">
                <strong>{member.email || member.name}</strong>
                <span className="note">Joined {formatDate(member.joined_at)}</span>
              </div>
              <TeamRoleBadge role={member.role} />
              {member.user_id === ownId &&
                team.role !== "team_admin" &&
                leaving.renderButton(
                  <>
                    Its rooms, projects and shared keys are then closed to you, and so are whiteboards and
                    groups of members with whom you share no other team or space. Your own whiteboards stay
                    open to everybody who takes part in them, until you remove them there. Sources that you
                    added to its projects move to projects of your own. Its locked settings no longer bind
                    you. {WORDS_STAY} <KeysThatStay keys={member.entered_keys} isOwn />
                  </>,
                  () => leave(member),
                )}
              {isRemovable(member) && removal.renderButton(describeRemoval(member), () => remove(member))}
            </li>
          )}
        </LoadedList>
      </Section>
    </>
  );
}
