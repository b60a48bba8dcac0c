/** Named facts about the user, a project or a team, each backed by a memory. */
import { useState } from "react";
import { editableText, type MemoryScopeType } from "#common/memory.ts";
import { AlertLine, Notice, Select, Skeleton, useLoad } from "#ui/index.ts";
import { PageIntro } from "../../components/PageIntro.tsx";
import { failureStatus } from "../../lib/api/errors.ts";
import { getActivePrivacyMode } from "../../lib/api/privacyMode.ts";
import { isMemoryOpen } from "../../lib/memory/gate.ts";
import { authStore } from "../../lib/stores/auth.ts";
import { projectsStore } from "../../lib/stores/projects.ts";
import { getProfile } from "./api.ts";
import { MemoryTrail, Section } from "./parts.tsx";
import { ProfileField } from "./profiles/ProfileField.tsx";

/**
 * Shows the profile of one scope, with an editor for each field that its schema defines. The
 * picked scope type and the typed id give a scope, which is the key of the request and is also
 * handed to every field. A saved field reloads the whole profile, so values and schema on the page
 * come from the same reply.
 */
const SCOPES = [
  ["individual", "My profile"],
  ["project", "Project profile"],
  ["team", "Team profile"],
] as const;

/**
 * Adds the dashes to an id of 32 bare hex digits: 0123456789abcdef0123456789abcdef becomes
 * 01234567-89ab-cdef-0123-456789abcdef. The pattern must match the whole text, so an id that has
 * its dashes already, an empty one or one of another form comes back unchanged.
 */
const toDashedUuid = (id: string) =>
  id.replace(/^([\da-f]{8})([\da-f]{4})([\da-f]{4})([\da-f]{4})([\da-f]{12})$/i, "$1-$2-$3-$4-$5");

export default function MemoryProfiles() {
  // An empty string stands for a user who is not there, here as for the project below, and the
  // load treats it as "nothing to ask for".
  const userId = authStore((state) => state.user?.id) ?? "";
  const projectId = projectsStore((state) => state.activeProject?.id) ?? "";
  // Type and typed id share one state, so that picking another scope clears the id in the same
  // step. Apart, an id typed for a project could be sent as that of a team for one render.
  const [{ type, typedId }, setChoice] = useState({ type: "individual" as MemoryScopeType, typedId: "" });
  // A typed project id goes before the active project, and blanks alone count as nothing typed: "
  // " with active project p1 gives p1. A team has no such fallback, so its id stays empty until
  // one is typed.
  const scopeIds = {
    individual: toDashedUuid(userId),
    project: typedId.trim() || projectId,
    team: typedId.trim(),
  };
  const scope = { scope_type: type, scope_id: scopeIds[type] };
  // An empty id sends no request, as with a team before anything is typed or a project scope with
  // no active project.
  const {
    data: profile,
    error,
    loading,
    reload,
  } = useLoad(() => getProfile(scope), { key: scope, enabled: scope.scope_id !== "" });
  // A profile can arrive without a schema. That is a loaded state with its own text, not an error,
  // and it leaves the list of definitions empty.
  const schema = profile?.schema;
  // The schema decides which fields appear, not the stored values. A defined field without a value
  // is still shown, and its `field` is then undefined; a value without a definition is not shown.
  const definitions = Object.entries(schema?.definition.fields ?? {});

  // The notice about the privacy mode does not stop the load, so a profile can appear below it. A
  // 404 gets one text for "not there" and "no access", so the page does not tell the two apart.
  return (
    <div className="page flow">
      <PageIntro title="Memory profiles" trail={<MemoryTrail here="Profiles" />}>
        Low-latency profile fields backed by canonical memory and field-level evidence.
      </PageIntro>
      {!isMemoryOpen() && (
        <Notice>
          {getActivePrivacyMode() === "incognito"
            ? "Incognito mode exposes no durable profile schema or edits."
            : "Private mode allows no profile edits."}
        </Notice>
      )}
      <div className="memory-inline-form">
        <Select
          aria-label="Profile scope"
          value={type}
          options={SCOPES}
          onPick={(picked) => setChoice({ type: picked, typedId: "" })}
        />
        {type !== "individual" && (
          <input
            className="input"
            aria-label={`${type} scope ID`}
            placeholder={type === "project" && projectId ? `Current project: ${projectId}` : `${type} UUID`}
            value={typedId}
            onChange={({ target }) => setChoice({ type, typedId: target.value })}
          />
        )}
      </div>
      {loading && !profile && <Skeleton label="Loading authorized profile…" />}
      {error && (
        <AlertLine>
          {failureStatus(error) === 404
            ? "This profile is unavailable or you do not have access."
            : error.message}
        </AlertLine>
      )}
      {profile && !schema && (
        <p className="lead">No durable profile schema is available in this privacy mode.</p>
      )}
      {profile && schema && (
        <Section title={schema.display_name} text={`Schema ${schema.id} · version ${schema.version}`}>
          {schema.migration_rules != null && (
            <pre className="memory-code">Migration rules: {editableText(schema.migration_rules)}</pre>
          )}
          {definitions.length === 0 && (
            <p>This schema has no active fields. Removed or renamed fields are not guessed by the client.</p>
          )}
          <div className="memory-grid">
            {definitions.map(([name, definition]) => (
              <ProfileField
                key={name}
                scope={scope}
                schema={schema}
                name={name}
                definition={definition}
                field={profile.fields[name]}
                onSaved={reload}
              />
            ))}
          </div>
        </Section>
      )}
    </div>
  );
}
