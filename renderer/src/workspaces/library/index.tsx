/** The library: prompts, personas, playbooks and other work that is kept for use with any model. */
import { Plus } from "lucide-react";
import { useState } from "react";
import { pluralize } from "#common/text.ts";
import {
  AlertLine,
  Button,
  Mark,
  PickRow,
  SearchField,
  Select,
  Skeleton,
  SvgIcon,
  Tabs,
  useFoundNews,
} from "#ui/index.ts";
import type { BesideChatInput } from "../../app/workspaceInputs.ts";
import { writeChatDraft } from "../../lib/chatDraft.ts";
import { ListEndNote } from "../../lib/ListEndNote.tsx";
import ArtifactDialog, { type ArtifactDialogInput } from "./ArtifactDialog.tsx";
import { ArtifactReader } from "./ArtifactReader.tsx";
import { ARTIFACT_KIND_MARKS, type KindFilter, LIBRARY_KIND_FILTERS } from "./artifacts.ts";
import { Marketplace } from "./Marketplace.tsx";
import { artifactKey, type Library, type LibraryTab, useLibrary } from "./useLibrary.ts";
import "./library.css";

/**
 * The const assertion keeps the values as literals, so that they fit LibraryTab; as plain strings
 * they would not.
 */
const TABS = [
  { value: "library", label: "My library" },
  { value: "marketplace", label: "Marketplace" },
] as const;

/**
 * Calls useLibrary once and hands the same object to the list, the reader and the marketplace.
 * Search text and kind therefore hold for both tabs, and an install in one tab can change the
 * selection in the other.
 */
export default function LibraryWorkspace({ onNavigate }: BesideChatInput) {
  // Used by install when the item is a routine: the library does not list those, so the user is
  // led to the workspace that does.
  const library = useLibrary({ showRoutines: () => onNavigate("routines") });
  const { tab, error, detail } = library;
  // For the library this is 0 even before the first read, as artifacts falls back to an empty
  // array, while for the marketplace it is undefined until then. That is why the "shown" note asks
  // for total in the library and for this value in the marketplace.
  const found = tab === "library" ? library.artifacts.length : library.items?.length;
  useFoundNews(library.query, found, "artifact");
  // Null means closed. An empty object opens the dialog for new work, and one with mode, initial
  // and revision opens it to edit the artifact on screen. The test below is for truthiness, which
  // an empty object passes.
  const [form, setForm] = useState<Pick<ArtifactDialogInput, "initial" | "mode" | "revision"> | null>(null);

  // The draft is written before the change of workspace, so that it is already there when the chat
  // opens.
  const use = (content: string) => {
    writeChatDraft(content);
    onNavigate("chat");
  };

  return (
    <section className="library-workspace" aria-label="Library">
      <header className="workspace-head library-hero">
        <div className="workspace-head__words">
          <h2>Your best work should compound.</h2>
          <p className="note">
            Prompts, personas, playbooks, policies, and routines—versioned once, available across every model
            {library.account ? " and client." : "."}
          </p>
        </div>
        <Button small onClick={() => setForm({})}>
          New artifact <SvgIcon of={Plus} small />
        </Button>
      </header>
      <div className="library-tools">
        <Tabs<LibraryTab>
          className="tabs library-tabs"
          label="Library view"
          value={tab}
          options={TABS}
          onPick={library.setTab}
        />
        <SearchField
          className="library-search"
          label="Search artifacts"
          placeholder={`Search ${tab === "library" ? "your library" : "the marketplace"}…`}
          maxLength={200}
          value={library.query}
          onType={library.setQuery}
        />
        <Select<KindFilter>
          quiet
          aria-label="Artifact kind"
          value={library.kind}
          options={LIBRARY_KIND_FILTERS.map((kind) => [kind, kind === "all" ? "All kinds" : kind] as const)}
          onPick={library.setKind}
        />
        {(tab === "library" ? library.total : found) !== undefined && (
          <span className="note">{found} shown</span>
        )}
        {error && <AlertLine onRetry={library.readAgain}>{error}</AlertLine>}
      </div>
      {tab === "marketplace" ? (
        <Marketplace library={library} />
      ) : (
        <div className="browser library-browser">
          <Index library={library} />
          <div className="browser__page">
            {detail ? (
              <ArtifactReader
                detail={detail}
                library={library}
                onUse={use}
                onEdit={() =>
                  setForm({
                    mode: "edit",
                    initial: { ...detail.artifact, content: detail.content },
                    revision: detail.revision,
                  })
                }
              />
            ) : (
              <div className="library-empty">
                <p className="note">CV / LIBRARY</p>
                <h2 className="named">Select an artifact to inspect its exact reusable content.</h2>
              </div>
            )}
          </div>
        </div>
      )}
      {form && (
        <ArtifactDialog
          {...form}
          onClose={() => {
            // Revision is set for edits alone, so closing the form for new work reads nothing.
            // After an edit the load selects the same artifact as a new object from the fresh
            // list, which makes useLibrary read its detail, and with it the revision, once more.
            setForm(null);
            // The save may have been refused for a change from elsewhere.
            if (form.revision) void library.load();
          }}
          onSaved={(artifact) => {
            // The dialog closes at once and does not wait for the list. showSaved first loads and
            // then selects, since the load makes a selection of its own; the saved artifact is
            // opened even when the present filter keeps it off the list.
            setForm(null);
            void library.showSaved(artifact);
          }}
        />
      )}
    </section>
  );
}

/**
 * Chooses the words for a list without rows. A total that is still undefined has to be asked for
 * first, or a failed first read would be called an empty library. With total 0, kind "prompt" and
 * no query the answer is that nothing matches; with "all" and no query it is the invitation to
 * begin.
 */
function emptyText({ total, query, kind }: Library): string {
  if (total === undefined) return "Your library could not be loaded.";
  return query || kind !== "all"
    ? "Nothing in your library matches this view."
    : "Nothing here yet. Save a useful response or create your first reusable prompt.";
}

/**
 * The skeleton appears only while there are no rows yet. On a later load the old rows stay and the
 * head alone says "Syncing…".
 */
function Index({ library }: { library: Library }) {
  // This select is the library's own method, which clears the last error and stores a copy of the
  // artifact. The chosen row is therefore found by its key; comparing the objects themselves would
  // mark none after a click.
  const { artifacts, total, account, loading, selected, select } = library;
  return (
    <section className="browser__list" aria-label="Artifacts">
      <div className="browser__list-head">
        <h3>Index</h3>
        <span>{loading ? "Syncing…" : total !== undefined && pluralize(total, "record")}</span>
      </div>
      {account === "copy" && (
        <p className="browser__empty">
          Your account is out of reach, or Local only is on. Its artifacts are shown as last seen, and can't
          be changed.
        </p>
      )}
      {artifacts.length === 0 && loading && (
        <div className="browser__empty">
          <Skeleton label="Loading your library…" />
        </div>
      )}
      {artifacts.length === 0 && !loading && <p className="browser__empty">{emptyText(library)}</p>}
      {artifacts.map((artifact) => (
        <PickRow
          key={artifactKey(artifact)}
          start={<Mark of={ARTIFACT_KIND_MARKS[artifact.kind]} letters="sign" />}
          title={artifact.name}
          end={artifact.owned ? artifact.status : "system"}
          note={`${artifact.kind} · ${artifact.version}${account && !artifact.synced ? " · this computer" : ""}`}
          current={selected !== null && artifactKey(selected) === artifactKey(artifact)}
          onPick={() => select(artifact)}
        />
      ))}
      <ListEndNote count={artifacts.length} noun="records" className="browser__empty" />
    </section>
  );
}
