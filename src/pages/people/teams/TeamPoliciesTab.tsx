/** The settings that the team locks, and the roles that may override them. */
import { useState } from "react";
import {
  type LockableField,
  MAX_LOCKED_TOKENS,
  type OverrideRole,
  REASONING_LOCKS,
  type RoleOverrideMatrix,
  TEAM_OVERRIDE_ROLES,
} from "#common/people/teams.ts";
import { capitalize } from "#common/text.ts";
import { Checkbox, DataTable, LoadingState, SaveButton, Select, useLoad, useSave } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { QueryError } from "../../../components/QueryError.tsx";
import { Section } from "../parts/Section.tsx";
import { loadLockedFields, saveLockedFields, updateTeam } from "./api.ts";
import { TEAM_LOCKABLE_FIELDS } from "./lockableFields.ts";
import type { TeamTabProps } from "./tabProps.ts";

const fieldsOf = (table: object) => Object.keys(table) as LockableField[];

export function TeamPoliciesTab({ team, onChange }: TeamTabProps) {
  const {
    data: locked,
    error,
    reload,
    setData: setLocked,
  } = useLoad(() => loadLockedFields(team.id), { key: team.id });
  const [matrix, setMatrix] = useState<RoleOverrideMatrix>(() => JSON.parse(team.role_override_matrix));
  const save = useSave();
  // Without the stored locks there is nothing to save: the form would remove them all.
  if (!locked)
    return error ? (
      <>
        <QueryError error={error} what="the locked fields" onRetry={reload} />
        <SaveButton save={save} disabled>
          Save all
        </SaveButton>
      </>
    ) : (
      <LoadingState label="Loading..." inline />
    );

  const { reasoning, max_tokens: maxTokens = 1 } = locked;
  const isCapValid = Number.isInteger(maxTokens) && maxTokens >= 1 && maxTokens <= MAX_LOCKED_TOKENS;

  const toggleLock = (field: LockableField) =>
    setLocked(({ [field]: value, ...others }) =>
      value === undefined ? { ...others, [field]: TEAM_LOCKABLE_FIELDS[field].first } : others,
    );
  function toggleOverride(role: OverrideRole, field: LockableField) {
    const fields = matrix[role] ?? [];
    setMatrix({
      ...matrix,
      [role]: fields.includes(field) ? fields.filter((one) => one !== field) : [...fields, field],
    });
  }
  const saveAll = async () => {
    const [saved] = await Promise.all([
      updateTeam(team.id, { role_override_matrix: matrix }),
      saveLockedFields(team.id, locked),
    ]);
    onChange(saved);
  };

  return (
    <>
      <Section title="Locked fields" note="Toggle settings that all team members must follow.">
        <ul className="ruled-list">
          {fieldsOf(TEAM_LOCKABLE_FIELDS).map((field) => {
            const { label, description } = TEAM_LOCKABLE_FIELDS[field];
            return (
              <li key={field} className="team-lock">
                <div className="ruled-list__main">
                  <Checkbox checked={field in locked} onChange={() => toggleLock(field)}>
                    {label}
                  </Checkbox>
                  <span className="note">{description}</span>
                </div>
                {field === "reasoning" && reasoning && (
                  <Select
                    aria-label={label}
                    value={reasoning}
                    options={REASONING_LOCKS.map((id) => [id, id] as const)}
                    onPick={(value) => setLocked({ ...locked, reasoning: value })}
                  />
                )}
                {field === "max_tokens" && field in locked && (
                  <>
                    <input
                      className="input"
                      type="number"
                      min={1}
                      max={MAX_LOCKED_TOKENS}
                      aria-label={label}
                      aria-invalid={!isCapValid}
                      value={maxTokens || ""}
                      onChange={({ target }) => setLocked({ ...locked, max_tokens: Number(target.value) })}
                    />
                    <ActionError text={isCapValid ? "" : "Enter a whole number from 1 to 128,000."} />
                  </>
                )}
              </li>
            );
          })}
        </ul>
      </Section>
      {fieldsOf(locked).length > 0 && (
        <Section title="Role override permissions" note="Choose which roles can override each locked field.">
          <DataTable
            label="Overrides by role"
            rows={fieldsOf(locked)}
            rowKey={(field) => field}
            columns={[
              { key: "field", header: "Field", cell: (field) => TEAM_LOCKABLE_FIELDS[field].label },
              ...TEAM_OVERRIDE_ROLES.map((role) => ({
                key: role,
                header: capitalize(role),
                cell: (field: LockableField) => (
                  <Checkbox
                    aria-label={`${capitalize(role)} overrides ${TEAM_LOCKABLE_FIELDS[field].label}`}
                    checked={matrix[role]?.includes(field) ?? false}
                    onChange={() => toggleOverride(role, field)}
                  />
                ),
              })),
            ]}
          />
          <p className="note">Owners can always override all settings.</p>
        </Section>
      )}
      <SaveButton save={save} disabled={!isCapValid} onClick={() => save.run(saveAll)}>
        Save all
      </SaveButton>
      <ActionError text={save.error} />
    </>
  );
}
