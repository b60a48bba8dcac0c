/** The marketplace's sidebar, and what stands above the list of one kind. */
import { Fragment, type ReactNode } from "react";
import type { TemplateItem } from "#common/api/marketplace.ts";
import { Badge, Chip, SvgIcon } from "#ui/index.ts";
import { Term } from "../../../components/Term.tsx";
import type { Filters } from "./loaders.ts";
import { AUDIENCE_FILTERS, KIND_CATEGORIES, KIND_HEADERS, MARKETPLACE_KINDS, SOURCES } from "./tables.ts";

export interface FilterRowProps {
  label: ReactNode;
  active: boolean;
  /**
   * Undefined draws no number, while 0 is drawn as "0".
   */
  count?: number | undefined;
  onClick(): void;
}

/**
 * The pressed state is exposed through aria-pressed, so the choice is not told by looks alone. The
 * explicit button type keeps a click from submitting a surrounding form.
 */
export function FilterRow({ label, active, count, onClick }: FilterRowProps) {
  return (
    <button type="button" className="market-filter" aria-pressed={active} onClick={onClick}>
      <span>{label}</span> {count !== undefined && <span className="note">{count}</span>}
    </button>
  );
}

/**
 * A fieldset with a legend gives the rows a common name for screen readers.
 */
export function FilterGroup({ legend, children }: { legend: string; children: ReactNode }) {
  return (
    <fieldset className="market-filters">
      <legend className="field__label">{legend}</legend>
      {children}
    </fieldset>
  );
}

export interface KindFiltersProps {
  filters: Filters;
  /** The counts describe this list. */
  items: readonly TemplateItem[];
  onKind(kind: string): void;
  /**
   * The name is "source" or "audience", the same word that is the key in Filters.
   */
  onParameter(name: string, value: string): void;
}

/** A sidebar on wide screens, a row of chips on narrow ones. */
export function KindFilters({ filters, items, onKind, onParameter }: KindFiltersProps) {
  // Counts within the given list: of five items with two personas, "all" shows 5 and "persona"
  // shows 2, provided personas have a header. An id that KIND_HEADERS lacks gets undefined, so its
  // row carries no number instead of a misleading 0.
  function countOf(id: string): number | undefined {
    if (id === "all") return items.length;
    return KIND_HEADERS.has(id) ? items.filter(({ kind }) => kind === id).length : undefined;
  }
  // One name both reads the current value from the filters and is handed to onParameter, so the
  // highlighted row and the changed parameter cannot drift apart.
  const rowsOf = (name: "source" | "audience", options: typeof SOURCES) =>
    options.map(({ value, label }) => (
      <FilterRow
        key={value}
        label={label}
        active={filters[name] === value}
        onClick={() => onParameter(name, value)}
      />
    ));
  // The sidebar and the chips are both rendered at once and share onKind; no width is measured
  // here, so showing one of them is left to the stylesheet. A change to the list of kinds reaches
  // both through MARKETPLACE_KINDS.
  return (
    <>
      <div className="market-sidebar">
        <FilterGroup legend="Kind">
          {MARKETPLACE_KINDS.map(({ id, label, icon }) => (
            <FilterRow
              key={id}
              label={
                <>
                  <SvgIcon of={icon} small /> {label}
                </>
              }
              active={filters.kind === id}
              count={countOf(id)}
              onClick={() => onKind(id)}
            />
          ))}
        </FilterGroup>
        <FilterGroup legend="Source">{rowsOf("source", SOURCES)}</FilterGroup>
        <FilterGroup legend="Audience">{rowsOf("audience", AUDIENCE_FILTERS)}</FilterGroup>
      </div>
      <div className="market-kind-chips fades-sideways">
        {MARKETPLACE_KINDS.map(({ id, label, icon }) => (
          <Chip key={id} checked={filters.kind === id} onClick={() => onKind(id)}>
            <SvgIcon of={icon} small /> {label}
          </Chip>
        ))}
      </div>
    </>
  );
}

/**
 * Draws nothing unless the kind has both a subtitle and a row in the table, so an unknown kind
 * leaves no half-empty heading. A count of 0 still gets its badge; undefined leaves the badge out.
 */
export function KindHeader({ kind, count }: { kind: string; count: number | undefined }) {
  const [subtitle, row] = [KIND_HEADERS.get(kind), MARKETPLACE_KINDS.find(({ id }) => id === kind)];
  if (!subtitle || !row) return null;
  return (
    <div>
      <div className="row">
        <SvgIcon of={row.icon} />
        <h2 className="named">{row.label}</h2>
        {count !== undefined && <Badge>{count} items</Badge>}
      </div>
      <p className="lead">{subtitle}</p>
    </div>
  );
}

export function CategoryChips({
  kind,
  active,
  onChange,
}: {
  kind: string;
  /**
   * The empty string means that no category is chosen, and then the "All" chip is checked.
   */
  active: string;
  onChange(category: string): void;
}) {
  // A kind without categories gets no chips, not even "All".
  const categories = KIND_CATEGORIES.get(kind);
  if (!categories) return null;
  // A second click on the active chip clears it: with "Research" active, clicking it reports "",
  // and clicking another chip reports that one. The label is separate from the category because
  // "pii" is shown in capitals but compared and reported as it is.
  const drawChip = (category: string, label: string) => (
    <Chip checked={active === category} onClick={() => onChange(active === category ? "" : category)}>
      {label}
    </Chip>
  );
  return (
    <div className="market-chips">
      <Chip checked={active === ""} onClick={() => onChange("")}>
        All
      </Chip>
      {categories.map((category) => (
        <Fragment key={category}>
          {/* The term's own button stands beside the chip: a button cannot hold another. */}
          {category === "pii" ? (
            <Term k="pii">{drawChip(category, "PII")}</Term>
          ) : (
            drawChip(category, category)
          )}
        </Fragment>
      ))}
    </div>
  );
}
