/** The editor's side list: the account's artifacts by kind, and the built-in ones to copy. */
import { Monitor } from "lucide-react";
import { useState } from "react";
import type { Artifact, ListedArtifact } from "#common/api/artifacts.ts";
import { isArtifactKind, KIND_PLURALS, KINDS, TEXT_KIND } from "#common/dwp/artifactForm.ts";
import {
  AlertLine,
  Button,
  type Loaded,
  LoadingState,
  PickRow,
  SearchField,
  useFoundNews,
  useLoad,
  useSettledValue,
} from "#ui/index.ts";
import { IconLabel } from "../IconLabel.tsx";
import { KIND_ICONS } from "../marketplace/tables.ts";
import { findArtifacts } from "./api.ts";

/**
 * Shows the account's own artifacts in groups by kind, and below them the built-in ones, which can
 * only be copied from here. The records come from the parent, and opening, creating and copying go
 * back to it through callbacks. A search asks `findArtifacts` for ids and uses them to filter the
 * records already at hand, so a hit that is not in the parent's list is not drawn. The search and
 * the fold are the state kept here.
 */
export interface ArtifactListProps {
  list: Loaded<ListedArtifact[]>;
  openId: string | undefined;
  onNew(): void;
  onOpen(id: string): void;
  onCopy(builtIn: Artifact): void;
}

/**
 * Milliseconds for the typed text to settle, so that a word typed quickly need not be searched
 * letter by letter.
 */
const PAUSE_MS = 250;
/** A shorter list is read faster than searched. */
const SEARCHED_FROM = 12;

/**
 * The order here is the order on the page. An artifact whose kind has no entry is drawn in no
 * group.
 */
const GROUPS = [
  ...KINDS.map((kind) => ({ kind, label: KIND_PLURALS[kind], icon: KIND_ICONS.get(kind) })),
  { kind: TEXT_KIND, label: "From Corvane Desktop", icon: Monitor },
];

export function ArtifactList({ list, openId, onNew, onOpen, onCopy }: ArtifactListProps) {
  // Before the list arrives this is empty, so the groups need no check of their own; loading and
  // failure are shown separately.
  const records = list.data ?? [];
  /** On a phone, where the form would stand under a long list. */
  const [isFolded, setIsFolded] = useState(true);
  const [search, setSearch] = useState("");
  // Built-in records are limited to the kinds that the form knows. The account's own are not,
  // because desktop texts are among them.
  const builtIns = records.filter(({ builtin, kind }) => builtin && isArtifactKind(kind));
  // The unfiltered count decides on the search field: 11 artifacts show none, 12 do. A search that
  // finds little therefore does not remove its own field.
  const own = records.filter(({ builtin }) => !builtin);
  // Spaces alone count as no search. The default covers the time when the hook has no settled
  // value to give.
  const [wanted = ""] = useSettledValue(search.trim(), PAUSE_MS);
  // The key ties the result to the words, so new words mean a new search. An empty search sends no
  // request.
  const found = useLoad(() => findArtifacts(wanted), { key: wanted, enabled: wanted !== "" });
  // Without a search each record passes. With one, a record passes only if its id is in the
  // answer, so none passes while there is no answer to look in.
  const isShown = (id: string) => wanted === "" || found.data?.includes(id);
  // The count covers the account's own matches, not built-in ones, and is undefined until there is
  // an answer, which differs from a count of 0.
  useFoundNews(wanted, found.data && own.filter(({ id }) => isShown(id)).length, "artifact");
  return (
    <aside className="artifact-list stack" aria-label="My artifacts" data-folded={isFolded || undefined}>
      <div className="row artifact-spread">
        <p className="heading">My artifacts</p>
        <Button
          small
          variant="quiet"
          className="artifact-list__fold"
          aria-expanded={!isFolded}
          onClick={() => setIsFolded(!isFolded)}
        >
          {isFolded ? `Show ${own.length}` : "Hide"}
        </Button>
        <Button small title="New artifact" onClick={onNew}>
          + New
        </Button>
      </div>
      {!list.data && list.loading && <LoadingState inline />}
      {!list.data && list.error && (
        <AlertLine onRetry={list.reload}>{list.error.message || "Artifacts could not be loaded."}</AlertLine>
      )}
      {own.length >= SEARCHED_FROM && (
        <SearchField
          label="Search names and texts"
          placeholder="Search…"
          maxLength={200}
          value={search}
          onType={setSearch}
        />
      )}
      {wanted !== "" && found.data && !own.some(({ id }) => isShown(id)) && (
        <p className="note">No artifact holds these words.</p>
      )}
      {found.error && <AlertLine onRetry={found.reload}>{found.error.message}</AlertLine>}
      {GROUPS.map(({ kind, label, icon }) => {
        // With two memories and one theme, a search that finds only the theme leaves one group;
        // the memory heading goes with its rows. The comparison with 0 below matters, since React
        // would print a bare 0.
        const ofKind = own.filter((record) => record.kind === kind && isShown(record.id));
        return (
          ofKind.length > 0 && (
            <div key={kind}>
              <p className="note">
                <IconLabel icon={icon}>{label}</IconLabel>
              </p>
              {ofKind.map(({ id, name, artifact_id, version, body }) => (
                <PickRow
                  key={id}
                  title={name || artifact_id}
                  {...(kind === TEXT_KIND && { note: `${body.label} · ${version}` })}
                  current={id === openId}
                  onPick={() => onOpen(id)}
                />
              ))}
            </div>
          )
        );
      })}
      {builtIns.length > 0 && (
        <div className="artifact-list__built-in">
          <p className="heading">Built-in</p>
          {builtIns.map((builtIn) => (
            <p key={builtIn.id}>
              <span className="note">{builtIn.id.replace("@driftwell/", "")}</span>
              <Button
                small
                variant="quiet"
                title="Customize as copy"
                aria-description={builtIn.id.replace("@driftwell/", "")}
                onClick={() => onCopy(builtIn)}
              >
                Copy
              </Button>
            </p>
          ))}
        </div>
      )}
    </aside>
  );
}
