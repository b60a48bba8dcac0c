/** Invites somebody by email address and role, into a team or any other space. */
import { useState } from "react";
import { isReadingRole } from "#common/people/teams.ts";
import { Select } from "#ui/index.ts";
import { InvitationNotes } from "./InvitationNotes.tsx";
import { LineForm, type LineFormProps } from "./LineForm.tsx";

interface InviteFormProps<Role extends string>
  extends Pick<LineFormProps, "draft" | "button" | "busyLabel" | "fallback"> {
  /**
   * Pairs of role and label. The form starts with "member", so the pairs should include it;
   * otherwise the selection would match no option.
   */
  roles: readonly (readonly [Role, string])[];
  submit(email: string, role: Role | "member"): Promise<unknown>;
}

export function InviteForm<Role extends string>({ roles, submit, ...line }: InviteFormProps<Role>) {
  // Kept apart from the draft of the address, and not reset after sending, so the next invitation
  // starts with the role picked last.
  const [role, setRole] = useState<Role | "member">("member");
  // Takes the label of the first role that only reads. If there is none, the empty array leaves
  // reader undefined and the note is omitted.
  const [, reader] = roles.find(([name]) => isReadingRole(name)) ?? [];
  return (
    <>
      <LineForm
        {...line}
        type="email"
        label="Email"
        placeholder="colleague@example.com"
        submit={(email) => submit(email, role)}
      >
        <Select aria-label="Role" value={role} options={roles} onPick={(picked) => setRole(picked)} />
      </LineForm>
      {reader && (
        <p className="note">
          A member can change and delete what the others work with. Choose “{reader}” for somebody who should
          only read.
        </p>
      )}
      <InvitationNotes />
    </>
  );
}
