/** The marketplace: built-in and community items by kind. Its filters stand in the address. */
import { useRef, useState } from "react";
import { Link, Navigate, useNavigate, useParams, useSearchParams } from "react-router";
import type { TemplateItem } from "#common/api/marketplace.ts";
import { PRIVACY_PACK_KIND } from "#common/catalogue/kinds.ts";
import { Button, Chip, LoadingState, SearchField, Segments, useFoundNews, useLoad } from "#ui/index.ts";
import { EmptyPanel } from "../../components/EmptyPanel.tsx";
import { PageHeader } from "../../components/PageHeader.tsx";
import { QueryError } from "../../components/QueryError.tsx";
import { personaStore } from "../../lib/stores/personas.ts";
import { notifyToast } from "../../lib/toastBus.ts";
import { listInstalled } from "./marketplace/api.ts";
import { ComposePackDialog } from "./marketplace/ComposePackDialog.tsx";
import { CategoryChips, KindFilters, KindHeader } from "./marketplace/filters.tsx";
import { type Filters, listOffline, loadCatalogue } from "./marketplace/loaders.ts";
import { SubmitTemplateDialog } from "./marketplace/SubmitTemplateDialog.tsx";
import { Recommendations, Shelves } from "./marketplace/shelves.tsx";
import { TemplateCard } from "./marketplace/TemplateCard.tsx";
import { TemplateDetailDrawer } from "./marketplace/TemplateDetailDrawer.tsx";
import { KIND_PATHS, PACK_SORTS, TEMPLATE_SORTS } from "./marketplace/tables.ts";
import { PseudonymizerPackDrawer } from "./privacyPacks/PseudonymizerPackDrawer.tsx";
import "./marketplace/marketplace.css";

/**
 * Lists marketplace items by filter and opens the drawers and dialogs that act on them.
 * `useFilters` joins what the address holds with the search text and category, which are local
 * state, and the page hands the result to `loadCatalogue`, or to `listOffline` when that load
 * fails without data. The counter `revision` goes to the item list, the installed list and the
 * shelves, so raising it after a change asks for all of them again. `selected` holds the item
 * whose drawer is open, `dialog` the dialog that is.
 */
const PATH = "/app/marketplace";

/** The filters, and the ways to change them. Each change of the address is a new entry of the history. */
function useFilters() {
  const { kindSlug } = useParams();
  const [parameters, setParameters] = useSearchParams();
  const navigate = useNavigate();
  // The path wins over the query: with `kindSlug` "pack" and `?kind=persona` the kind is "pack".
  // With neither it is "all".
  const kind = kindSlug ?? parameters.get("kind") ?? "all";
  const [search, setSearch] = useState("");
  const [chip, setChip] = useState({ kind, category: "" });
  // A category belongs to the kind it was picked under, so a new kind clears it. React allows a
  // component to set its own state while rendering and renders again at once, before effects run,
  // so the old category is not committed with the new kind. The condition is needed: after the
  // update both kinds match, which ends the loop.
  if (chip.kind !== kind) setChip({ kind, category: "" });

  function withParameter(name: string, value: string): URLSearchParams {
    // Works on a copy, so the current parameters stay untouched and the other filters survive.
    const next = new URLSearchParams(parameters);
    // "all" stands for no filter and is left out of the address: setting `sort` to "all" on
    // `?source=community&sort=new` leaves `?source=community`, and the sort falls back to
    // "popular".
    if (value === "all") next.delete(name);
    else next.set(name, value);
    return next;
  }

  const filters: Filters = {
    kind,
    source: parameters.get("source") ?? "all",
    audience: parameters.get("audience") ?? "all",
    sort: parameters.get("sort") ?? "popular",
    featured: parameters.get("featured") === "true",
    search: search.trim(),
    category: chip.category,
  };
  return {
    filters,
    kindSlug,
    search,
    setSearch,
    // Stored with the current kind, or the comparison during the next render would clear it again.
    setCategory: (category: string) => setChip({ kind, category }),
    /** "all" removes it. */
    setParameter: (name: string, value: string) => setParameters(withParameter(name, value)),
    // The kind moves into the path, so any `kind` in the query is dropped while the other filters
    // stay. Otherwise picking "all" on `?kind=pack` would land on the bare path with `?kind=pack`
    // still there, and the kind would remain "pack".
    setKind: (next: string) =>
      navigate({
        pathname: next === "all" ? PATH : `${PATH}/${next}`,
        search: String(withParameter("kind", "all")),
      }),
  };
}

