/** Invitations by email, and those that are pending. */
import { useLoad } from "#ui/index.ts";
import { InviteForm } from "../parts/InviteForm.tsx";
import { PendingInvites } from "../parts/PendingInvites.tsx";
import { Section } from "../parts/Section.tsx";
import { listInvites, revokeInvite, sendInvite } from "./api.ts";
import type { TeamTabProps } from "./tabProps.ts";

/**
 * Lets a team invite people by email and shows the invitations that are pending. Both sections
 * share one loaded list, which is reloaded after an invitation has been sent, so the new one
 * appears below. Each pair here holds the role that is sent and the label that is shown.
 */
const ROLES = [
  ["member", "Member"],
  ["admin", "Admin"],
  ["external", "External"],
] as const;

export function TeamInvitesTab({ team }: TeamTabProps) {
  // Held here and not in PendingInvites, because the form above needs its reload as well.
  const invites = useLoad(() => listInvites(team.id), { key: team.id });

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
      <PendingInvites invites={invites} revoke={(id) => revokeInvite(team.id, id)} />
    </>
  );
}
