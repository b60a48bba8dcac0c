/** Local files that Corvane may read, questions about them, and what is shared from this computer. */

import { useContext, useEffect, useRef, useState } from "react";
import { pluralize } from "#common/text.ts";
import { AlertLine, Button, errorText, StatusLine, useLoad } from "#ui/index.ts";
import { AccountChanges } from "../../app/shellState.ts";
import type { Tracing } from "../../app/workspaceInputs.ts";
import { useSyncStatus } from "../../bars/useStatus.ts";
import { filesBridge, type Result, retrievalBridge } from "../../lib/bridge/index.ts";
import { confirmed } from "../../lib/questions.ts";
import { FILES_USAGE_PRESETS, FILES_USAGE_TILES, UsageBar } from "../../usage/index.ts";
import { IndexedPaths } from "./IndexedPaths.tsx";
import { shortenPath } from "./path.ts";
import { SharesWorkspace } from "./SharesWorkspace.tsx";
import { sumTransfers } from "./transfers.ts";
import { useTransfers } from "./useTransfers.ts";
import "./files.css";

/**
 * Joins the local index, the shares and the transfers in one page. A single load reads the entries
 * and the index status; its result feeds the usage bar and the list of paths, and is the revision
 * by which the shares are read again, so a change made in one part shows in the others. Adding and
 * removing both go through `run`, which keeps the state of the running operation, the error and
 * the notice.
 */
type SourceType = "file" | "folder";

/** What counted of a folder, and what did not. */
function addedText(
  sourceType: SourceType,
  { fileCount, leftOutCount, tooManyCount }: Result<"files.addToIndex">,
): string {
  // A single file has no counts worth telling, so they are passed over.
  if (sourceType === "file") return "Added file to local context.";
  const missing =
    tooManyCount > 0
      ? ` There was no room for ${pluralize(tooManyCount, "more file")}: add the subfolder that you ask about most instead.`
      : "";
  // With 12 files taken, 3 left out and none too many, this reads "Added folder to local context:
  // 12 files with source code, Markdown or plain text. Left out: 3 other files."
  const added = `Added folder to local context: ${pluralize(fileCount, "file")} with source code, Markdown or plain text.${missing}`;
  return leftOutCount > 0 ? `${added} Left out: ${pluralize(leftOutCount, "other file")}.` : added;
}

/**
 * Both calls run at once, and if either fails the whole reading fails, so entries never come
 * without their status.
 */
const readIndex = async () => {
  const [{ entries }, indexStatus] = await Promise.all([
    filesBridge.listIndexed(),
    retrievalBridge.getIndexStatus(),
  ]);
  return { entries, indexStatus };
};

/** It begins anew with another user, who is not to read what the last one's files have answered. */
export default function FilesWorkspace(input: Tracing) {
  // With another key React drops `Files` and all state below it and mounts it anew.
  return <Files key={useContext(AccountChanges)} {...input} />;
}

function Files({ onTrace }: Tracing) {
  const { data, error: loadError, loading, reload } = useLoad(readIndex);
  const transfers = useTransfers();
  const { deviceCount } = useSyncStatus();
  /** What is being picked or the path that is being removed. */
  const [operation, setOperation] = useState("");
  const [error, setError] = useState("");
  const [notice, setNotice] = useState("");
  // The empty list is for the usage bar. The list of paths is given `data?.entries` itself, which
  // stays undefined until the first reading.
  const entries = data?.entries ?? [];

  // What was chosen at the top of a long page shows further down.
  const news = useRef<HTMLDivElement>(null);
  // The effect runs when a text changes, not each time one is set. The optional call is for
  // environments such as jsdom that have no `scrollIntoView`.
  useEffect(() => {
    if (notice || error) news.current?.scrollIntoView?.({ block: "center" });
  }, [notice, error]);

  // `name` marks what is running: "file", "folder" or the path being removed, and anything but an
  // empty text disables both add buttons. `work` returns the notice to show, or undefined when
  // nothing was done.
  const run = async (name: string, work: () => Promise<string | undefined>) => {
    setOperation(name);
    setError("");
    try {
      const done = await work();
      // A cancelled pick ends here, without a notice and without a new reading.
      if (done) {
        setNotice(done);
        // Awaited, so the buttons stay disabled until the new reading has ended.
        await reload();
      }
    } catch (failure) {
      setError(errorText(failure));
    } finally {
      // Runs after success, failure and cancelling alike; otherwise the buttons would stay
      // disabled.
      setOperation("");
    }
  };

  const grant = (sourceType: SourceType) => {
    // Clearing the old notice lets an equal text count as a change later: adding a second file
    // gives the same sentence, and would otherwise not be scrolled to.
    setNotice("");
    void run(sourceType, async () => {
      const { canceled, path } = await filesBridge.choosePath(sourceType);
      if (canceled || !path) return undefined;
      const added = await filesBridge.addToIndex(path);
      return `${addedText(sourceType, added)} With context on, names and text go to the model that you ask.`;
    });
  };

  const revoke = async (path: string) => {
    // The question comes before `run`, so nothing is marked as running until the user has agreed.
    if (!(await confirmed(`Stop indexing ${shortenPath(path)}?`, "Stop indexing"))) return;
    void run(path, async () => {
      await filesBridge.removeFromIndex(path);
      return "Local indexing permission revoked.";
    });
  };

  // Reads the index again but does not repeat the addition or removal that failed. It also serves
  // as the refresh of the list.
  const retry = () => {
    setError("");
    void reload();
  };

  // An error of the user's own action takes the place of a loading error, since there is one alert
  // line for both. `operation` goes to the list of paths too, to show which one is being removed.
  return (
    <section className="files-workspace page" aria-label="Local files and context">
      <section className="files-actions" aria-label="Grant local context access">
        <Button variant="primary" disabled={operation !== ""} onClick={() => grant("file")}>
          {operation === "file" ? "Choosing…" : "Choose a file"}
        </Button>
        <Button disabled={operation !== ""} onClick={() => grant("folder")}>
          {operation === "folder" ? "Choosing…" : "Choose a folder"}
        </Button>
        <p className="note">
          Nothing is uploaded when you add files. In a chat with context on, their names and text go to the
          model, whichever project is active.
        </p>
      </section>
      <UsageBar
        ariaLabel="Files usage telemetry"
        storageKey="corvane.filesUsageBar.v1"
        registry={FILES_USAGE_TILES}
        presets={FILES_USAGE_PRESETS}
        thresholdTileIds={["storageUsed"]}
        context={{
          entries,
          indexStatus: data?.indexStatus,
          operation,
          loading: loading || operation !== "",
          planeMode: "private",
          pairedDevices: deviceCount - 1,
          ...sumTransfers(transfers.list),
          transferSpeedBytesPerSecond: transfers.speed,
        }}
      />
      <SharesWorkspace transfers={transfers} index={data} onIndexChanged={() => void reload()} />
      {(error || loadError || notice) && (
        <div ref={news}>
          {(error || loadError) && <AlertLine onRetry={retry}>{error || loadError?.message}</AlertLine>}
          {notice && <StatusLine onDismiss={() => setNotice("")}>{notice}</StatusLine>}
        </div>
      )}
      <IndexedPaths
        entries={data?.entries}
        indexStatus={data?.indexStatus}
        loading={loading}
        removing={operation}
        onRefresh={retry}
        onRemove={revoke}
        onTrace={onTrace}
      />
    </section>
  );
}