export default function Marketplace() {
  // `search` is the text exactly as typed, for the field; `filters.search` is the trimmed one, for
  // loading.
  const { filters, kindSlug, search, setSearch, setCategory, setParameter, setKind } = useFilters();
  const { kind, source, sort, featured, category } = filters;
  const [revision, setRevision] = useState(0);
  const list = useLoad(() => loadCatalogue(filters), { key: filters, revision });
  useFoundNews(search, list.data?.length, "template");
  const installed = useLoad(listInstalled, { revision }).data ?? [];
  const [selected, setSelected] = useState<TemplateItem>();
  const [dialog, setDialog] = useState<"submit" | "compose">();
  const listStart = useRef<HTMLDivElement>(null);
  // This return has to follow the hooks above, since React needs the same hooks in each render.
  // `replace` keeps the unknown kind out of the history, so Back does not lead to it again.
  if (kindSlug !== undefined && !KIND_PATHS.includes(kindSlug)) return <Navigate to={PATH} replace />;

  // Loaded data comes first, even beside an error. The offline list stands in only for an error
  // without data, and a first load still under way gives an empty list. The "No templates found."
  // panel looks at `list.data` instead, so it does not appear for the offline list.
  const items = list.data ?? (list.error ? listOffline(filters) : []);
  const isPacks = kind === PRIVACY_PACK_KIND;
  // Shelves are for browsing: a search or a category hides them. The trimmed text is tested, so
  // blanks alone do not.
  const showsShelves = !isPacks && source !== "community" && !filters.search && !category;
  const refresh = () => setRevision((count) => count + 1);
  const closeDrawer = () => setSelected(undefined);

  // Used once an item is uninstalled or withdrawn, when the open drawer no longer fits. A rating
  // calls `refresh` alone, so that drawer stays open.
  function finishChange(): void {
    closeDrawer();
    refresh();
  }

  // Both drawers report an install here. The persona store is refreshed without waiting, so the
  // toast does not depend on it.
  function announceInstall(item: TemplateItem, { message }: { message: string }): void {
    finishChange();
    notifyToast(message, "success");
    // An installed persona has become the active one.
    if (item.kind === "persona" || item.kind === "pack") void personaStore.getState().hydrate();
  }

  // The item count stays undefined during the first load instead of showing 0. Drawers are keyed
  // by slug, for templates with the version too, so choosing another item starts a drawer with
  // fresh state.
  return (
    <div className="page market-page">
      <PageHeader
        title="Marketplace"
        stats={[
          { label: "Items", value: list.loading && !list.data ? undefined : items.length },
          { label: "Installed", value: installed.length },
        ]}
      />
      <div className="market-layout">
        <KindFilters filters={filters} items={items} onKind={setKind} onParameter={setParameter} />
        <div className="market-main">
          <div className="market-toolbar">
            <SearchField
              label="Search templates"
              placeholder="Search templates…"
              maxLength={200}
              value={search}
              onType={setSearch}
            />
            {featured && (
              <Chip checked onClick={() => setParameter("featured", "all")}>
                Staff Picks ×
              </Chip>
            )}
            <div className="market-toolbar__wide market-unlabelled">
              <Segments
                legend="Sort"
                value={isPacks && sort === "popular" ? "verified" : sort}
                options={isPacks ? PACK_SORTS : TEMPLATE_SORTS}
                onPick={(value) => setParameter("sort", value)}
              />
              {isPacks ? (
                <Link className="button button--primary" to={`${PATH}/publish-pack`}>
                  + Publish pack
                </Link>
              ) : (
                <div className="row">
                  <Button
                    title="Build a pack from existing artifacts (#921)"
                    onClick={() => setDialog("compose")}
                  >
                    ✦ Compose pack
                  </Button>
                  <Button variant="primary" onClick={() => setDialog("submit")}>
                    + Submit
                  </Button>
                </div>
              )}
            </div>
          </div>
          {kind === "recommended" ? (
            <Recommendations onSelect={setSelected} onKind={setKind} />
          ) : (
            <>
              {kindSlug && <KindHeader kind={kind} count={list.data?.length} />}
              {kindSlug && <CategoryChips kind={kind} active={category} onChange={setCategory} />}
              <QueryError error={list.error} onRetry={list.reload} />
              {showsShelves && (
                <Shelves
                  kind={kind}
                  revision={revision}
                  onSelect={setSelected}
                  onSeeAll={(name, value) => {
                    setParameter(name, value);
                    // The list sits below the shelves, so the page scrolls to it after the filter
                    // changes. The second `?.` skips the call where the element has no such
                    // method.
                    listStart.current?.scrollIntoView?.();
                  }}
                />
              )}
              <div ref={listStart} className="market-list" data-testid="marketplace-list">
                {list.loading && !list.data && !list.error && <LoadingState />}
                {list.data?.length === 0 && (
                  <EmptyPanel
                    title="No templates found."
                    text={
                      source === "community" && search === ""
                        ? "Be the first to submit one."
                        : "Try different filters or submit a new template."
                    }
                  />
                )}
                <div className="market-grid">
                  {items.map((item) => (
                    <TemplateCard
                      key={item.slug}
                      tpl={item}
                      installed={installed.some(({ slug }) => slug === item.slug)}
                      onClick={() => setSelected(item)}
                    />
                  ))}
                </div>
              </div>
            </>
          )}
        </div>
      </div>
      {selected?.kind === PRIVACY_PACK_KIND ? (
        <PseudonymizerPackDrawer
          key={selected.slug}
          pack={selected}
          onClose={closeDrawer}
          onInstalled={announceInstall}
          onUninstalled={finishChange}
        />
      ) : (
        selected && (
          <TemplateDetailDrawer
            key={`${selected.slug} ${selected.version}`}
            tpl={selected}
            installedVersion={installed.find(({ slug }) => slug === selected.slug)?.version}
            onClose={closeDrawer}
            onInstalled={announceInstall}
            onRated={refresh}
            onWithdrawn={finishChange}
          />
        )
      )}
      {dialog === "submit" && (
        <SubmitTemplateDialog
          onClose={() => setDialog(undefined)}
          onSubmitted={() => {
            // A submission closes the dialog and loads the lists again. Saving a composed pack
            // only shows a toast and leaves `revision` alone.
            setDialog(undefined);
            refresh();
          }}
        />
      )}
      <ComposePackDialog
        open={dialog === "compose"}
        onClose={() => setDialog(undefined)}
        onSaved={() => notifyToast("The pack is in your Library, among your artifacts.", "success")}
      />
    </div>
  );
}
