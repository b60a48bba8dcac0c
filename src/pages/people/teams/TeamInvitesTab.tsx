/** Invitations by email, and those that are pending. */
import { capitalize } from "#common/text.ts";
import { useLoad } from "#ui/index.ts";
import { formatDate } from "../../../lib/format.ts";
import { ActionButton } from "../parts/ActionButton.tsx";
import { InviteForm } from "../parts/InviteForm.tsx";
import { LoadedList } from "../parts/LoadedList.tsx";
import { Section } from "../parts/Section.tsx";
import { listInvites, revokeInvite, sendInvite } from "./api.ts";
import type { TeamTabProps } from "./tabProps.ts";

const ROLES = [
  ["member", "Member"],
  ["admin", "Admin"],
  ["external", "External"],
] as const;

export function TeamInvitesTab({ team }: TeamTabProps) {
  const invites = useLoad(() => listInvites(team.id), { key: team.id });

  async function revoke(id: string) {
    await revokeInvite(team.id, id);
    invites.setData((all) => all.filter((invite) => invite.id !== id));
  }

  return (
    <>
      <Section
        title="Invite by email"
        note="Send an invitation link to anyone — they don't need a Corvane account yet."
      >
        <InviteForm
          draft={`team-invite:${team.id}`}
          roles={ROLES}
          button="Send invite"
          busyLabel="Sending…"
          fallback="Failed to send invite"
          submit={(email, role) => sendInvite(team.id, email, role).then(invites.reload)}
        />
      </Section>
      <Section title="Pending invites">
        <LoadedList list={invites} what="the invites" empty="No pending invites">
          {({ id, email, role, expires_at }) => (
            <li key={id}>
              <div className="ruled-list__main">
                <strong>{email}</strong>
                <span className="note">
                  {capitalize(role)} · Expires {formatDate(expires_at)}
                </span>
              </div>
              <ActionButton variant="quiet" aria-description={email} action={() => revoke(id)}>
                Revoke
              </ActionButton>
            </li>
          )}
        </LoadedList>
      </Section>
    </>
  );
}
