/** Adds a source by its address or its text. Only the field that is shown is sent. */
import { useState } from "react";
import {
  AlertLine,
  Button,
  Dialog,
  Field,
  Segments,
  Select,
  TextAreaField,
  TextField,
  useAction,
} from "#ui/index.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";
import { addSource, type NewSource } from "../api.ts";

const TYPES = [
  { value: "web", label: "Web" },
  { value: "youtube", label: "Youtube" },
  { value: "pdf", label: "Pdf" },
  { value: "text", label: "Text" },
  { value: "doc", label: "Doc" },
] as const;
const SCOPES = [
  ["user", "My sources (all conversations)"],
  ["conversation", "This conversation only"],
  ["project", "Project"],
] as const;
const UNREADABLE: Partial<Record<NewSource["type"], string>> = {
  youtube: "Corvane can't read videos here. Paste the transcript under Text.",
  pdf: "Corvane can't read PDF files here. Paste their text under Text.",
};

export function AddSourceDialog({ onClose, onAdded }: { onClose(): void; onAdded(): void }) {
  const [type, setType] = useState<NewSource["type"]>("web");
  const [scope, setScope] = useState<(typeof SCOPES)[number][0]>("user");
  const [url, setUrl] = useState("");
  const [content, setContent] = useState("");
  const [title, setTitle] = useState("");
  const { busy, error, run } = useAction();
  const isPasted = type === "text" || type === "doc";

  async function add() {
    const source = { type, ...(isPasted ? { content } : { url }), title: title || undefined, scope };
    if (await run(() => addSource(source))) onAdded();
  }

  return (
    <Dialog open size="md" title="Add source" onOpenChange={onClose}>
      <form className="flow" onSubmit={onSubmit(add)}>
        <Segments legend="Type" value={type} options={TYPES} onPick={(picked) => setType(picked)} />
        {isPasted ? (
          <TextAreaField
            label="Content"
            face="code"
            rows={6}
            required
            placeholder="Paste your text or document content here…"
            value={content}
            onChange={({ target }) => setContent(target.value)}
          />
        ) : (
          <TextField
            label="URL"
            type="url"
            required
            hint={UNREADABLE[type]}
            placeholder={
              type === "youtube" ? "https://www.youtube.com/watch?v=…" : "https://example.com/article"
            }
            value={url}
            onChange={({ target }) => setUrl(target.value)}
          />
        )}
        <TextField
          label="Title (optional)"
          placeholder="Auto-detected from content"
          maxLength={300}
          value={title}
          onChange={({ target }) => setTitle(target.value)}
        />
        <Field label="Scope">
          <Select value={scope} options={SCOPES} onPick={(picked) => setScope(picked)} />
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
