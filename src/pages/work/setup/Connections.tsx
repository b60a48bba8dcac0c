/** A project's connections to issue trackers. The page names an access token and never sees it. */
import { useState } from "react";
import type { TrackerProvider, WorkConnection } from "#common/api/work/setup.ts";
import { Button, TextField, useLoad } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { failureCode, failureStatus, failureText } from "../../../lib/api/errors.ts";
import { useFormDraft } from "../../../lib/drafts/useDraft.ts";
import { workManagementApi as api } from "../api.ts";
import { Form, Section, SelectField, useReportedAction } from "../parts.tsx";
import { LoadError } from "../tasks/LoadError.tsx";
import { type Labels, workErrorMessage } from "../tasks/workItems.ts";
import { WritersOnly } from "../WritersOnly.tsx";
import type { SetupSectionProps } from "./setupSection.ts";

const SITE = ["base_url", "Site address (https://…)"] as const;
/**
 * Maps a tool's id to pairs of config key and label. The keys are sent to the server as they stand
 * here, and the form asks for a value in every field listed for the chosen tool. A tool without an
 * entry gets no extra fields.
 */
const TRACKER_CONFIG_FIELDS: Partial<Record<string, Labels>> = {
  github: [
    ["owner", "Owner or organization"],
    ["repo", "Repository"],
  ],
  jira: [SITE, ["project_key", "Project key"], ["email", "Account email"]],
  plane: [SITE, ["workspace", "Workspace"], ["project_id", "Project id"]],
  openproject: [SITE, ["project_id", "Project id"]],
  monday: [["board_id", "Board id"]],
};

const NO_TOKEN =
  "The server does not have an access token for this connection yet. Ask the administrator to add it, then try again.";

/**
 * The error is looked at first, so a connection that synced once and failed later shows the
 * failure and not "synced before".
 */
const describeState = ({ last_error, last_sync_at }: WorkConnection) =>
  last_error ? `last try failed: ${last_error}` : last_sync_at ? "synced before" : "not synced yet";

/**
 * The tool here has to match the single GitHub option that the form falls back to while the list
 * of providers is empty.
 */
const NEW_CONNECTION = { provider: "github", config: {} as Record<string, string>, tokenName: "" };

interface ConnectionFormProps {
  projectId: string;
  providers: readonly TrackerProvider[];
  onError(text: string): void;
  onAdded(): Promise<void>;
}

/**
 * Collects the tool, its settings and the name of a token in one draft per project. Its errors go
 * up through onError, so they appear in the section's shared error line and not inside the form.
 */
function ConnectionForm({ projectId, providers, onError, onAdded }: ConnectionFormProps) {
  // The tool stays chosen after a connection was added, for the next one, whose draft names it.
  const [initial, setInitial] = useState(NEW_CONNECTION);
  // The changes below pass the provider along even when another field is edited, so that the draft
  // names the tool its values belong to. Picking another tool empties config, because the keys
  // differ: "repo" means nothing to Jira.
  const [draft, change, removeSent] = useFormDraft(`connection:${projectId}`, initial);
  const { provider, config, tokenName } = draft;
  const adding = useReportedAction(onError, (failure) =>
    failureStatus(failure) === 400 ? failureText(failure, "Check the settings.") : workErrorMessage(failure),
  );
  const fields = TRACKER_CONFIG_FIELDS[provider] ?? [];
  // Tools that are not supported stay in the list with their reason, but cannot be picked.
  const options = providers.map(({ id, label, supported, reason }) => ({
    value: id,
    label: supported ? label : `${label} (not available: ${reason})`,
    disabled: !supported,
  }));

  const add = () =>
    adding.run(async () => {
      // What leaves the browser is the token's name. If this call fails, the lines after it do not
      // run and the draft stays as typed for another try.
      await api.createConnection(projectId, { provider, config, secret_ref: tokenName.trim() });
      // The new starting values are set before the sent draft is removed, since the form falls
      // back to them. After a Jira connection it shows Jira again, with empty settings and no
      // token name.
      setInitial({ ...NEW_CONNECTION, provider });
      removeSent(draft);
      await onAdded();
    });

  return (
    <Form label="Add a connection" className="flow work-form" onSend={add}>
      <div className="work-fields">
        <SelectField
          label="Tool"
          value={provider}
          options={options.length > 0 ? options : [["github", "GitHub"]]}
          onPick={(next) => change({ provider: next, config: {} })}
        />
        {fields.map(([key, label]) => (
          <TextField
            key={key}
            label={label}
            value={config[key] ?? ""}
            onChange={(event) => change({ provider, config: { ...config, [key]: event.target.value } })}
          />
        ))}
      </div>
      <TextField
        label="Token name given by your administrator"
        maxLength={30}
        placeholder="TEAM_GITHUB"
        value={tokenName}
        onChange={(event) => change({ provider, tokenName: event.target.value.toUpperCase() })}
      />
      <Button type="submit" disabled={!tokenName.trim() || fields.some(([key]) => !config[key]?.trim())}>
        Add connection
      </Button>
    </Form>
  );
}

