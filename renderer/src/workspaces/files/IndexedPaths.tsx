/** The files and folders that the user has added, each with a place to ask about it. */
import { FileText, Folder } from "lucide-react";
import { useState } from "react";
import { pluralize } from "#common/text.ts";
import { Badge, Button, SvgIcon } from "#ui/index.ts";
import type { Tracing } from "../../app/workspaceInputs.ts";
import type { Result } from "../../lib/bridge/index.ts";
import { formatDateTime } from "../../lib/format.ts";
import { AskAboutPath } from "./AskAboutPath.tsx";
import { shortenPath } from "./path.ts";

/**
 * The list is drawn from what the caller passes in; the one thing kept here is which path is open
 * for questions. Refreshing and removing are handed back through callbacks, and their progress
 * returns as `loading` and `removing`. Opening a row mounts `AskAboutPath` below it, with
 * `onTrace` passed straight on.
 */
interface IndexedPathsInput extends Tracing {
  /** Undefined until they have been read. */
  entries: Result<"files.listIndexed">["entries"] | undefined;
  /**
   * Without a status the note says that it is unavailable. A status without `lastIndexedAt` still
   * shows its passage count, followed by the hint to restart.
   */
  indexStatus: Result<"retrieval.getIndexStatus"> | undefined;
  loading: boolean;
  /**
   * Compared with the path of each row: the row that matches shows "Removing…" and its button is
   * disabled, while the others stay usable.
   */
  removing: string;
  onRefresh(): void;
  onRemove(path: string): void;
}

/**
 * The last two parameters are both numbers and are shown in the reverse order, so a swapped call
 * would pass the type check and give wrong text. Counts of zero drop out: (3, 2, 0) gives the part
 * for 3 files and the part for 2 others left out, joined by a dot, and says nothing about lack of
 * room.
 */
const filesText = (fileCount: number, leftOutCount: number, tooManyCount: number) =>
  [
    pluralize(fileCount, "file"),
    ...(tooManyCount > 0 ? [`${pluralize(tooManyCount, "more text")} left out for lack of room`] : []),
    ...(leftOutCount > 0 ? [`${pluralize(leftOutCount, "other file")} left out`] : []),
  ].join(" · ");

/**
 * Takes the number of entries, not the files inside them: one folder with forty files is "1 file
 * or folder added". Undefined must stay apart from 0, or the heading would claim that nothing was
 * added before the list has been read.
 */
function heading(entries: number | undefined): string {
  if (entries === undefined) return "Your files";
  if (entries === 0) return "Nothing added yet";
  return entries === 1 ? "1 file or folder added" : `${entries} files or folders added`;
}

export function IndexedPaths(input: IndexedPathsInput) {
  const { entries, indexStatus, loading, removing, onRefresh, onRemove, onTrace } = input;
  // Holds one path, so opening a second row closes the first. As it is the path and not a
  // position, the right row stays open when a refresh changes the order.
  const [asked, setAsked] = useState<string>();

  // Entries that are already there stay visible during a refresh, with the loading note above
  // them. The "No files yet" text waits until loading has ended, so that it does not appear beside
  // that note. A row is marked ready when its path is found and holds at least one file.
  return (
    <section className="files-list" aria-label="Approved local paths">
      <header>
        <h2 className="named">{heading(entries?.length)}</h2>
        <Button variant="quiet" small disabled={loading} onClick={onRefresh}>
          Refresh
        </Button>
      </header>
      {entries && entries.length > 0 && (
        <p className="note">
          {indexStatus ? `${pluralize(indexStatus.chunkCount, "passage")} ready` : "Status unavailable"} ·{" "}
          {indexStatus?.lastIndexedAt
            ? `Updated ${formatDateTime(indexStatus.lastIndexedAt)}`
            : "Restart Corvane if this does not update."}
        </p>
      )}
      {loading && (
        <p className="note" role="status">
          Loading your files…
        </p>
      )}
      {!loading && entries?.length === 0 && (
        <p>
          <strong>No files yet.</strong> Add a folder or a single file so Corvane can use it in your chats.
        </p>
      )}
      <ul className="ruled-list">
        {entries?.map(
          ({
            path,
            sourceType,
            fileCount,
            leftOutCount,
            tooManyCount,
            indexedAt,
            isCut,
            isMissing,
            isOthers,
          }) => (
            <li key={path}>
              <div className="indexed-path">
                <SvgIcon of={sourceType === "folder" ? Folder : FileText} />
                <strong title={path}>{shortenPath(path)}</strong>
                <small>
                  {sourceType === "file"
                    ? "File"
                    : `Folder · ${filesText(fileCount, leftOutCount, tooManyCount)}`}{" "}
                  {isMissing ? <Badge tone="warning">Not found</Badge> : fileCount > 0 && <ReadyBadge />}
                </small>
                {isMissing && (
                  <small>
                    It was moved, or its disk is not connected. Until it is back, no answer draws on it.
                  </small>
                )}
                {isOthers && (
                  <small>Another account has added it. Add it too, and your chats draw on it as well.</small>
                )}
                {isCut && <small>It is very long: answers draw on its first fifty pages or so.</small>}
                <small>Added {formatDateTime(indexedAt)}</small>
              </div>
              <div className="ruled-list__actions">
                <Button
                  small
                  disabled={isMissing || isOthers}
                  aria-description={shortenPath(path)}
                  aria-expanded={asked === path}
                  onClick={() => setAsked(asked === path ? undefined : path)}
                >
                  {asked === path ? "Close" : "Ask about this"}
                </Button>
                <Button
                  variant="quiet"
                  small
                  aria-description={shortenPath(path)}
                  disabled={removing === path}
                  onClick={() => onRemove(path)}
                >
                  {removing === path ? "Removing…" : "Remove"}
                </Button>
              </div>
              {asked === path && <AskAboutPath path={path} onTrace={onTrace} />}
            </li>
          ),
        )}
      </ul>
    </section>
  );
}

/**
 * Used further up, inside `IndexedPaths`, which works because the constant is read when the
 * component renders, after the whole module has run.
 */
export const ReadyBadge = () => (
  <span title="You can ask questions about this">
    <Badge>Ready</Badge>
  </span>
);
