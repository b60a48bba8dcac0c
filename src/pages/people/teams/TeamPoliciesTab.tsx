/** The settings that the team locks, and the roles that may override them. */
import { useMemo } from "react";
import { readCount } from "#common/amounts.ts";
import {
  type LockableField,
  MAX_LOCKED_TOKENS,
  type OverrideRole,
  REASONING_LOCKS,
  type RoleOverrideMatrix,
  TEAM_OVERRIDE_ROLES,
  type TeamLockedFields,
} from "#common/people/teams.ts";
import { capitalize } from "#common/text.ts";
import { Button, Checkbox, DataTable, LoadingState, SaveButton, Select, useLoad } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { QueryError } from "../../../components/QueryError.tsx";
import { SaveConflictNotice } from "../../../components/SaveConflictNotice.tsx";
import { useRecordForm } from "../../../lib/drafts/useRecordForm.ts";
import { Section } from "../parts/Section.tsx";
import { loadLockedFields, updateTeam } from "./api.ts";
import { TEAM_LOCKABLE_FIELDS } from "./lockableFields.ts";
import type { TeamTabProps } from "./tabProps.ts";

/**
 * Edits which settings a team locks and which roles may override each of them. TeamPoliciesTab
 * loads the locks, joins them with the matrix from the team record and mounts PoliciesForm once
 * both are there. The form changes both parts through one useRecordForm, and a save passes the
 * updated team to onChange. A field counts as locked when its key is present in the locks, and
 * those same keys give the rows of the override table.
 */
const fieldsOf = (table: object) => Object.keys(table) as LockableField[];

/**
 * The record that is edited and saved as one. Its property names are also those of the change that
 * goes to updateTeam, so they cannot be renamed here alone.
 */
interface Policies {
  /**
   * Holds a key for each locked field, with the locked value. An unlocked field has no key.
   */
  locked_fields: TeamLockedFields;
  /**
   * Lists for each role the fields it may override. A role may be missing, which reads as no
   * overrides.
   */
  role_override_matrix: RoleOverrideMatrix;
}

/**
 * Keeps loading apart from editing: the form's hook needs a complete stored record, and hooks
 * cannot be called after an early return. On a failed load it shows the error with a retry and a
 * disabled button.
 */
export function TeamPoliciesTab({ team, onChange }: TeamTabProps) {
  const {
    data: locked,
    error,
    reload,
  } = useLoad(() => loadLockedFields(team.id), { key: team.id, revision: team });
  // Still JSON text here. As a string it compares by content, so a new team object with the same
  // text does not cause the memo below to parse again.
  const matrix = team.role_override_matrix;
  // Stays undefined until the locks arrive. Afterwards the object keeps its identity between
  // renders, unless the locks or the matrix text change.
  const stored = useMemo(
    () => locked && { locked_fields: locked, role_override_matrix: JSON.parse(matrix) as RoleOverrideMatrix },
    [locked, matrix],
  );
  // Without the stored locks there is nothing to save.
  if (!stored)
    return error ? (
      <>
        <QueryError error={error} what="the locked fields" onRetry={reload} />
        <Button disabled>Save all</Button>
      </>
    ) : (
      <LoadingState label="Loading..." inline />
    );
  return <PoliciesForm team={team} stored={stored} onChange={onChange} />;
}

interface PoliciesFormProps extends Pick<TeamTabProps, "team" | "onChange"> {
  stored: Policies;
}

/**
 * Works on form.values, which hold the stored record with the edits so far. Nothing is sent until
 * "Save all" is pressed.
 */
function PoliciesForm({ team, stored, onChange }: PoliciesFormProps) {
  // The save passes on the team that the server answers with, so the parent holds the new matrix
  // and not the one from before the save.
  const form = useRecordForm<Policies>(`team-policies:${team.id}`, stored, async (change) =>
    onChange(await updateTeam(team.id, change)),
  );
  const { locked_fields: locked, role_override_matrix: matrix } = form.values;
  const setLocked = (locked_fields: TeamLockedFields) => form.change({ locked_fields });
  // The default of 1 matters when max_tokens is not locked: it lies within the range, so the check
  // below passes and does not block saving the other fields.
  const { reasoning, max_tokens: maxTokens = 1 } = locked;
  // An emptied input is stored as 0, which fails the lower bound: the field shows as blank, the
  // message appears and the save button is disabled. A value of 1 or of exactly MAX_LOCKED_TOKENS
  // passes.
  const isCapValid = Number.isInteger(maxTokens) && maxTokens >= 1 && maxTokens <= MAX_LOCKED_TOKENS;

  // Unlocking removes the key instead of storing an off value, because the checkboxes and the
  // table test for its presence. The matrix is left alone, so a field that is locked again before
  // the form is reset shows its earlier overrides.
  function toggleLock(field: LockableField) {
    const { [field]: value, ...others } = locked;
    // A field that becomes locked starts with the first value from its entry in
    // TEAM_LOCKABLE_FIELDS, so the lock has a value before anything is picked.
    setLocked(value === undefined ? { ...others, [field]: TEAM_LOCKABLE_FIELDS[field].first } : others);
  }
  // Adds the field to the role's list or takes it out. With ["reasoning"] stored, toggling
  // "max_tokens" gives both, and toggling it again leaves ["reasoning"]. The matrix and the list
  // are copied, so the stored record that the form compares with is not altered.
  function toggleOverride(role: OverrideRole, field: LockableField) {
    // A role that is missing from the matrix gets its first list here.
    const fields = matrix[role] ?? [];
    form.change({
      role_override_matrix: {
        ...matrix,
        [role]: fields.includes(field) ? fields.filter((one) => one !== field) : [...fields, field],
      },
    });
  }

  return (
    <>
      <Section
        title="Locked fields"
        note="Toggle settings that all team members must follow. They do not act on questions in Corvane Desktop while a vendor or a local model is connected there. “Apply team policy” makes the policies in the library of the team's owner hold for all members, and no administrator's."
      >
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
                      onChange={({ target }) =>
                        setLocked({ ...locked, max_tokens: readCount(target.value) || 0 })
                      }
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
                // Checks one role against one locked field. The fallback to false keeps the
                // checkbox controlled when the role has no list yet.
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
      <SaveConflictNotice
        conflict={form.conflict}
        nameOf={([, name = ""]) =>
          fieldsOf(TEAM_LOCKABLE_FIELDS).includes(name as LockableField)
            ? TEAM_LOCKABLE_FIELDS[name as LockableField].label
            : undefined
        }
      />
      <SaveButton save={form.save} disabled={!isCapValid} onClick={() => form.submit()}>
        Save all
      </SaveButton>
      <ActionError text={form.save.error} />
    </>
  );
}
