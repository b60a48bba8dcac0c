/** The invitations into a team or any other space that nobody has accepted yet, each to be taken back. */
import type { PendingInvite } from "#common/api/spaces.ts";
import { capitalize } from "#common/text.ts";
import { formatDate } from "../../../lib/format.ts";
import { ActionButton } from "./ActionButton.tsx";
import { LoadedList, type LoadedListProps } from "./LoadedList.tsx";
import { Section } from "./Section.tsx";

interface PendingInvitesProps {
  /**
   * The caller owns the loading; reload has to fetch the list again, as nothing here removes a
   * row.
   */
  invites: LoadedListProps<PendingInvite>["list"];
  revoke(id: string): Promise<unknown>;
}

export function PendingInvites({ invites, revoke }: PendingInvitesProps) {
  // Revokes first and reloads after. If revoke fails, the reload is skipped and the error reaches
  // ActionButton, which sends it to the app's notices because no onError is passed.
  async function takeBack(id: string) {
    await revoke(id);
    // Awaited, so that the button stays busy until the fresh list has arrived.
    await invites.reload();
  }
  return (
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
            <ActionButton variant="quiet" aria-description={email} action={() => takeBack(id)}>
              Revoke
            </ActionButton>
          </li>
        )}
      </LoadedList>
    </Section>
  );
}
