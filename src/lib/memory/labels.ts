/** What a memory's card says about it: title, origin, age and use. */
import { type MemoryRecord, memoryBodyText } from "#common/memory.ts";
import { DAY_MS } from "#common/periods.ts";
import { pluralize } from "#common/text.ts";
import { toolLabel } from "#common/toolNames.ts";

const TITLE_LENGTH = 80;

/**
 * An empty string makes an invalid date, so null, undefined, empty and unreadable text all end as
 * null, and callers can chain fallbacks with ??.
 */
function parseDate(text: string | null | undefined): Date | null {
  const date = new Date(text ?? "");
  return Number.isNaN(date.getTime()) ? null : date;
}

export function memoryTitle({ summary, body }: Partial<MemoryRecord>): string {
  const text = memoryBodyText(body).trim();
  const opening = text.length > TITLE_LENGTH ? `${text.slice(0, TITLE_LENGTH)}…` : text;
  // With || a summary of nothing but spaces counts as missing, which ?? would let through.
  return summary?.trim() || opening || "Memory record";
}

export const memoryRecordedDate = (memory: Partial<MemoryRecord>): Date | null =>
  parseDate(memory.created_at) ?? parseDate(memory.updated_at);

/** When the user said it, where that was on an earlier day than the one on which it was recorded. */
export function memorySaidDate(memory: Partial<MemoryRecord>): Date | null {
  // The gap is measured in elapsed time, not in calendar days. A said_at that lies after the
  // recording makes it negative and yields null, as does either date when missing.
  const [said, recorded] = [parseDate(memory.said_at), memoryRecordedDate(memory)];
  return said && recorded && recorded.getTime() - said.getTime() >= DAY_MS ? said : null;
}

/**
 * Whatever is missing becomes an empty value, and the filter at the end drops those rows, so the
 * result may be an empty list.
 */
export function memoryProvenanceRows(memory: Partial<MemoryRecord>): { label: string; value: string }[] {
  // The first source that has an id stands for them all.
  const source = memory.sources?.find(({ source_id }) => source_id);
  return [
    { label: "Tool", value: toolLabel(memory.source_tool ?? "") },
    // A conversation's id says nothing; its words stand on the card.
    source?.source_type === "conversation"
      ? { label: "Source", value: "A conversation" }
      : { label: `Source ${source?.source_type ?? ""}`.trim(), value: source?.source_id ?? "" },
    { label: "Said", value: memorySaidDate(memory)?.toLocaleDateString() ?? "" },
    { label: "Recorded", value: memoryRecordedDate(memory)?.toLocaleDateString() ?? "" },
  ].filter(({ value }) => value);
}

/**
 * The date picked also picks the verb: "Said" goes with the day of the words, "Added" with the day
 * of the record. Null when the record has no readable date.
 */
export function memoryAgeLabel(memory: Partial<MemoryRecord>, now = Date.now()): string | null {
  const said = memorySaidDate(memory);
  const date = said ?? memoryRecordedDate(memory);
  if (!date) return null;
  const verb = said ? "Said" : "Added";
  const days = Math.floor((now - date.getTime()) / DAY_MS);
  // A date slightly ahead of this device's clock gives a negative count and still reads as today.
  if (days <= 0) return `${verb} today`;
  if (days === 1) return `${verb} yesterday`;
  if (days < 30) return `${verb} ${days} days ago`;
  // Months are taken as 30 days and years as 12 of those: 359 days make 11 months, 360 make 12 and
  // so 1 year.
  const months = Math.floor(days / 30);
  const [count, unit] = months < 12 ? [months, "month"] : [Math.floor(months / 12), "year"];
  return `${verb} ${pluralize(count, unit)} ago`;
}

/**
 * A count of zero is a known fact and reads "Not used yet"; a missing count is reported as not
 * recorded.
 */
export function memoryUseLabel({ use_count, last_used_at }: Partial<MemoryRecord>): string {
  if (typeof use_count !== "number") return "Use not recorded";
  const uses = use_count === 0 ? "Not used yet" : use_count === 1 ? "Used once" : `Used ${use_count} times`;
  const last = parseDate(last_used_at);
  return last ? `${uses} · last used ${last.toLocaleDateString()}` : uses;
}
