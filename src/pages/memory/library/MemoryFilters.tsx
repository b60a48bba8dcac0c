/** The filters of the memory library. One that is left empty is not sent. */
import { Field, SearchField, Select, Slider, TextField } from "#ui/index.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";
import type { MemoryListQuery } from "../api.ts";

/**
 * Draws the filter form of the memory library and holds no state of its own. Each change goes to
 * `onChange` as a complete new set of filters, and `onApply` follows when the form is submitted.
 * An unset filter is undefined in that set and turns into the blank first choice of its list, or
 * into zero on the slider. The pairs in these lists hold the value that is sent and then the words
 * that are shown.
 */
const SCOPES = [
  ["", "All scopes"],
  ["individual", "Personal"],
  ["project", "Current project"],
  ["team", "Teams"],
] as const;
const STATUSES = [
  ["", "Any status"],
  ["active", "Active"],
  ["pending_review", "Review"],
  ["expired", "Expired"],
  ["tombstoned", "Withdrawn"],
] as const;
/**
 * "active" means not yet expired here, while the same value among the statuses means a memory in
 * force. The two filters are independent, apart from the one pair that `pickStatus` resolves.
 */
const EXPIRIES = [
  ["", "Any expiry"],
  ["active", "Not expired"],
  ["expired", "Expired"],
  ["never", "Never expires"],
] as const;

/**
 * The parent has to pass the changed `filters` back in, otherwise the fields keep showing the
 * former values.
 */
interface Props {
  filters: MemoryListQuery;
  onChange(filters: MemoryListQuery): void;
  onApply(): void;
}

export function MemoryFilters({ filters, onChange, onApply }: Props) {
  // Every falsy value becomes undefined, zero included: a minimum trust of 0.3 is kept, while
  // moving the slider back to 0 removes the filter.
  const set = (name: keyof MemoryListQuery, value: string | number) =>
    onChange({ ...filters, [name]: value || undefined });
  const trust = Number(filters.minimum_trust ?? 0);

  // Status and expiry change in one call. Two calls of `set` would both start from the same
  // `filters`, and the second would bring back what the first had replaced.
  function pickStatus(status: (typeof STATUSES)[number][0]) {
    // "Expired" together with the usual "Not expired" could never find anything.
    const expiry = status === "expired" && filters.expiry === "active" ? undefined : filters.expiry;
    onChange({ ...filters, status: status || undefined, expiry });
  }

  return (
    <form className="memory-filters" aria-label="Memory filters" onSubmit={onSubmit(onApply)}>
      <SearchField
        label="Search memory"
        placeholder="Search memory"
        value={filters.q ?? ""}
        onType={(q) => set("q", q)}
      />
      <Field label="Scope">
        <Select
          value={filters.scope_type ?? ""}
          options={SCOPES}
          onPick={(type) => set("scope_type", type)}
        />
      </Field>
      <TextField
        label="Topic"
        value={filters.topic ?? ""}
        onChange={({ target }) => set("topic", target.value)}
      />
      <TextField
        label="Source tool"
        value={filters.source_tool ?? ""}
        onChange={({ target }) => set("source_tool", target.value)}
      />
      <Field label="Status">
        <Select value={filters.status ?? ""} options={STATUSES} onPick={pickStatus} />
      </Field>
      <Slider
        label="Minimum trust"
        min={0}
        max={1}
        step={0.1}
        value={trust}
        valueText={trust ? String(trust) : "Any"}
        onChange={(value) => set("minimum_trust", value)}
      />
      <Field label="Expiry">
        <Select value={filters.expiry ?? ""} options={EXPIRIES} onPick={(expiry) => set("expiry", expiry)} />
      </Field>
      {/* With several fields, Enter submits only a form that has a submit button. */}
      <button type="submit" hidden />
    </form>
  );
}
