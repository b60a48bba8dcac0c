/** Invitations by email, and those that are pending. */
import { useState } from "react";
import { capitalize } from "#common/text.ts";
import { Select, useLoad } from "#ui/index.ts";
import { LocalMailNote } from "../../../components/LocalMailNote.tsx";
import { formatDate } from "../../../lib/format.ts";
import { ActionButton } from "../parts/ActionButton.tsx";
import { LoadedList } from "../parts/LoadedList.tsx";
import { Section } from "../parts/Section.tsx";
import { type InviteRole, listInvites, revokeInvite, sendInvite } from "./api.ts";
import { LineForm } from "./LineForm.tsx";
import type { TeamTabProps } from "./tabProps.ts";

const ROLES = [
  ["member", "Member"],
  ["admin", "Admin"],
  ["external", "External"],
] as const;

export function TeamInvitesTab({ team }: TeamTabProps) {
  const invites = useLoad(() => listInvites(team.id), { key: team.id });
  const [role, setRole] = useState<InviteRole>("member");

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
        <LineForm
          type="email"
          label="Email"
          draft={`team-invite:${team.id}`}
          placeholder="colleague@example.com"
          button="Send invite"
          busyLabel="Sending…"
          fallback="Failed to send invite"
          submit={(email) => sendInvite(team.id, email, role).then(invites.reload)}
        >
          <Select aria-label="Role" value={role} options={ROLES} onPick={(picked) => setRole(picked)} />
        </LineForm>
        <LocalMailNote />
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
