/** The team's name. */
import { useState } from "react";
import { SaveButton, TextField, useSave } from "#ui/index.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";
import { Section } from "../parts/Section.tsx";
import { updateTeam } from "./api.ts";
import type { TeamTabProps } from "./tabProps.ts";

export function TeamSettingsTab({ team, onChange }: TeamTabProps) {
  const [name, setName] = useState(team.name);
  const save = useSave();
  const rename = async () => onChange(await updateTeam(team.id, { name }));
  return (
    <Section title="Team settings">
      <form className="flow people-narrow" onSubmit={onSubmit(() => save.run(rename))}>
        <TextField
          label="Team name"
          required
          value={name}
          error={save.error}
          onChange={({ target }) => setName(target.value)}
        />
        <SaveButton type="submit" save={save} disabled={team.role !== "team_admin"} />
      </form>
    </Section>
  );
}
