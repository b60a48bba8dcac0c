/** What a memory's card says about it: title, origin, age and use. */
import { type MemoryRecord, memoryBodyText } from "#common/memory.ts";
import { DAY_MS } from "#common/periods.ts";
import { pluralize } from "#common/text.ts";
import { toolLabel } from "#common/toolNames.ts";

const TITLE_LENGTH = 80;

function parseDate(text: string | null | undefined): Date | null {
  const date = new Date(text ?? "");
  return Number.isNaN(date.getTime()) ? null : date;
}

export function memoryTitle({ summary, body }: Partial<MemoryRecord>): string {
  const text = memoryBodyText(body).trim();
  const opening = text.length > TITLE_LENGTH ? `${text.slice(0, TITLE_LENGTH)}…` : text;
  return summary?.trim() || opening || "Memory record";
}

export const memoryRecordedDate = (memory: Partial<MemoryRecord>): Date | null =>
  parseDate(memory.created_at) ?? parseDate(memory.updated_at);

export function memoryProvenanceRows(memory: Partial<MemoryRecord>): { label: string; value: string }[] {
  const source = memory.sources?.find(({ source_id }) => source_id);
  return [
    { label: "Tool", value: toolLabel(memory.source_tool ?? "") },
    // A conversation's id says nothing; its words stand on the card.
    source?.source_type === "conversation"
      ? { label: "Source", value: "A conversation" }
      : { label: `Source ${source?.source_type ?? ""}`.trim(), value: source?.source_id ?? "" },
    { label: "Recorded", value: memoryRecordedDate(memory)?.toLocaleDateString() ?? "" },
  ].filter(({ value }) => value);
}

export function memoryAgeLabel(memory: Partial<MemoryRecord>, now = Date.now()): string | null {
  const recorded = memoryRecordedDate(memory);
  if (!recorded) return null;
  const days = Math.floor((now - recorded.getTime()) / DAY_MS);
  if (days <= 0) return "Added today";
  if (days === 1) return "Added yesterday";
  if (days < 30) return `Added ${days} days ago`;
  const months = Math.floor(days / 30);
  const [count, unit] = months < 12 ? [months, "month"] : [Math.floor(months / 12), "year"];
  return `Added ${pluralize(count, unit)} ago`;
}

export function memoryUseLabel({ use_count, last_used_at }: Partial<MemoryRecord>): string {
  if (typeof use_count !== "number") return "Use not recorded";
  const uses = use_count === 0 ? "Not used yet" : use_count === 1 ? "Used once" : `Used ${use_count} times`;
  const last = parseDate(last_used_at);
  return last ? `${uses} · last used ${last.toLocaleDateString()}` : uses;
}
