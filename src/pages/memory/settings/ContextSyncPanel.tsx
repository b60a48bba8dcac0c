/** Compares a repository's context files with memory. All of it happens in this browser. */
import { useState } from "react";
import { Link } from "react-router";
import type { MemoryRecord } from "#common/memory.ts";
import { pluralize } from "#common/text.ts";
import { AlertLine, Badge, Button, useAction, useLoad } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { authStore } from "../../../lib/stores/auth.ts";
import { projectsStore } from "../../../lib/stores/projects.ts";
import { assertMemory, IN_FORCE, listMemories } from "../api.ts";
import {
  type ContextDecision,
  type ContextTarget,
  compareContextWithMemory,
  contextTargetStatus,
} from "./contextComparison.ts";
import { type ContextFile, readContextFilesFromList, readRepositoryContextFiles } from "./contextFiles.ts";

/**
 * The keys are the results of `contextTargetStatus`; a new status there needs an entry here, or
 * the row has no text to show.
 */
const CONTEXT_STATUS_LABELS = {
  absent: { text: "Not in this repository", tone: undefined },
  empty: { text: "No decisions found", tone: undefined },
  inSync: { text: "In memory", tone: "good" },
  missing: { text: "Not in memory yet", tone: "warning" },
  conflict: { text: "Differs from memory", tone: "danger" },
} as const;

/**
 * Declared here for the cast of `window` below, because not every browser has this picker.
 */
type FolderPicker = (options: { mode: "read" }) => Promise<FileSystemDirectoryHandle>;

/** What was left out would count as unknown, and be remembered a second time. */
async function loadAllActiveMemory(): Promise<MemoryRecord[]> {
  const memories: MemoryRecord[] = [];
  // Undefined asks for the first page. With full pages, 450 records take three calls: 200, 200 and
  // 50. If one call fails the whole load fails, so a partial list is never compared.
  let cursor: string | undefined;
  do {
    const reply = await listMemories({ ...IN_FORCE, limit: 200, cursor });
    memories.push(...reply.memories);
    // Null on the last page becomes undefined, which ends the loop.
    cursor = reply.next_cursor ?? undefined;
  } while (cursor);
  return memories;
}

interface TargetRowProps {
  target: ContextTarget;
  /**
   * Settles only after the files were compared again, so the button stays busy until the row has
   * its new numbers.
   */
  onRemember(decisions: ContextDecision[]): Promise<void>;
}

/**
 * Each row has its own `useAction`, so saving one file's decisions shows its progress and its
 * failure in that row alone.
 */
function TargetRow({ target, onRemember }: TargetRowProps) {
  const { label, present, decisions, inMemory, missing, conflicts } = target;
  const { busy, error, run } = useAction();
  // The badge has room for one status only. A file with both conflicts and missing decisions is
  // labelled a conflict, yet still offers "Remember these".
  const { text, tone } = CONTEXT_STATUS_LABELS[contextTargetStatus(target)];
  return (
    <li>
      <div className="ruled-list__main">
        <strong>{label}</strong>
        {present && (
          <p className="note">
            {pluralize(decisions, "decision")} in this file · {inMemory} already in memory · {missing.length}{" "}
            not in memory yet
          </p>
        )}
        {[...conflicts.entries()].map(([at, { title, memoryId }]) => (
          <p key={at}>
            “{title}” reads differently here than in memory ·{" "}
            <Link to={`/app/memory/library/${memoryId}`}>Open the memory record</Link>
          </p>
        ))}
        <ActionError text={error} />
      </div>
      {missing.length > 0 && (
        <Button small busy={busy && "Saving…"} onClick={() => run(() => onRemember(missing))}>
          Remember these
        </Button>
      )}
      <Badge tone={tone}>{text}</Badge>
    </li>
  );
}

/**
 * Files are read by the folder picker or the file input, then go through `compare` and
 * `compareWithMemory` into `result`, which the rows show. `remember` saves from a row and compares
 * the same files again.
 */
