/** The search field of the history, its two other kinds of search, and the panel of filters. */

import { useState } from "react";
import { toolLabel } from "#common/toolNames.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Button, Chip, Field, SearchField, Select, TextField } from "#ui/index.ts";
import { LevelGate } from "../../../lib/preferences/userMode.tsx";
import { isHistoryEncrypted } from "../../../lib/stores/auth.ts";
import {
  DEFAULT_FILTERS,
  HISTORY_DATE_RANGES,
  HISTORY_PRIVACY_LEVELS,
  type HistoryFilters,
  hasActiveFilter,
} from "./filters.ts";

/**
 * Shows the filters and reports each change as a partial one; the values themselves, and whether
 * semantic search is on, belong to the parent. The bar itself keeps only whether the panel is open
 * and whether the content field was asked for. The kinds of search affect each other: typing
 * content turns semantic search off, and turning that on resets the vendor and model filters.
 * `FilterPanel` gets the same props and holds no state.
 */
interface Props {
  filters: HistoryFilters;
  onChange(change: Partial<HistoryFilters>): void;
  semantic: boolean;
  onSemanticChange(semantic: boolean): void;
  /**
   * The values offered besides "all". `optionsOf` puts "all" first and adds the chosen value last
   * unless it is there already: `["a", "b"]` with "c" chosen gives all, a, b, c, and with "a"
   * chosen all, a, b.
   */
  choices: { tools: string[]; vendors: string[]; models: string[] };
}

const MATCH_MODES = [
  ["contains", "Contains"],
  ["exact", "Exact match"],
  ["starts", "Starts with"],
  ["regex", "Regex"],
] as const;

/** The chosen value is always among the options, also when no loaded row has it. */
const optionsOf = (
  anyLabel: string,
  values: readonly string[],
  chosen: string,
  labelOf = (value: string) => value,
) =>
  [...new Set(["all", ...values, chosen])].map((value) => ({
    value,
    label: value === "all" ? anyLabel : labelOf(value),
  }));

function FilterPanel({ filters, onChange, semantic, choices }: Props) {
  // Binds a select to one filter: `pick("vendor")` shows `filters.vendor` and reports `{ vendor:
  // value }`.
  const pick = (name: keyof HistoryFilters) => ({
    value: filters[name],
    // With a computed key the compiler doesn't check that the value suits the filter, so the
    // options of each select must hold valid values only.
    onPick: (value: string) => onChange({ [name]: value }),
  });
  // Picking another date range reports `date` alone, so dates typed under "custom" aren't cleared
  // by it. The button below resets through `onChange` only and leaves semantic search as it is.
  return (
    <div className="history-filters">
      <Field label="Match mode">
        <Select {...pick("mode")} options={MATCH_MODES} />
      </Field>
      <Field label="Privacy level">
        <Select
          {...pick("privacy")}
          aria-label="Filter by privacy mode"
          options={optionsOf("Any", HISTORY_PRIVACY_LEVELS, filters.privacy)}
        />
      </Field>
      <Field label="Vendor">
        <Select
          {...pick("vendor")}
          aria-label="Filter by vendor"
          disabled={semantic}
          options={optionsOf("Any vendor", choices.vendors, filters.vendor, vendorLabel)}
        />
      </Field>
      <Field label="Model">
        <Select
          {...pick("model")}
          aria-label="Filter by model"
          disabled={semantic}
          options={optionsOf("Any model", choices.models, filters.model)}
        />
      </Field>
      <Field label="Date range">
        <Select {...pick("date")} aria-label="Filter by date" options={HISTORY_DATE_RANGES} />
      </Field>
      {filters.date === "custom" && (
        <>
          <TextField
            label="From"
            type="date"
            value={filters.from}
            onChange={({ target }) => onChange({ from: target.value })}
          />
          <TextField
            label="To"
            type="date"
            value={filters.to}
            onChange={({ target }) => onChange({ to: target.value })}
          />
        </>
      )}
      <div className="history-filters__foot">
        <p className="note">
          Search matches conversation titles and tool names.
          {isHistoryEncrypted() &&
            " Content search reads message content locally and never sends it to the server as a query."}
        </p>
        <Button small disabled={!hasActiveFilter(filters)} onClick={() => onChange(DEFAULT_FILTERS)}>
          Clear all filters
        </Button>
      </div>
    </div>
  );
}

