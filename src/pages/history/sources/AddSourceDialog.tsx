/** Adds a source by its address or its text. Only the field that is shown is sent. */
import { useState } from "react";
import {
  AlertLine,
  Button,
  Dialog,
  Field,
  FileDrop,
  Segments,
  Select,
  TextAreaField,
  TextField,
  useAction,
} from "#ui/index.ts";
import { toBase64 } from "../../../lib/crypto/encoding.ts";
import { useFormDraft } from "../../../lib/drafts/useDraft.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";
import { projectsStore } from "../../../lib/stores/projects.ts";
import { addSource, type NewSource } from "../api.ts";

/**
 * Shows a form for one new source, where the chosen type decides the inputs: a text area for text
 * and doc, a URL field for web and youtube, and a file drop beside the URL field for pdf. On
 * submit, add has readContent pick the one payload that belongs to the type, then sends it with
 * title, scope and project. What is typed lives in a draft, while a dropped file lives in
 * component state. The draft is removed and onAdded called only after the run has succeeded.
 */
const LABELS = {
  web: "Web",
  youtube: "Youtube",
  pdf: "Pdf",
  text: "Text",
  doc: "Doc",
} satisfies Record<NewSource["type"], string>;
/**
 * Object.keys is typed as string[], hence the cast. It holds because the satisfies clause on
 * LABELS allows no key but a source type. The order of LABELS is the order of the choices.
 */
const TYPES = (Object.keys(LABELS) as NewSource["type"][]).map((value) => ({ value, label: LABELS[value] }));
const SCOPES = [
  ["user", "My sources (all conversations)"],
  ["conversation", "This conversation only"],
  ["project", "Project"],
] as const;
const HINTS: Partial<Record<NewSource["type"], string>> = {
  youtube: "Corvane can't read videos here. Paste the transcript under Text.",
  pdf: "In place of the file. It has to be open to everyone on the web.",
};
/**
 * The casts widen the literals, so that change can later accept any other type or scope and not
 * just "web" and "user".
 */
const EMPTY = {
  type: "web" as NewSource["type"],
  scope: "user" as (typeof SCOPES)[number][0],
  url: "",
  content: "",
  title: "",
};
/**
 * 33,554,432 bytes. The check uses a strict comparison, so a file of just this size still passes.
 * The limit is also written out in the error text and in the drop note, which have to change with
 * it.
 */
const MAX_PDF_BYTES = 32 * 1024 * 1024;

export function AddSourceDialog({ onClose, onAdded }: { onClose(): void; onAdded(): void }) {
  const [draft, change, removeSent] = useFormDraft("sources:add", EMPTY);
  const { type, scope, url, content, title } = draft;
  // Picking another type doesn't clear the file, so going from pdf to web and back finds it still
  // chosen.
  const [file, setFile] = useState<File>();
  const { busy, error, run } = useAction();
  const isPasted = type === "text" || type === "doc";
  // A file counts only while the type is pdf. Without this, one dropped earlier would lend its
  // name, or its bytes, to a web source.
  const pdf = type === "pdf" ? file : undefined;
  const isInTeam = projectsStore((state) => Boolean(state.activeProject?.team_id));

  // Gives one of content, url or pdf. A dropped file wins over a typed address, whose field is
  // hidden by then. The size is checked before the file is read into memory, and the throw rejects
  // save before addSource is called.
  async function readContent(): Promise<Partial<NewSource>> {
    if (isPasted) return { content };
    if (!pdf) return { url };
    if (pdf.size > MAX_PDF_BYTES) throw new Error("The PDF is larger than 32 MB.");
    return { pdf: toBase64(new Uint8Array(await pdf.arrayBuffer())) };
  }
  async function add() {
    // A typed title wins, then the file name without its ending: "Report.PDF" becomes "Report". An
    // empty result turns into undefined, so no blank title is sent.
    const name = title || pdf?.name.replace(/\.pdf$/i, "") || undefined;
    // The project that the page shows: another one may have been chosen in the window meanwhile.
    const project = projectsStore.getState().activeProject?.id;
    // The project id was fixed before this runs, because readContent may wait for a large file and
    // the store can change in that time.
    const save = async () =>
      addSource({ type, ...(await readContent()), title: name, scope, project_id: project });
    // After a failure the dialog stays open with the draft untouched, so the user can correct it
    // and submit again.
    if (!(await run(save))) return;
    // This is the draft of the render that was submitted, so it matches what was sent even if a
    // field has been edited since.
    removeSent(draft);
    onAdded();
  }

  return (
    <Dialog open size="md" title="Add source" onOpenChange={onClose}>
      <form className="flow" onSubmit={onSubmit(add)}>
        <Segments legend="Type" value={type} options={TYPES} onPick={(picked) => change({ type: picked })} />
        {type === "pdf" && (
          <FileDrop
            title={pdf ? pdf.name : "Drop a PDF here"}
            note={pdf ? "Its text is stored, and the file is not" : "or click to browse — up to 32 MB"}
            accept=".pdf,application/pdf"
            onFile={setFile}
          />
        )}
        {isPasted ? (
          <TextAreaField
            label="Content"
            face="code"
            rows={6}
            required
            placeholder="Paste your text or document content here…"
            value={content}
            onChange={({ target }) => change({ content: target.value })}
          />
        ) : pdf ? null : (
          <TextField
            label="URL"
            type="url"
            required
            hint={HINTS[type]}
            placeholder={
              type === "youtube"
                ? "https://www.youtube.com/watch?v=…"
                : `https://example.com/${type === "pdf" ? "report.pdf" : "article"}`
            }
            value={url}
            onChange={({ target }) => change({ url: target.value })}
          />
        )}
        <TextField
          label="Title (optional)"
          placeholder="Auto-detected from content"
          maxLength={300}
          value={title}
          onChange={({ target }) => change({ title: target.value })}
        />
        <Field
          label="Scope"
          hint={
            scope === "project" &&
            isInTeam &&
            "Only your own answers draw on it. What the whole team should know belongs on its page, under Memory."
          }
        >
          <Select value={scope} options={SCOPES} onPick={(picked) => change({ scope: picked })} />
        </Field>
        {error && <AlertLine>{error}</AlertLine>}
        <div className="dialog__foot">
          <Button onClick={onClose}>Cancel</Button>
          <Button type="submit" variant="primary" busy={busy && "Adding…"}>
            Add source
          </Button>
        </div>
      </form>
    </Dialog>
  );
}
