/** The team's name. */
import { SaveButton, TextField } from "#ui/index.ts";
import { SaveConflictNotice } from "../../../components/SaveConflictNotice.tsx";
import { useRecordForm } from "../../../lib/drafts/useRecordForm.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";
import { Section } from "../parts/Section.tsx";
import { updateTeam } from "./api.ts";
import type { TeamTabProps } from "./tabProps.ts";

/**
 * Renames a team through a record form with the name as its single field. Submitting sends the
 * change with updateTeam and passes the answered team to onChange. Other roles than team_admin see
 * the name but cannot edit or save it.
 */
export function TeamSettingsTab({ team, onChange }: TeamTabProps) {
  // The draft key holds the team id, so an unsaved name stays with its own team.
  const form = useRecordForm(`team-settings:${team.id}`, { name: team.name }, async (change) =>
    onChange(await updateTeam(team.id, change)),
  );
  return (
    <Section title="Team settings">
      <form className="flow people-narrow" onSubmit={onSubmit(() => form.submit())}>
        <TextField
          label="Team name"
          required
          readOnly={team.role !== "team_admin"}
          value={form.values.name}
          error={form.save.error}
          onChange={({ target }) => form.change({ name: target.value })}
        />
        <SaveConflictNotice conflict={form.conflict} nameOf={() => "Team name"} />
        <SaveButton type="submit" save={form.save} disabled={team.role !== "team_admin"} />
      </form>
    </Section>
  );
}
