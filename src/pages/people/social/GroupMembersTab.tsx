/** A group's members. The owner adds and removes them. */
import { useState } from "react";
import type { SocialGroupDetail } from "#common/api/people/social.ts";
import { AlertLine } from "#ui/index.ts";
import { ActionButton } from "../parts/ActionButton.tsx";
import { addGroupMember, removeGroupMember } from "./api.ts";
import { PeopleSearch } from "./PeopleSearch.tsx";
import { PersonRow } from "./PersonRow.tsx";

/**
 * Lists a group's members and gives its owner a search to add people and a button to remove them.
 * Both send their request and then wait for onChanged. The tab holds no copy of the members, so a
 * change shows once the parent passes a new group.
 */
export interface GroupMembersTabProps {
  group: SocialGroupDetail;
  userId: string;
  onChanged(): Promise<void>;
}

export function GroupMembersTab({ group, userId: ownId, onChanged }: GroupMembersTabProps) {
  // Shared by the search and the Remove buttons, so the latest failure replaces the one before.
  const [error, setError] = useState("");
  // Decides which controls are shown. The owner's own row gets no Remove button either.
  const isOwner = group.ownerId === ownId;
  return (
    <>
      {error && <AlertLine onDismiss={() => setError("")}>{error}</AlertLine>}
      {isOwner && (
        <PeopleSearch
          placeholder="Add member by handle or name..."
          actionLabel="Add"
          action={({ id }) => addGroupMember(group.id, id).then(onChanged)}
          onError={setError}
          clearsAfterAction
        />
      )}
      <ul className="ruled-list" aria-label="Members">
        {group.members.map(({ userId, displayName, handle }) => (
          <PersonRow key={userId} person={{ display_name: displayName, handle }} isSelf={userId === ownId}>
            {isOwner && userId !== ownId && (
              <ActionButton
                variant="quiet"
                action={() => removeGroupMember(group.id, userId).then(onChanged)}
                onError={setError}
              >
                Remove
              </ActionButton>
            )}
          </PersonRow>
        ))}
      </ul>
    </>
  );
}
