/** Shows the board's owner what stood there before others changed it, and brings it back. */
import { History } from "lucide-react";
import { useState } from "react";
import { pluralize } from "#common/text.ts";
import { Button, Field, LoadingState, Select, SvgIcon, useLoad } from "#ui/index.ts";
import { QueryError } from "../../../components/QueryError.tsx";
import { formatStart } from "../../../lib/format.ts";
import { FormDialog } from "../parts/FormDialog.tsx";
import { listVersions, loadVersion, restoreVersion } from "./api.ts";
import { ShownBlocks } from "./BlockArea.tsx";

/**
 * Everything is loaded from inside the dialog, which stands in the page only while it is open, so
 * each opening reads the list afresh and starts without a pick.
 */
function VersionsDialog({ boardId, onClose }: { boardId: string; onClose(): void }) {
  const versions = useLoad(() => listVersions(boardId));
  const [pickedId, setPickedId] = useState("");
  // Worked out on each render instead of stored: the user's pick, else the first version in the
  // list, else nothing while the list is loading or empty. The field, the preview and the restore
  // all use this one id, so what is restored is what was chosen.
  const id = pickedId || versions.data?.[0]?.id || "";
  // The id is the key, so another pick loads another version. Without an id no request goes out.
  // The form counts as complete only when these blocks are there, which ties the restore to a
  // version that could be loaded.
  const blocks = useLoad(() => loadVersion(boardId, id), { key: id, enabled: id !== "" });
  return (
    <FormDialog
      title="Earlier versions"
      description="This whiteboard as it was before others changed it, for seven days. When you restore one, what stands here now is kept too."
      size="xl"
      submitLabel="Restore this version"
      busyLabel="Restoring…"
      isComplete={blocks.data !== undefined}
      submit={() => restoreVersion(boardId, id)}
      onClose={onClose}
    >
      <QueryError error={versions.error} what="the earlier versions" onRetry={versions.reload} />
      {versions.data?.length === 0 && <p>Nobody else has changed anything here in the last seven days.</p>}
      {id && (
        <Field label="As it was on">
          <Select
            value={id}
            onPick={setPickedId}
            options={(versions.data ?? []).map(
              ({ id, kept_at, block_count }) =>
                [id, `${formatStart(kept_at)} · ${pluralize(block_count, "block")}`] as const,
            )}
          />
        </Field>
      )}
      <QueryError error={blocks.error} what="this version" onRetry={blocks.reload} />
      {(versions.loading || blocks.loading) && <LoadingState inline />}
      {blocks.data && (
        <section className="board-version" aria-label="Blocks of this version">
          <ShownBlocks blocks={blocks.data} />
        </section>
      )}
    </FormDialog>
  );
}

export function EarlierVersions({ boardId }: { boardId: string }) {
  // Closing takes the dialog out of the page, and its pick and loaded blocks go with it.
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <Button variant="quiet" small className="board__versions" onClick={() => setOpen(true)}>
        <SvgIcon of={History} small /> Earlier versions
      </Button>
      {isOpen && <VersionsDialog boardId={boardId} onClose={() => setOpen(false)} />}
    </>
  );
}