export function ContextSyncPanel() {
  // Asks for a single record just to learn whether memory can be read. While the answer is pending
  // there is no error, so the choice of files is offered at once.
  const comparable = !useLoad(() => listMemories({ ...IN_FORCE, limit: 1 })).error;
  const [result, setResult] = useState<{ targets: ContextTarget[]; count: number }>();
  // Kept so that `remember` can compare again without asking for the folder a second time.
  const [files, setFiles] = useState<ContextFile[]>([]);
  // Counts saved decisions that were sent to review instead of being remembered directly. It adds
  // up over several rows and starts anew with the next choice of files.
  const [waiting, setWaiting] = useState(0);
  const project = projectsStore((state) => state.activeProject);
  // Closing the folder picker rejects with an AbortError. That is the user's choice and not a
  // failure, so its message is empty and no alert appears.
  const { busy, error, setError, run } = useAction((failure) =>
    (failure as Error).name === "AbortError" ? "" : "That folder could not be read. Try choosing it again.",
  );
  // Bound to `window`, because the browser refuses this method when it is called detached from its
  // object. Undefined where it does not exist; the file input is then shown instead.
  const pickFolder = (window as { showDirectoryPicker?: FolderPicker }).showDirectoryPicker?.bind(window);

  async function compareWithMemory(files: ContextFile[]) {
    // Caught here, since inside `compare` the failure would otherwise be reported as a folder that
    // could not be read. The previous files and result stay as they are.
    const memories = await loadAllActiveMemory().catch(() => undefined);
    if (!memories)
      return setError("Memory could not be loaded, so the repository was not compared. Try again.");
    setFiles(files);
    setResult({ targets: compareContextWithMemory(files, memories), count: memories.length });
  }
  // Takes a function and not the files, so that opening the picker and reading both happen inside
  // `run`, which handles their failures.
  const compare = (readFiles: () => Promise<ContextFile[]>) =>
    run(async () => {
      setWaiting(0);
      await compareWithMemory(await readFiles());
    });

  /** Into the active project's memory, where there is one: another repository decides otherwise. */
  async function remember(decisions: ContextDecision[]) {
    const scope = project?.memory_scope_id
      ? { scope_type: "project" as const, scope_id: project.memory_scope_id }
      : { scope_type: "individual" as const, scope_id: authStore.getState().user?.id ?? "" };
    try {
      // One after the other: the first failure ends the loop, and the decisions after it are not
      // sent.
      for (const { title, body } of decisions) {
        const { action } = await assertMemory({
          ...{ title, content: body, intent: "assertion", relation: "new" },
          ...scope,
        });
        // Counts up from the latest value, because several decisions of one loop can add to it
        // before the panel renders again.
        if (action === "review") setWaiting((count) => count + 1);
      }
    } finally {
      // Also after a failure, since the decisions before it may have been saved and must not be
      // offered as missing again. The failure itself still goes on to the row's `run`.
      await compareWithMemory(files);
    }
  }

  return (
    <div className="flow">
      <h3 className="heading">Sync targets</h3>
      <p>
        Compare the files your coding tools read — CLAUDE.md, AGENTS.md and Cursor rules — with what Corvane
        remembers. The comparison happens in this browser: nothing is uploaded, and nothing about the
        repository is stored unless you choose “Remember these”, which saves{" "}
        {project ? `to the memory of ${project.title}` : "to your own memory"}
        {project?.team_id && ", which a team reads"}.
      </p>
      {!comparable && <p>Memory could not be loaded, so nothing can be compared yet.</p>}
      {comparable && pickFolder && (
        <Button
          busy={busy && "Reading…"}
          onClick={() => compare(() => pickFolder({ mode: "read" }).then(readRepositoryContextFiles))}
        >
          {result ? "Check another repository" : "Choose a repository folder"}
        </Button>
      )}
      {comparable && !pickFolder && (
        <label className="button file-button">
          <input
            className="unseen"
            type="file"
            multiple
            aria-label="Repository context files"
            onChange={({ target }) => {
              // Copied before the input is cleared, because clearing it empties its file list as
              // well.
              const chosen = [...(target.files ?? [])];
              // Without this, choosing the same files again would not count as a change, and
              // nothing would be compared.
              target.value = "";
              void compare(() => readContextFilesFromList(chosen));
            }}
          />
          {busy ? "Reading…" : "Choose repository files"}
        </label>
      )}
      {error && <AlertLine>{error}</AlertLine>}
      {!result && !error && (
        <p className="note">
          Choose a repository to see which of its context files are already in memory, which hold decisions
          Corvane has not seen, and where the two disagree.
        </p>
      )}
      {result && (
        <>
          <p role="status">Compared with all {pluralize(result.count, "active memory record")}.</p>
          {waiting > 0 && (
            <p>
              <Link to="/app/memory/reviews">
                {waiting === 1 ? "1 decision waits" : `${waiting} decisions wait`} for you to check →
              </Link>
            </p>
          )}
          <ul className="ruled-list" aria-label="Sync targets">
            {result.targets.map((target) => (
              <TargetRow key={target.label} target={target} onRemember={remember} />
            ))}
          </ul>
        </>
      )}
    </div>
  );
}
