/** The user's groups. */
import { UsersRound } from "lucide-react";
import { useState } from "react";
import { Link } from "react-router";
import type { SocialGroup } from "#common/api/people/social.ts";
import { pluralize } from "#common/text.ts";
import { Button, TextAreaField, TextField, useLoad } from "#ui/index.ts";
import { EmptyPanel } from "../../components/EmptyPanel.tsx";
import { PageIntro } from "../../components/PageIntro.tsx";
import { useFormDraft } from "../../lib/drafts/useDraft.ts";
import { FormDialog } from "./parts/FormDialog.tsx";
import { LoadedList } from "./parts/LoadedList.tsx";
import { createGroup, listGroups } from "./social/api.ts";

/**
 * What the form starts from when there is no draft.
 */
const EMPTY_GROUP = { name: "", description: "" };

/**
 * Keeps what is typed as a draft, sends it, and hands the created group to the page, which puts it
 * in its list without another load.
 */
function CreateGroupDialog({ onCreated, onClose }: { onCreated(group: SocialGroup): void; onClose(): void }) {
  // `change` takes just the field that was edited, and `removeSent` clears the draft once it has
  // been sent.
  const [group, change, removeSent] = useFormDraft("group:new", EMPTY_GROUP);
  const { name, description } = group;
  return (
    <FormDialog
      title="Create group"
      size="md"
      isComplete={name.trim() !== ""}
      submit={async () => {
        // Sent without outer blanks: " Readers " becomes "Readers". A name of blanks alone counts
        // as incomplete in `isComplete` above.
        const created = await createGroup(name.trim(), description.trim());
        // Comes after the request, so a failed one leaves the draft in place. It is given the
        // group as typed and not the trimmed values, because that is what the draft holds.
        removeSent(group);
        onCreated(created);
      }}
      onClose={onClose}
    >
      <TextField
        label="Name"
        placeholder="Group name"
        value={name}
        onChange={({ target }) => change({ name: target.value })}
      />
      <TextAreaField
        label="Description (optional)"
        placeholder="What's this group for?"
        rows={2}
        value={description}
        onChange={({ target }) => change({ description: target.value })}
      />
    </FormDialog>
  );
}

export default function Groups() {
  const groups = useLoad(listGroups);
  const [isCreating, setCreating] = useState(false);
  // Shared by the button in the page's head and the one in the empty panel.
  const create = () => setCreating(true);
  // Whatever the load's error says, the list is given one fixed message; without an error the
  // value stays falsy and nothing is reported. A new group goes to the front of the loaded ones.
  // The dialog is mounted only while it is open, so its text outlasts closing through the draft
  // and not through component state.
  return (
    <div className="page flow">
      <PageIntro
        title="Groups"
        action={
          <Button variant="primary" onClick={create}>
            Create group
          </Button>
        }
      />
      <LoadedList
        list={{ ...groups, error: groups.error && { message: "Failed to load groups." } }}
        what="the groups"
        empty={
          <EmptyPanel
            icon={UsersRound}
            title="No groups yet."
            text="Create one to start discussions with your team or friends."
          >
            <Button onClick={create}>Create group</Button>
          </EmptyPanel>
        }
      >
        {({ id, name, description, member_count }) => (
          <li key={id}>
            <Link className="people-link" to={`/app/groups/${id}`}>
              <span className="ruled-list__main">
                <strong>{name}</strong>
                {description && <span className="note people-clamped">{description}</span>}
              </span>
              <span className="note">{pluralize(member_count, "member")}</span>
            </Link>
          </li>
        )}
      </LoadedList>
      {isCreating && (
        <CreateGroupDialog
          onCreated={(group) => groups.setData((all) => [group, ...all])}
          onClose={() => setCreating(false)}
        />
      )}
    </div>
  );
}
