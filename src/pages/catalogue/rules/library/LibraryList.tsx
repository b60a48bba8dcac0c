/** "My library": the account's rules, capabilities and workflows, in the order in which they apply. */
import { useState } from "react";
import { Link } from "react-router";
import { KIND_STARTER_TEMPLATES, type Starter } from "#common/dwp/templates.ts";
import { AlertLine, Button, LoadingState, Notice, Segments, useLoad } from "#ui/index.ts";
import { QueryError } from "../../../../components/QueryError.tsx";
import { keepDraft, readDraft } from "../../../../lib/drafts/draftStore.ts";
import { baseOf, importDocument } from "../../../../lib/dwp/api.ts";
import { listPlaybooks } from "../../playbooks/api.ts";
import { describeUses } from "../../playbooks/uses.ts";
import { importNewDocument, type LibraryRow, listRows } from "../api.ts";
import { USE_TEMPLATE_EVENT, YamlImportDialog } from "../imports/YamlImportDialog.tsx";
import { StrategyEditor } from "../strategy/StrategyEditor.tsx";
import { LibraryListRow } from "./LibraryListRow.tsx";
import { LIBRARY_TABS, type LibraryTab } from "./libraryTabs.ts";

/**
 * `revision` goes into both loads of the list, and `onRefresh` is how the list tells its parent
 * that something was imported, saved or reordered.
 */
interface LibraryProps {
  preferredVendor: string;
  revision: number;
  onRefresh(): void;
}

/**
 * An unsaved workflow text as it lies in the draft store, together with the state of the row it
 * was begun from.
 */
interface StrategyDraft {
  yaml: string;
  /** Missing for a new one. */
  base: ReturnType<typeof baseOf> | undefined;
}

/** A source that fails leaves the other's rows standing, but never passes for an empty one. */
async function loadRows(
  { kinds }: LibraryTab,
  noteMissing: (isMissing: boolean) => void,
): Promise<LibraryRow[]> {
  // Waits for all kinds, whatever fails, and keeps their order: for the rules tab policies come
  // before guidelines.
  const outcomes = await Promise.allSettled(kinds.map(listRows));
  const rows = outcomes.flatMap((outcome) => (outcome.status === "fulfilled" ? outcome.value : []));
  const failed = outcomes.find((outcome) => outcome.status === "rejected");
  // If policies fail and there are no guidelines, this is an error, not an empty library that
  // would offer starters. If policies fail and three guidelines arrive, those three are shown and
  // the gap is noted.
  if (failed && rows.length === 0) throw failed.reason;
  // Also called with false, which clears the note of an earlier, incomplete load.
  noteMissing(failed !== undefined);
  return rows;
}

/**
 * Cards for an empty list. A click sends the YAML as a window event, which the YamlImportDialog
 * rendered by the same list picks up and opens.
 */
function Starters({ starters }: { starters: readonly Starter[] }) {
  if (starters.length === 0) return null;
  return (
    <>
      <h2 className="heading">Starter templates</h2>
      <div className="rules-grid">
        {starters.map(({ name, yaml }) => (
          <button
            key={name}
            type="button"
            className="rules-card"
            onClick={() => window.dispatchEvent(new CustomEvent(USE_TEMPLATE_EVENT, { detail: { yaml } }))}
          >
            <strong>{name}</strong>
            <span className="note">
              {yaml
                .split("\n")
                .slice(1, 3)
                .map((line) => line.trim())
                .join(" · ")}
            </span>
            <span className="note rules-card__hint">Use template →</span>
          </button>
        ))}
      </div>
    </>
  );
}

/**
 * One tab's list. Switching and deleting change the loaded rows in place, while importing,
 * reordering and saving a workflow ask the parent for a refresh. The workflow editor opens over
 * the list, and its text goes to the draft store with each edit, so that closing it loses nothing.
 */
