/** One added source, to export, read again or remove. */

import { ClipboardList, FileText, Folder, Globe, type LucideIcon, NotebookPen, Play } from "lucide-react";
import type { SourceRecord } from "#common/api/sources.ts";
import { formatDecimal } from "#common/figures.ts";
import { Button, downloadText, InlineConfirm, SvgIcon, useAction } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { ExternalLink } from "../../../components/ExternalLink.tsx";
import { deleteSource, getSourceText, type NewSource, reingestSource } from "../api.ts";
import { exportFileName, normalizeSourceRow, toState } from "./details.ts";
import { StateBadge } from "./StateBadge.tsx";

/**
 * Draws a source with its state, size and metadata, and offers the actions its status allows:
 * export when it is ready, reading again when normalizeSourceRow permits it, and removal at any
 * time. Each result goes to the parent through onChange, as the row keeps no copy of the source.
 * The type is a plain string in the lookup, so an unknown one gets the folder icon, while
 * satisfies makes the compiler demand an icon for every type that can be added.
 */
const SOURCE_ICONS: Record<string, LucideIcon> = {
  web: Globe,
  youtube: Play,
  pdf: FileText,
  text: NotebookPen,
  doc: ClipboardList,
} satisfies Record<NewSource["type"], LucideIcon>;

export function SourceRow({
  source,
  onChange,
}: {
  source: SourceRecord;
  /**
   * Called with the changed record after a reindex, and with nothing after a removal. The parent
   * has to tell the two apart by that.
   */
  onChange(next?: SourceRecord): void;
}) {
  const { name, link, error, mayReindex, details } = normalizeSourceRow(source);
  // One action for each button, so that a failed export and a failed removal each keep their own
  // message and prefix below the row.
  const [exporting, reindexing, removing] = [useAction(), useAction(), useAction()];
  // The same request serves both labels. After an error it reads as another try.
  const reindexLabel = source.status === "error" ? "Retry" : "Reindex";

  // Only undefined stops the download. A source whose text is empty still gives a file, since an
  // empty string passes the test.
  async function exportText() {
    const text = await getSourceText(source.id);
    if (text !== undefined) downloadText(exportFileName(source), text, "text/plain;charset=utf-8");
  }
  // The parent is told only after the request has been accepted, so a failure leaves the row as it
  // was. The record passed on is built here, not fetched: status pending and no error. With that
  // status isBeingRead holds, so the button disappears and a second reading can't be started from
  // the row.
  async function reindex() {
    await reingestSource(source.id);
    onChange({ ...source, status: "pending", error_message: null });
  }

  return (
    <li>
      <SvgIcon of={SOURCE_ICONS[source.type] ?? Folder} small />
      <div className="ruled-list__main">
        <p className="row">
          <strong>{name}</strong>
          <StateBadge state={toState(source.status, "pending")} />
          {/* A "Deadlines" of each project would look like the others, and the wrong one be removed. */}
          <span className="note">{source.project_title ?? source.scope}</span>
          {source.content_size > 0 && (
            <span className="note">{formatDecimal(source.content_size / 1024)} KB</span>
          )}
        </p>
        {link && (
          <p className="note">
            <ExternalLink href={link}>{link}</ExternalLink>
          </p>
        )}
        {error && <p className="field__error">{error}</p>}
        <p className="note">{details}</p>
      </div>
      <div className="row">
        {source.status === "ready" && (
          <Button
            small
            variant="quiet"
            aria-label={`Export ${name}`}
            busy={exporting.busy && "Exporting…"}
            onClick={() => exporting.run(exportText)}
          >
            Export
          </Button>
        )}
        {mayReindex && (
          <Button
            small
            variant="quiet"
            aria-label={`${reindexLabel} ${name}`}
            busy={reindexing.busy && "Working…"}
            onClick={() => reindexing.run(reindex)}
          >
            {reindexLabel}
          </Button>
        )}
        <InlineConfirm
          aria-label={`Remove ${name}`}
          question="From your account; the original stays."
          confirmLabel="Remove"
          busyLabel="…"
          onConfirm={() => removing.run(() => deleteSource(source.id).then(() => onChange()))}
        >
          Remove
        </InlineConfirm>
      </div>
      <ActionError prefix="Export failed: " text={exporting.error} />
      <ActionError prefix="Reingest failed: " text={reindexing.error} />
      <ActionError prefix="Delete failed: " text={removing.error} />
    </li>
  );
}
