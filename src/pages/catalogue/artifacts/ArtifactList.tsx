/** The editor's side list: the account's artifacts by kind, and the built-in ones to copy. */
import { Monitor } from "lucide-react";
import type { Artifact, ListedArtifact } from "#common/api/artifacts.ts";
import { isArtifactKind, KIND_PLURALS, KINDS, TEXT_KIND } from "#common/dwp/artifactForm.ts";
import { AlertLine, Button, type Loaded, LoadingState, PickRow } from "#ui/index.ts";
import { IconLabel } from "../IconLabel.tsx";
import { KIND_ICONS } from "../marketplace/tables.ts";
import { LIST_LIMIT } from "./api.ts";

export interface ArtifactListProps {
  list: Loaded<ListedArtifact[]>;
  openId: string | undefined;
  onNew(): void;
  onOpen(id: string): void;
  onCopy(builtIn: Artifact): void;
}

const GROUPS = [
  ...KINDS.map((kind) => ({ kind, label: KIND_PLURALS[kind], icon: KIND_ICONS.get(kind) })),
  { kind: TEXT_KIND, label: "From the desktop", icon: Monitor },
];

export function ArtifactList({ list, openId, onNew, onOpen, onCopy }: ArtifactListProps) {
  const records = list.data ?? [];
  const builtIns = records.filter(({ builtin, kind }) => builtin && isArtifactKind(kind));
  return (
    <aside className="artifact-list stack" aria-label="My artifacts">
      <div className="row artifact-spread">
        <p className="heading">My artifacts</p>
        <Button small title="New artifact" onClick={onNew}>
          + New
        </Button>
      </div>
      {!list.data && list.loading && <LoadingState inline />}
      {!list.data && list.error && (
        <AlertLine onRetry={list.reload}>{list.error.message || "Artifacts could not be loaded."}</AlertLine>
      )}
      {records.length >= LIST_LIMIT && (
        <p className="note">Only the latest {LIST_LIMIT} artifacts are listed.</p>
      )}
      {GROUPS.map(({ kind, label, icon }) => {
        const own = records.filter((record) => !record.builtin && record.kind === kind);
        return (
          own.length > 0 && (
            <div key={kind}>
              <p className="note">
                <IconLabel icon={icon}>{label}</IconLabel>
              </p>
              {own.map(({ id, name, artifact_id, version, body }) => (
                <PickRow
                  key={id}
                  title={name || artifact_id}
                  {...(kind === TEXT_KIND && { note: `${body.label} · ${version}` })}
                  current={id === openId}
                  onPick={() => onOpen(id)}
                />
              ))}
            </div>
          )
        );
      })}
      {builtIns.length > 0 && (
        <div className="artifact-list__built-in">
          <p className="heading">Built-in</p>
          {builtIns.map((builtIn) => (
            <p key={builtIn.id}>
              <span className="note">{builtIn.id.replace("@driftwell/", "")}</span>
              <Button small variant="quiet" title="Customize as copy" onClick={() => onCopy(builtIn)}>
                Copy
              </Button>
            </p>
          ))}
        </div>
      )}
    </aside>
  );
}