function LibraryList({ tab, preferredVendor, revision, onRefresh }: LibraryProps & { tab: LibraryTab }) {
  const [isIncomplete, setIsIncomplete] = useState(false);
  const list = useLoad(() => loadRows(tab, setIsIncomplete), { revision });
  const playbooks = useLoad(listPlaybooks, { revision });
  // Undefined while no editor is open, "new" for a workflow not saved yet, otherwise the row being
  // edited.
  const [edited, setEdited] = useState<LibraryRow | "new">();
  const [rows, noun] = [list.data ?? [], tab.label.toLowerCase()];

  const editedRow = edited === "new" ? undefined : edited;
  // One draft per workflow: row "a1" uses "strategy:a1", and all unsaved new ones share
  // "strategy:new".
  const draftName = `strategy:${editedRow?.id ?? "new"}`;
  // Read from the store at the time of each call, so that findBase sees the base recorded with the
  // first change and not the one of a row reloaded since.
  const readStrategyDraft = () => readDraft(draftName) as StrategyDraft | undefined;
  /** What another device has saved since the first change must not pass for what the change was made to. */
  const findBase = () => readStrategyDraft()?.base ?? (editedRow && baseOf(editedRow));

  // The draft is dropped after the import has succeeded. If it is rejected, the lines below do not
  // run, and both editor and draft remain.
  async function saveStrategy(yaml: string) {
    // A new workflow has no earlier state to compare with. An existing one is sent with the base
    // of its draft and without leave to replace.
    await (edited === "new"
      ? importNewDocument("strategy", yaml)
      : importDocument(yaml, { base: findBase(), replaces: false }));
    discardStrategy();
    onRefresh();
  }
  // Ends the edit for good and serves both Cancel and a finished save. Closing the editor merely
  // unsets `edited`, so its draft is there again at the next opening.
  function discardStrategy() {
    keepDraft(draftName, undefined);
    setEdited(undefined);
    // Another device may have saved a newer text, which the next edit begins with.
    void list.reload();
  }

  return (
    <>
      <Notice>
        {tab.banner}{" "}
        <Link className="link" to="/app/help/dwp-format">
          Learn how to write {noun} →
        </Link>
      </Notice>
      <div className="row rules-spread">
        <p className="note rules-description">{tab.description}</p>
        <div className="row">
          <Link className="link" to={`/app/marketplace?kind=${tab.kinds[0]}`}>
            Browse community →
          </Link>
          {tab.kinds[0] === "strategy" && (
            <Button small variant="primary" onClick={() => setEdited("new")}>
              + Create workflow
            </Button>
          )}
          <YamlImportDialog tab={tab} onImported={onRefresh} />
        </div>
      </div>
      {list.loading && !list.data && <LoadingState />}
      <QueryError error={list.error} onRetry={list.reload} />
      {isIncomplete && !list.error && (
        <AlertLine onRetry={list.reload}>Some of your {noun} could not be loaded.</AlertLine>
      )}
      {list.data?.length === 0 && !list.error && (
        <>
          <Starters starters={tab.kinds.flatMap((kind) => KIND_STARTER_TEMPLATES[kind] ?? [])} />
          <p className="lead">No {noun} yet — pick a starter above or import a YAML file.</p>
        </>
      )}
      <ul className="ruled-list">
        {rows.map((row) => {
          // Hard rules always apply before soft ones, so a row moves among those of its kind.
          const peers = rows.filter(({ kind, builtin }) => kind === row.kind && !builtin);
          // With the policies A, B and C, of which B is built in, and the guideline D, A is first,
          // C is last, and D is both, so neither of its arrows can be used.
          return (
            <LibraryListRow
              key={row.id}
              row={row}
              isFirst={row === peers[0]}
              isLast={row === peers.at(-1)}
              preferredVendor={preferredVendor}
              uses={describeUses(row, playbooks.data)}
              onSwitched={(enabled) =>
                list.setData((current) =>
                  current.map((other) => (other.id === row.id ? { ...other, enabled } : other)),
                )
              }
              onReordered={onRefresh}
              onDeleted={() => list.setData((current) => current.filter(({ id }) => id !== row.id))}
              onEdit={() => setEdited(row)}
            />
          );
        })}
      </ul>
      {edited && (
        <StrategyEditor
          initialYaml={readStrategyDraft()?.yaml ?? editedRow?.source_yaml ?? ""}
          onEdit={(yaml) => keepDraft(draftName, { yaml, base: findBase() } satisfies StrategyDraft)}
          onSave={saveStrategy}
          onCancel={discardStrategy}
          onClose={() => setEdited(undefined)}
        />
      )}
    </>
  );
}

/**
 * Shows one list at a time. The key makes React build a new list for each tab; without it an open
 * editor, the loaded rows and the note on missing ones would carry over to the next tab.
 */
export function MyLibraryTabs(props: LibraryProps) {
  // Has to be the value of one of LIBRARY_TABS, or no list is shown below the switch.
  const [chosen, setChosen] = useState("rules");
  const tab = LIBRARY_TABS.find(({ value }) => value === chosen);
  return (
    <>
      <div className="row">
        <Segments legend="List" value={chosen} options={LIBRARY_TABS} onPick={setChosen} />
      </div>
      {tab && <LibraryList key={chosen} tab={tab} {...props} />}
    </>
  );
}
