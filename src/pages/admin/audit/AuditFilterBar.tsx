/** The five filters of the audit log. */
import { listQuarters, MINUTE_MS, type Quarter, readPeriod } from "#common/periods.ts";
import { VENDOR_IDS, vendorLabel } from "#common/vendors.ts";
import { Field, Select, TextField } from "#ui/index.ts";
import { QuarterSelect } from "../../../components/report/index.ts";
import type { AuditListFilters } from "../api.ts";

/**
 * The form keeps each filter as the string its control shows, and an empty string means no filter.
 * A change in any control sends a whole new form to the parent, which passes it back as a prop,
 * and `toAuditFilters` turns it into what the requests take. The quarter is not stored: it is
 * worked out from the two times, and choosing one overwrites both.
 */
export const NO_AUDIT_FILTERS = { vendor: "", call_type: "", status: "", after: "", before: "" };
export type AuditForm = typeof NO_AUDIT_FILTERS;

const asWritten = (value: string) => value;
/**
 * `as const` keeps the names as literals, so that `form[name]` is known to be a field of the form.
 */
const CHOICES = [
  {
    name: "vendor",
    label: "Vendor",
    all: "All vendors",
    values: VENDOR_IDS,
    labelOf: vendorLabel,
  },
  {
    name: "call_type",
    label: "Call type",
    all: "All types",
    values: ["managed", "byok"],
    labelOf: asWritten,
  },
  {
    name: "status",
    label: "Status",
    all: "All statuses",
    values: ["ok", "error", "policy-blocked"],
    labelOf: asWritten,
  },
] as const;
const TIMES = [
  { name: "after", label: "After" },
  { name: "before", label: "Before" },
] as const;

/** While a year is being typed, the field can hold one of five digits. That counts as no filter. */
function toInstant(localTime: string): string | undefined {
  // A text without a zone is read in the user's own zone. An empty or unreadable one gives a year
  // of NaN, which fails both comparisons, so `toISOString` is not reached, where it would throw.
  const date = new Date(localTime);
  return date.getUTCFullYear() >= 0 && date.getUTCFullYear() <= 9999 ? date.toISOString() : undefined;
}

/** As the fields hold a time: in the user's own zone, to the minute. */
const toLocalTime = (time = 0) =>
  new Date(time - new Date(time).getTimezoneOffset() * MINUTE_MS).toISOString().slice(0, 16);

/** Quarters begin and end in UTC, as in the costs and the compliance export. */
function timesOf(quarter: Quarter): Pick<AuditForm, "after" | "before"> {
  const { since, until } = readPeriod(quarter, 0);
  return { after: toLocalTime(since), before: toLocalTime(until) };
}

/**
 * Finds the quarter whose two ends, written as the fields write them, equal the form's texts
 * exactly. Moving either time by one minute therefore leaves no match, and the select goes blank.
 */
function quarterOfForm({ after, before }: AuditForm): Quarter | undefined {
  return listQuarters(Date.now()).find((quarter) => {
    const times = timesOf(quarter);
    return times.after === after && times.before === before;
  });
}

/**
 * Empty choices become undefined, so that they are not taken for a vendor, type or status with an
 * empty name.
 */
export const toAuditFilters = (form: AuditForm): AuditListFilters => ({
  vendor: form.vendor || undefined,
  after: toInstant(form.after),
  before: toInstant(form.before),
  call_type: form.call_type || undefined,
  status: form.status || undefined,
});

export function AuditFilterBar({ form, onChange }: { form: AuditForm; onChange(form: AuditForm): void }) {
  return (
    <div className="audit-filters">
      {CHOICES.map(({ name, label, all, values, labelOf }) => (
        <Field key={name} label={label}>
          <Select
            value={form[name]}
            options={[["", all], ...values.map((value) => [value, labelOf(value)] as const)]}
            onPick={(value) => onChange({ ...form, [name]: value })}
          />
        </Field>
      ))}
      {TIMES.map(({ name, label }) => (
        <TextField
          key={name}
          label={label}
          type="datetime-local"
          value={form[name]}
          onChange={(event) => onChange({ ...form, [name]: event.target.value })}
        />
      ))}
      <Field label="Quarter, in UTC" className="audit-filters__quarter">
        <QuarterSelect
          value={quarterOfForm(form) ?? ""}
          onPick={(quarter) => onChange({ ...form, ...timesOf(quarter) })}
        />
      </Field>
    </div>
  );
}
