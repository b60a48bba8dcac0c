/** Sorts and grades the memories that fed a reply. */

import type { ContextMeta, ContextSource } from "#common/chat/wire.ts";
import { pathSegment } from "#common/pathSegment.ts";
import type { Project } from "../../../lib/stores/projects.ts";

export interface SourceGroup {
  label: string;
  items: ContextSource[];
}

/**
 * The test for the whole module: sources from elsewhere are labelled "conversation history",
 * whatever scope they carry.
 */
export const isSavedMemory = ({ source }: ContextSource): boolean => source === "canonical-memory";

/**
 * Makes ids comparable that differ in hyphens or case: "AB-12" and "ab12" both become "ab12". A
 * missing id becomes an empty string.
 */
const normalizeScopeId = (id = "") => id.replaceAll("-", "").toLowerCase();

/**
 * The checks run from general to specific, and just the project scope needs the list of projects.
 * The returned label is also the key by which `groupSourcesByLabel` groups, so two projects with
 * the same title fall into one group.
 */
function memorySourceLabel(source: ContextSource, projects: readonly Project[]): string {
  if (!isSavedMemory(source)) return "conversation history";
  if (source.scope_type === "individual") return "personal memory";
  if (source.scope_type === "team") return "team memory";
  if (source.scope_type !== "project") return "saved memory";
  const scope = normalizeScopeId(source.scope_id);
  // A project is matched by its memory scope where it has one, and by its own id otherwise.
  const project = projects.find(
    ({ memory_scope_id, id }) => normalizeScopeId(memory_scope_id ?? id) === scope,
  );
  return project?.title ?? "another project";
}

/** The largest group comes first. */
export function groupSourcesByLabel(
  sources: readonly ContextSource[],
  projects: readonly Project[],
): SourceGroup[] {
  const groups = new Map<string, ContextSource[]>();
  for (const source of sources) {
    const label = memorySourceLabel(source, projects);
    groups.set(label, [...(groups.get(label) ?? []), source]);
  }
  // A `Map` keeps insertion order and `sort` is stable, so groups of equal size stay in the order
  // in which their first source appeared.
  return Array.from(groups, ([label, items]) => ({ label, items })).sort(
    (a, b) => b.items.length - a.items.length,
  );
}

/**
 * Three words a, b, c give "a, b and c", one word stands alone, and an empty list gives an empty
 * string.
 */
const joinWithAnd = (words: readonly string[]) =>
  words.length > 1 ? `${words.slice(0, -1).join(", ")} and ${words.at(-1)}` : (words[0] ?? "");

/**
 * Counts are added when there is more than one group. Three personal and one team memory with two
 * stale ones give "from personal memory (3) and team memory (1) · 2 stale". With no groups and
 * nothing stale the result is empty.
 */
export function memorySummary(groups: readonly SourceGroup[], stale: number): string {
  const names = groups.map(({ label, items }) => (groups.length > 1 ? `${label} (${items.length})` : label));
  return [names.length > 0 && `from ${joinWithAnd(names)}`, stale > 0 && `${stale} stale`]
    .filter(Boolean)
    .join(" · ");
}

export function memoryLibraryLink(
  memoryId: string,
  { canonical_revision, canonical_source_id }: ContextSource,
): string {
  // Revision 0 is kept, since just null and undefined are skipped, while an empty source id is
  // dropped. The question mark is added when at least one parameter was set.
  const query = new URLSearchParams();
  if (canonical_revision != null) query.set("revision", String(canonical_revision));
  if (canonical_source_id) query.set("source", canonical_source_id);
  return `/app/memory/library/${pathSegment(memoryId)}${String(query) && `?${query}`}`;
}

export type ContextQuality = "green" | "amber" | "grey" | "red";

/** A missing figure is never below a threshold. */
export function contextQuality({
  chunk_count = Number.NaN,
  top_score = Number.NaN,
}: ContextMeta): ContextQuality {
  // The order decides: without chunks the grade is grey, however low the score. After that, one
  // chunk at 0.9 is amber, five at 0.7 are green, and five at 0.39 are red. Missing figures are
  // `NaN`, for which each comparison is false, so an empty meta ends up green.
  if (chunk_count === 0) return "grey";
  if (top_score < 0.4) return "red";
  return chunk_count < 2 || top_score < 0.7 ? "amber" : "green";
}

/**
 * `||` rather than `??`, so that an empty title also gives way to the id.
 */
export const sourceTitle = ({ title, id }: ContextSource): string => title || id || "Untitled";

export const percent = (share: number): string => `${Math.round(share * 100)}%`;
