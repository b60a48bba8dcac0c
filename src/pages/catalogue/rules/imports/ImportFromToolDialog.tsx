/** Converts a rule file of another tool, shows the documents for review, and saves them together. */
import { useState } from "react";
import type { Conversion, ConvertedArtifact } from "#common/api/artifacts.ts";
import {
  Badge,
  Button,
  cx,
  Dialog,
  Notice,
  TextAreaField,
  TextField,
  useAction,
  useFileDrop,
} from "#ui/index.ts";
import { ActionError } from "../../../../components/ActionError.tsx";
import { useFilePicker } from "../../../../components/dwp/useFilePicker.tsx";
import { saveBatch } from "../api.ts";
import { IMPORT_SOURCES, type ImportSource } from "./importSources.ts";

const countArtifacts = ({ length }: readonly unknown[]) =>
  `${length} ${length === 1 ? "artifact" : "artifacts"}`;

interface SourceCardProps {
  source: ImportSource;
  isChosen: boolean;
  onChoose(): void;
  onText(text: string): void;
}

function SourceCard({ source, isChosen, onChoose, onText }: SourceCardProps) {
  const file = useFilePicker(source.accept, onText);
  const { isOver, dropProps } = useFileDrop(([dropped]) => void dropped?.text().then(onText));
  return (
    <article
      className={cx("rules-card", (isChosen || isOver) && "rules-card--chosen")}
      aria-label={source.label}
      {...dropProps}
    >
      <strong>{source.label}</strong>
      <p className="note">{source.description}</p>
      <div className="row rules-card__foot">
        <Button
          small
          onClick={() => {
            onChoose();
            file.open();
          }}
        >
          Choose file
        </Button>
        <Button small onClick={onChoose}>
          Paste
        </Button>
      </div>
      {file.input}
    </article>
  );
}

function ConvertedCard({
  artifact,
  onChange,
}: {
  artifact: ConvertedArtifact;
  onChange(artifact: ConvertedArtifact): void;
}) {
  const [isEditing, setIsEditing] = useState(false);
  const { kind, suggested_name, content_yaml } = artifact;
  return (
    <li className="rules-card">
      <div className="row rules-spread">
        {isEditing ? (
          <TextField
            label="Name"
            value={suggested_name}
            onChange={({ target }) => onChange({ ...artifact, suggested_name: target.value })}
          />
        ) : (
          <strong>{suggested_name}</strong>
        )}
        <span className="row">
          <Badge>{kind.toUpperCase()}</Badge>
          <Button small onClick={() => setIsEditing(!isEditing)}>
            {isEditing ? "Done" : "Edit"}
          </Button>
        </span>
      </div>
      <TextAreaField
        label="Document"
        face="code"
        rows={6}
        spellCheck={false}
        readOnly={!isEditing}
        value={content_yaml}
        onChange={({ target }) => onChange({ ...artifact, content_yaml: target.value })}
      />
    </li>
  );
}

export function ImportFromToolDialog({ onClose, onImported }: { onClose(): void; onImported(): void }) {
  const [chosen, setChosen] = useState<ImportSource>();
  const [pasted, setPasted] = useState("");
  const [result, setResult] = useState<Conversion & { source: ImportSource }>();
  const action = useAction();

  const convert = (source: ImportSource, text: string) =>
    action.run(async () => setResult({ ...(await source.convert(text)), source }), "Import failed");

  async function save(artifacts: readonly ConvertedArtifact[]) {
    if (artifacts.length === 0) return;
    const { saved, total, failed, skipped } = await saveBatch(artifacts);
    onImported();
    if (failed > 0)
      throw new Error(
        `Saved ${saved}/${total}, ${failed} failed${skipped > 0 ? `, ${skipped} skipped` : ""}.`,
      );
    onClose();
  }

  function startOver() {
    setResult(undefined);
    setChosen(undefined);
    setPasted("");
    action.clearError();
  }

  const foot = result && (
    <>
      <Button variant="quiet" onClick={startOver}>
        ← Import another
      </Button>
      <Button
        variant="primary"
        busy={action.busy && "Saving…"}
        onClick={() => action.run(() => save(result.artifacts), "Bulk save failed")}
      >
        Save {countArtifacts(result.artifacts)}
      </Button>
    </>
  );
  return (
    <Dialog open onOpenChange={onClose} size="xl" title="Import from another tool" foot={foot}>
      <div className="flow">
        {result ? (
          <>
            <p role="status">
              Converted {countArtifacts(result.artifacts)} from {result.source.label}.
            </p>
            {result.warnings.length > 0 && (
              <Notice kind="warning">
                {result.warnings.map((warning) => (
                  <span key={warning} className="rules-line">
                    {warning}
                  </span>
                ))}
              </Notice>
            )}
            <ul className="flow">
              {[...result.artifacts.entries()].map(([at, artifact]) => (
                <ConvertedCard
                  key={at}
                  artifact={artifact}
                  onChange={(changed) =>
                    setResult({ ...result, artifacts: result.artifacts.with(at, changed) })
                  }
                />
              ))}
            </ul>
          </>
        ) : (
          <div className="rules-grid rules-grid--wide">
            {IMPORT_SOURCES.map((source) => (
              <SourceCard
                key={source.label}
                source={source}
                isChosen={source === chosen}
                onChoose={() => setChosen(source)}
                onText={(text) => convert(source, text)}
              />
            ))}
          </div>
        )}
        {chosen && !result && (
          <>
            <TextAreaField
              label={`Or paste ${chosen.label} content:`}
              face="code"
              rows={8}
              spellCheck={false}
              value={pasted}
              onChange={({ target }) => setPasted(target.value)}
            />
            <Button
              variant="primary"
              busy={action.busy && "Converting…"}
              disabled={pasted.trim() === ""}
              onClick={() => convert(chosen, pasted)}
            >
              Convert to playbooks
            </Button>
          </>
        )}
        <ActionError text={action.error} />
      </div>
    </Dialog>
  );
}
