/** Creates a team. It is what a user without one sees. */
import { Users } from "lucide-react";
import type { ReactNode } from "react";
import type { TeamRecord } from "#common/api/people/teams.ts";
import { Button, SvgIcon, TextField, useAction } from "#ui/index.ts";
import { useDraft } from "../../../lib/drafts/useDraft.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";
import { createTeam } from "./api.ts";

/**
 * Asks for a name, creates the team and hands the new record to onCreated. The name lives in a
 * draft, while busy and error come from the action that wraps the request. While it runs the field
 * is read-only, so the name cannot change between sending and clearing.
 */
export function CreateTeamForm({
  title,
  onCreated,
  children,
}: {
  title: string;
  onCreated(team: TeamRecord): void;
  /** Stands above the form. */
  children?: ReactNode;
}) {
  // Kept under a fixed key, since there is no team id yet to tell drafts apart.
  const [name, setName] = useDraft<string>("team:new", "");
  const { busy, error, run } = useAction();
  return (
    <div className="page pane-empty-state">
      {children}
      <span className="pane-empty-state__icon">
        <SvgIcon of={Users} />
      </span>
      <h1 className="title">{title}</h1>
      <p className="lead">Create a team to share context with colleagues</p>
      <form
        className="stack team-create"
        onSubmit={onSubmit(() =>
          run(async () => {
            const team = await createTeam(name);
            // Cleared only after the team exists. If the request fails, this line is not reached
            // and the name stays for another try.
            setName("");
            onCreated(team);
          }),
        )}
      >
        <TextField
          label="Team name"
          placeholder="Acme Engineering"
          required
          readOnly={busy}
          value={name}
          error={error}
          onChange={({ target }) => setName(target.value)}
        />
        <Button type="submit" variant="primary" busy={busy && "Creating..."}>
          Create team
        </Button>
      </form>
    </div>
  );
}
