/** One entry from another assistant's memory, to edit, exclude or delete. */

import { useState } from "react";
import type { VendorMemoryEntry } from "#common/memory.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Button, cx, InlineConfirm, LinkButton, useAction } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { trackProductEvent } from "../../../lib/consent/productEvents.ts";
import { useFormDraft } from "../../../lib/drafts/useDraft.ts";
import {
  changeVendorEntry,
  deleteVendorEntry,
  ENTRY_PREVIEW_LENGTH,
  entryDate,
  entryPreview,
} from "../../../lib/memory/vendorMemory.ts";

interface EntryDraft {
  text?: string;
  /** The entry as it was when its change began. */
  base: string;
}

export function VendorMemoryEntryRow({
  entry,
  onChange,
}: {
  entry: VendorMemoryEntry;
  onChange(next?: VendorMemoryEntry): void;
}) {
  const { id, content = "", excluded = false } = entry;
  const [{ text: draft, base }, keep] = useFormDraft<EntryDraft>(`vendor-memory:${id}`, { base: content });
  const setDraft = (text?: string) => keep(text === undefined ? undefined : { text, base });
  const [expanded, setExpanded] = useState(false);
  const [confirming, setConfirming] = useState(false);
  const [saving, excluding, deleting] = [useAction(), useAction(), useAction()];

  async function save() {
    const stored = await changeVendorEntry(id, { content: draft ?? "", base: { content: base } });
    onChange({ ...entry, content: stored.content ?? draft });
    trackProductEvent("memory_edited");
    setDraft(undefined);
  }
  async function toggleExclusion() {
    await changeVendorEntry(id, { excluded: !excluded });
    onChange({ ...entry, excluded: !excluded });
    trackProductEvent(excluded ? "memory_included" : "memory_excluded");
  }
  async function remove() {
    await deleteVendorEntry(id);
    onChange();
    trackProductEvent("memory_deleted");
  }

  return (
    <tr className={cx(excluded && "memory-entry--excluded")}>
      <td>{vendorLabel(entry.vendor_name)}</td>
      <td>
        {draft === undefined ? (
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
              value={draft}
              onChange={({ target }) => setDraft(target.value)}
            />
            <ActionError text={saving.error} />
            <div className="row">
              <Button
                small
                variant="primary"
                busy={saving.busy && "…"}
                onClick={() => saving.run(save, "Save failed")}
              >
                Save
              </Button>
              <Button small onClick={() => setDraft(undefined)}>
                Cancel
              </Button>
            </div>
          </div>
        )}
      </td>
      <td>{entryDate(entry)}</td>
      <td className="number memory-entry__actions">
        {draft === undefined && (
          <>
            <ActionError text={deleting.error} />
            {!confirming && (
              <Button small variant="quiet" onClick={() => setDraft(content)}>
                Edit
              </Button>
            )}
            <Button
              small
              variant="quiet"
              disabled={excluding.busy}
              onClick={() => excluding.run(toggleExclusion)}
            >
              {excluded ? "Include" : "Exclude"}
            </Button>
            <InlineConfirm
              open={confirming}
              onOpenChange={setConfirming}
              confirmLabel="Remove"
              onConfirm={() => deleting.run(remove, "Delete failed")}
            />
          </>
        )}
      </td>
    </tr>
  );
}
