/** One entry from another assistant's memory, to remember, edit, exclude or delete. */

import { useState } from "react";
import { Link } from "react-router";
import type { AssertionOutcome } from "#common/api/memory.ts";
import type { VendorMemoryEntry } from "#common/memory.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Button, cx, InlineConfirm, LinkButton, useAction } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { SaveConflictNotice } from "../../../components/SaveConflictNotice.tsx";
import { trackProductEvent } from "../../../lib/consent/productEvents.ts";
import { useRecordForm } from "../../../lib/drafts/useRecordForm.ts";
import {
  changeVendorEntry,
  deleteVendorEntry,
  ENTRY_PREVIEW_LENGTH,
  entryDate,
  entryPreview,
} from "../../../lib/memory/vendorMemory.ts";

import { rememberText } from "../api.ts";
import { ReviewLink } from "../parts.tsx";

/**
 * Shows one imported entry as a table row that is either read or edited, and passes each change of
 * it up through `onChange`. Edits run through a record form, which also reports a conflict when
 * the entry was changed elsewhere. Remembering copies the text into memory and marks the entry,
 * and its outcome then takes the place of the buttons. The row keeps no copy of the entry: the
 * parent has to hand back the changed one, and a call of `onChange` without an entry means that it
 * was deleted.
 */
export function VendorMemoryEntryRow({
  entry,
  onChange,
}: {
  entry: VendorMemoryEntry;
  onChange(next?: VendorMemoryEntry): void;
}) {
  const { id, content = "", excluded = false } = entry;
  // The draft is kept per entry id. The answer of the service is laid over the entry, so fields
  // that it does not return keep their present values.
  const form = useRecordForm(`vendor-memory:${id}`, { content }, async (change) =>
    onChange({ ...entry, ...(await changeVendorEntry(id, change)) }),
  );
  /** Until something is changed. */
  const [isOpen, setOpen] = useState(false);
  // Unsaved changes open the editor even when nobody has pressed "Edit", so a changed text is
  // never hidden behind the preview.
  const isEditing = isOpen || form.hasChanges;
  const [expanded, setExpanded] = useState(false);
  const [confirming, setConfirming] = useState(false);
  // One action for each button, so that "Saving…" appears on "Remember" alone and excluding does
  // not lock the others.
  const [excluding, deleting, remembering] = [useAction(), useAction(), useAction()];
  /** What became of it in memory. */
  const [outcome, setOutcome] = useState<AssertionOutcome>();

  async function save() {
    // A submit that did not go through leaves the editor open, where the conflict or the error is
    // shown, and counts no event.
    if (!(await form.submit("Save failed"))) return;
    trackProductEvent("memory_edited");
    setOpen(false);
  }
  function cancel() {
    // Closing alone would not do: `hasChanges` would keep the editor open.
    form.discard();
    setOpen(false);
  }
  async function remember() {
    // The outcome is set before the entry is marked. It removes the "Remember" button at once, so
    // the same text cannot be sent a second time while the mark is still on its way.
    setOutcome(await rememberText(content));
    await changeVendorEntry(id, { remembered: true });
  }
  async function toggleExclusion() {
    // Request, row and event all start from the `excluded` of this render. For an entry that was
    // excluded they send false, show it as included and track "memory_included".
    await changeVendorEntry(id, { excluded: !excluded });
    onChange({ ...entry, excluded: !excluded });
    trackProductEvent(excluded ? "memory_included" : "memory_excluded");
  }
  async function remove() {
    await deleteVendorEntry(id);
    onChange();
    trackProductEvent("memory_deleted");
  }

  // Every row has the same button labels; as their description, these words tell a screen reader
  // which entry a button belongs to.
  const words = entryPreview(entry);
  return (
    <tr className={cx(excluded && "memory-entry--excluded")}>
      <td>{vendorLabel(entry.vendor_name)}</td>
      <td className="memory-entry__words">
        {!isEditing ? (
          <>
            {excluded && "(excluded) "}
            {expanded ? content : entryPreview(entry)}{" "}
            {content.length > ENTRY_PREVIEW_LENGTH && (
              <LinkButton onClick={() => setExpanded(!expanded)}>{expanded ? "less" : "more"}</LinkButton>
            )}
          </>
        ) : (
          <div className="flow">
            <textarea
              className="input"
              aria-label="Entry content"
              rows={4}
              value={form.values.content}
              onChange={({ target }) => {
                form.change({ content: target.value });
                // From the first change on, `hasChanges` alone holds the editor open. It therefore
                // closes by itself when a conflict is settled in the notice, which does not pass
                // through `save` or `cancel`.
                setOpen(false);
              }}
            />
            <SaveConflictNotice conflict={form.conflict} />
            <ActionError text={form.save.error} />
            <div className="row">
              <Button small variant="primary" busy={form.save.busy && "…"} onClick={save}>
                Save
              </Button>
              <Button small onClick={cancel}>
                Cancel
              </Button>
            </div>
          </div>
        )}
      </td>
      <td>{entryDate(entry)}</td>
      <td className="number memory-entry__actions">
        {outcome &&
          (outcome.action === "review" ? (
            <ReviewLink />
          ) : (
            <Link to={`/app/memory/library/${outcome.memory_id}`}>Remembered</Link>
          ))}
        {!isEditing && !outcome && (
          <>
            <ActionError text={deleting.error || remembering.error} />
            {!confirming && (
              <>
                <Button
                  small
                  disabled={content === ""}
                  aria-description={words}
                  busy={remembering.busy && "Saving…"}
                  onClick={() => remembering.run(remember)}
                >
                  Remember
                </Button>
                <Button small variant="quiet" aria-description={words} onClick={() => setOpen(true)}>
                  Edit
                </Button>
              </>
            )}
            <Button
              small
              variant="quiet"
              aria-description={words}
              disabled={excluding.busy}
              onClick={() => excluding.run(toggleExclusion)}
            >
              {excluded ? "Include" : "Exclude"}
            </Button>
            <InlineConfirm
              open={confirming}
              onOpenChange={setConfirming}
              question="From Corvane; the vendor keeps it."
              confirmLabel="Remove"
              onConfirm={() => deleting.run(remove, "Delete failed")}
            />
          </>
        )}
      </td>
    </tr>
  );
}