/**
 * Importing, removing and adding report into the same error state, so the section shows one error
 * at a time.
 */
export function Connections({ projectId, onNotice }: SetupSectionProps) {
  // Both lists load together: if one request fails, neither is shown, and a reload fetches both
  // again.
  const loaded = useLoad(() => Promise.all([api.listProviders(), api.listConnections(projectId)]));
  // Before the data arrives, connections is undefined and not an empty list, which keeps "No
  // connections yet." from appearing during loading.
  const [providers = [], connections] = loaded.data ?? [];
  const [error, setError] = useState("");
  // A missing token gets its own text, because the user cannot mend it here and has to ask the
  // administrator.
  const importing = useReportedAction(setError, (failure) =>
    failureCode(failure) === "token_missing" ? NO_TOKEN : workErrorMessage(failure),
  );
  const removing = useReportedAction(setError, workErrorMessage);

  // All rows share this one action, so while an import runs, the import buttons of the other
  // connections are disabled too.
  const importNow = (id: string) =>
    importing.run(async () => {
      // The reload runs after a failure as well, because the row's state text comes from
      // last_error and last_sync_at on the server. The notice below needs a successful import, as
      // finally passes a failure on.
      const { imported, skipped_existing } = await api.syncConnection(id).finally(loaded.reload);
      onNotice(`Imported ${imported} new tasks (${skipped_existing} were already imported).`);
    });

  return (
    <Section
      title="Connections to other tools"
      note="Import open issues from another tool as tasks. Imports only read from the other tool, never change it. Access tokens are stored by the administrator on the server, never in your browser."
    >
      <LoadError of={loaded} />
      <ActionError text={error} />
      {connections?.length === 0 && <p className="note">No connections yet.</p>}
      <ul className="ruled-list">
        {connections?.map((connection) => {
          // The row shows the provider's label, or its bare id if the list does not know it. The
          // config values are joined, so owner "farm" and repo "tools" read "farm/tools".
          const { id, provider, config } = connection;
          return (
            <li key={id}>
              <div className="ruled-list__main">
                <p className="row">
                  <strong>{providers.find((known) => known.id === provider)?.label ?? provider}</strong>
                  <span>{Object.values(config).join("/")}</span>
                </p>
                <span className="note">{describeState(connection)}</span>
              </div>
              <WritersOnly>
                <Button
                  small
                  aria-label={`Import now from ${provider}`}
                  disabled={importing.busy}
                  onClick={() => importNow(id)}
                >
                  Import now
                </Button>
                <Button
                  small
                  variant="quiet"
                  aria-label={`Remove the ${provider} connection`}
                  onClick={() => removing.run(() => api.deleteConnection(id).then(loaded.reload))}
                >
                  Remove
                </Button>
              </WritersOnly>
            </li>
          );
        })}
      </ul>
      <WritersOnly draft={`connection:${projectId}`}>
        <ConnectionForm
          projectId={projectId}
          providers={providers}
          onError={setError}
          onAdded={loaded.reload}
        />
      </WritersOnly>
    </Section>
  );
}