export function HistoryFilterBar(props: Props) {
  const { filters, onChange, semantic, onSemanticChange, choices } = props;
  const [panelOpen, setPanelOpen] = useState(false);
  const [contentWanted, setContentWanted] = useState(false);
  // A content filter that is already set opens the field without a click. Closing it therefore has
  // to empty the filter too, or it would stay open.
  const contentOpen = contentWanted || filters.content !== "";

  function toggleSemantic() {
    onSemanticChange(!semantic);
    // `semantic` is still the value from before the click, so this runs when the search is being
    // turned on. The two selects are disabled then, and a value left in them could not be changed.
    if (!semantic) onChange({ vendor: "all", model: "all" });
  }
  function toggleContent() {
    // Negates what is shown, not `contentWanted`: that is false when the filter alone opened the
    // field, and negating it would ask for the field instead of closing it.
    setContentWanted(!contentOpen);
    if (contentOpen) onChange({ content: "" });
    // What was typed for the titles is looked for in the messages then.
    else if (filters.q.trim()) typeContent(filters.q, { q: "" });
  }
  function typeContent(content: string, others: Partial<HistoryFilters> = {}) {
    // The text moves from the title search to the content in one change, so the parent gets no
    // state in between with both or neither.
    onChange({ ...others, content });
    // Blank input leaves semantic search on, so opening the empty field doesn't end it.
    if (content.trim()) onSemanticChange(false);
  }

  // The content field stands outside the `LevelGate`, so it depends on `contentOpen` alone. The
  // chip of the panel also looks checked while a filter is active, which tells of filters in a
  // closed panel; `aria-expanded` follows the panel only.
  return (
    <search className="flow">
      <div className="row history-search">
        <SearchField
          label="Search titles and tool names"
          placeholder="Search titles and tool names…"
          value={filters.q}
          onType={(q) => onChange({ q })}
        />
        <Select
          aria-label="Filter by tool"
          value={filters.tool}
          options={optionsOf("All tools", choices.tools, filters.tool, toolLabel)}
          onPick={(tool) => onChange({ tool })}
        />
      </div>
      <LevelGate min="intermediate">
        <div className="row">
          <Chip checked={contentOpen} onClick={toggleContent}>
            {contentOpen ? "✕ Content search" : "+ Search content"}
          </Chip>
          <Chip
            checked={semantic}
            title="Semantic search uses AI embeddings to find conceptually similar conversations"
            onClick={toggleSemantic}
          >
            {semantic ? "✦ Semantic on" : "+ Semantic search"}
          </Chip>
          <Chip
            checked={panelOpen || hasActiveFilter(filters)}
            aria-expanded={panelOpen}
            onClick={() => setPanelOpen(!panelOpen)}
          >
            {panelOpen ? "Hide filters ▴" : "Advanced ▾"}
          </Chip>
        </div>
        {semantic && (
          <p className="note">
            Type what a conversation was about, in your own words. English ones are found by their meaning,
            those in other languages by their words. Up to 30 are listed, the likeliest first.
            {isHistoryEncrypted() &&
              " End-to-end encrypted ones are left out, and the service learns what you type here."}
          </p>
        )}
        {panelOpen && <FilterPanel {...props} />}
      </LevelGate>
      {contentOpen && (
        <div className="field">
          <SearchField
            label="Search message content"
            placeholder="Search summaries and topics..."
            value={filters.content}
            onType={(content) => typeContent(content)}
          />
          <p className="field__hint">
            {isHistoryEncrypted()
              ? "Searches message content locally after authenticated download. Encrypted messages are decrypted only in your browser."
              : "Searches what was said in your conversations."}
          </p>
        </div>
      )}
    </search>
  );
}
