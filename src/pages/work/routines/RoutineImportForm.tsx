/** Imports a routine from YAML. The schedule of the preview is not sent: the document's own counts. */
import { X } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { Button, Card, CardHeader, IconButton, useAction } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { useReplaceQuestion } from "../../../components/dwp/useReplaceQuestion.ts";
import { useDraft } from "../../../lib/drafts/useDraft.ts";
import { routineRequests } from "../api.ts";
import { DEFAULT_CRON } from "./cron.ts";
import { ScheduleBuilder } from "./ScheduleBuilder.tsx";

/**
 * Derived from the request itself, so that a change to the reply's type reaches every user of
 * `Imported` without an edit here.
 */
export type Imported = Awaited<ReturnType<typeof routineRequests.importYaml>>;

/**
 * Closed, it draws only the opener button; open, the whole form. Close and Cancel only hide the
 * form and leave the text in the draft, so it is there again on reopening. A finished import is
 * what empties it.
 */
export function RoutineImportForm({ onImported }: { onImported(reply: Imported): void }) {
  const [isOpen, setOpen] = useState(false);
  const [yaml, setYaml] = useDraft<string>("routine-yaml", "");
  const [previewed, setPreviewed] = useState(DEFAULT_CRON);
  const importing = useAction();
  const [saveOrAsk, question] = useReplaceQuestion("routine");
  const [opener, field, wasOpen] = [
    useRef<HTMLButtonElement>(null),
    useRef<HTMLTextAreaElement>(null),
    useRef(false),
  ];
  // Runs after each render, as there is no dependency list, but moves the focus only when `isOpen`
  // differs from the render before. On the first render both are false, so the page's focus is
  // left alone. Opening focuses the text area, closing the opener button, which is mounted again
  // by then.
  useEffect(() => {
    if (isOpen !== wasOpen.current) (isOpen ? field : opener).current?.focus();
    wasOpen.current = isOpen;
  });

  const send = () =>
    importing.run(async () => {
      const reply = await saveOrAsk((replaces) => routineRequests.importYaml(yaml, replaces));
      // Without a reply nothing was imported: the text stays, the form stays open, and
      // `onImported` is not called. A request that throws skips the same steps, and its message
      // appears above the buttons.
      if (!reply) return;
      setYaml("");
      setPreviewed(DEFAULT_CRON);
      setOpen(false);
      onImported(reply);
    }, "Import failed");

  if (!isOpen)
    return (
      <Button ref={opener} onClick={() => setOpen(true)}>
        + Import YAML
      </Button>
    );
  return (
    <Card className="flow">
      <CardHeader
        level={2}
        title="Import routine YAML"
        actions={<IconButton label="Close" icon={X} onClick={() => setOpen(false)} />}
      />
      <textarea
        ref={field}
        className="input input--code"
        aria-label="Routine YAML"
        rows={8}
        spellCheck={false}
        placeholder="Paste your .dwn.yml content here…"
        value={yaml}
        onChange={(event) => setYaml(event.target.value)}
      />
      <ScheduleBuilder value={previewed} onChange={setPreviewed} />
      <p className="note">The routine keeps to the schedule in its YAML. Write the expression there.</p>
      <ActionError text={importing.error} />
      <div className="row">
        <Button
          variant="primary"
          busy={importing.busy && "Importing…"}
          disabled={yaml.trim() === ""}
          onClick={send}
        >
          Import
        </Button>
        <Button variant="quiet" onClick={() => setOpen(false)}>
          Cancel
        </Button>
      </div>
      {question}
    </Card>
  );
}
