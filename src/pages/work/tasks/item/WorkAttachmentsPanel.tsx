/** The links that are attached to a task. */

import { useState } from "react";
import { formatDecimal } from "#common/figures.ts";
import { Button, LoadingState, TextField, useLoad } from "#ui/index.ts";
import { ActionError } from "../../../../components/ActionError.tsx";
import { ExternalLink } from "../../../../components/ExternalLink.tsx";
import { useFormDraft } from "../../../../lib/drafts/useDraft.ts";
import { workManagementApi } from "../../api.ts";
import { Form, Section, useReportedAction } from "../../parts.tsx";
import { WritersOnly } from "../../WritersOnly.tsx";
import { LoadError } from "../LoadError.tsx";
import { useProjectChanges } from "../useProjectChanges.ts";
import { explainStatus, workErrorMessage } from "../workItems.ts";

/**
 * Lists the links attached to a task and lets writers add and remove them. The service is asked
 * first, and its success is then applied to the loaded list without another load; a change in the
 * project reloads the list as a whole. Adding and removing share one error text, which stands in
 * the form. This constant is the empty state of that form, whose draft is kept per task.
 */
const EMPTY_LINK = { name: "", url: "" };

/**
 * Sizes step at 1,024 and 1,048,576. 500 reads "500 bytes", 2,048 reads "2 KB", and 1,572,864 goes
 * to `formatDecimal` as 1.5 for the MB text. Anything but a number, such as a missing size, gives
 * an empty text.
 */
function formatAttachmentSize(bytes: unknown): string {
  if (typeof bytes !== "number") return "";
  if (bytes < 1_024) return `${bytes} bytes`;
  return bytes < 1_048_576 ? `${Math.round(bytes / 1_024)} KB` : `${formatDecimal(bytes / 1_048_576)} MB`;
}

export function WorkAttachmentsPanel({ projectId, itemId }: { projectId: string; itemId: string }) {
  const attachments = useLoad(() => workManagementApi.listAttachments(itemId));
  // Hands over the reload, so that the list follows changes made to the project elsewhere.
  useProjectChanges(projectId, attachments.reload);
  // `change` takes a part of the link. Each field passes its own key, and the other one keeps its
  // text.
  const [link, change, removeSent] = useFormDraft(`task-link:${itemId}`, EMPTY_LINK);
  const [error, setError] = useState("");
  // A 400 is explained by what the form needs; `removing` uses the general texts instead.
  const adding = useReportedAction(
    setError,
    explainStatus(400, "Add a name and a link that starts with https://."),
  );
  const removing = useReportedAction(setError, workErrorMessage);
  // A copy for checking and sending. The fields keep the untrimmed text, or a space typed between
  // two words would vanish at once.
  const trimmed = { name: link.name.trim(), url: link.url.trim() };

  const add = () =>
    adding.run(async () => {
      const { attachment } = await workManagementApi.addAttachment(itemId, trimmed);
      // Appends the service's own record and not the typed values, because it carries the id that
      // the list and the remove button need.
      attachments.setData((all) => [...all, attachment]);
      // Runs after the link was added, so a refused one stays in the form to be corrected. It gets
      // the untrimmed draft, as the fields hold it.
      removeSent(link);
    });
  const remove = (id: string) =>
    removing.run(async () => {
      await workManagementApi.deleteAttachment(itemId, id);
      // Filters the list as it is when the answer comes, so links added in the meantime are kept.
      attachments.setData((all) => all.filter((other) => other.id !== id));
    });

  return (
    <Section
      title="Attachments"
      note="Link to files that live elsewhere. Corvane keeps the link, not a copy of the file."
    >
      {attachments.loading && <LoadingState inline label="Loading attachments…" />}
      {attachments.data?.length === 0 && <p className="note">No attachments yet.</p>}
      <LoadError of={attachments} />
      <ul className="ruled-list">
        {attachments.data?.map(({ id, name, url, size_bytes }) => (
          <li key={id}>
            <p className="ruled-list__main">
              <ExternalLink href={url}>{name}</ExternalLink>
            </p>
            <span className="note">{formatAttachmentSize(size_bytes)}</span>
            <WritersOnly>
              <Button
                small
                variant="quiet"
                aria-label={`Remove the attachment ${name}`}
                onClick={() => remove(id)}
              >
                Remove
              </Button>
            </WritersOnly>
          </li>
        ))}
      </ul>
      <WritersOnly draft={`task-link:${itemId}`}>
        <Form label="Add an attachment link" className="work-fields work-form" onSend={add}>
          <TextField
            label="Name"
            maxLength={200}
            value={link.name}
            onChange={(event) => change({ name: event.target.value })}
          />
          <TextField
            label="Link"
            inputMode="url"
            placeholder="https://"
            value={link.url}
            onChange={(event) => change({ url: event.target.value })}
          />
          <Button type="submit" disabled={adding.busy || !trimmed.name || !trimmed.url}>
            Add link
          </Button>
          <ActionError text={error} />
        </Form>
      </WritersOnly>
    </Section>
  );
}
