/** Splits context files into decisions, and tells which of them memory holds, lacks or words differently. */
import type { MemoryRecord } from "#common/memory.ts";
import { type ContextFile, contextFileLabel } from "./contextFiles.ts";

export interface ContextDecision {
  title: string;
  body: string;
  /** The label of its file. */
  source: string;
}

/**
 * Every decision counted for a file lands in just one place, so `decisions` equals `inMemory` plus
 * the lengths of `missing` and `conflicts`.
 */
export interface ContextTarget {
  label: string;
  present: boolean;
  decisions: number;
  inMemory: number;
  missing: ContextDecision[];
  conflicts: { title: string; memoryId: string }[];
}

/**
 * Shown even when the repository lacks them. The spelling must match what `contextFileLabel`
 * returns, or a file would get a second row beside its absent one.
 */
const ALWAYS_LISTED_CONTEXT_TARGETS = ["CLAUDE.md", "AGENTS.md", "Cursor rules"];
/**
 * For all files together, not for each.
 */
const MAX_DECISIONS = 100;
const MAX_BODY = 4_000;
/**
 * A block that is never closed reaches to the end of the text. An end sign without a beginning is
 * not matched here and is removed separately.
 */
const MANAGED_BLOCK = /<!-- ctx-sync:begin -->[\s\S]*?(?:<!-- ctx-sync:end -->|$)/g;
const FRONT_MATTER = /^---\r?\n[\s\S]*?\r?\n---(?:\r?\n|$)/;

/**
 * "Use  TABS" and "use tabs" count as the same.
 */
const normalizeForCompare = (text: string) => text.toLowerCase().replace(/\s+/g, " ").trim();

/** What a tool wrote into the file is no decision of the user's. */
export const stripManagedContext = (text: string): string =>
  text.includes("<!-- DW CONTEXT BRIEF")
    ? ""
    : text.replace(MANAGED_BLOCK, "").replaceAll("<!-- ctx-sync:end -->", "");

/**
 * Up to three signs make a heading; "#### Deep" stays text. Closing signs are cut off, so "# Style
 * ##" gives "Style".
 */
function headingOf(line: string): string | undefined {
  const title = /^#{1,3}[ \t]+(\S.*)$/.exec(line)?.[1];
  return title?.slice(0, title.split("").findLastIndex((sign) => !/[\s#]/.test(sign)) + 1);
}

/**
 * Text before the first heading goes into an untitled section, later named "General". Headings
 * with nothing of their own below them are dropped.
 */
export function splitContextSections(text: string, source: string) {
  const sections = [{ title: "", lines: [] as string[] }];
  // Holds the sign that opened the code block, because only the same one closes it: a ~~~ within
  // ``` is plain text.
  let openFence: string | undefined;
  for (const line of stripManagedContext(text).replaceAll("\r\n", "\n").trim().split("\n")) {
    const fence = /^\s*(```|~~~)/.exec(line)?.[1];
    if (fence && !openFence) openFence = fence;
    else if (fence === openFence) openFence = undefined;
    // Within a code block a line such as "# install" is a comment and must not begin a new
    // section.
    const title = openFence ? undefined : headingOf(line);
    if (title === undefined) sections.at(-1)?.lines.push(line);
    else sections.push({ title, lines: [] });
  }
  return sections
    .map(({ title, lines }) => ({ title: title || "General", body: lines.join("\n").trim(), source }))
    .filter(({ body }) => body);
}

/** The same words in two files count once, for the file that was read first. */
export function collectContextDecisions(files: readonly ContextFile[]) {
  const decisions = new Map<string, ContextDecision>();
  for (const { path, text } of files)
    for (const section of splitContextSections(
      path.endsWith(".mdc") ? text.replace(FRONT_MATTER, "") : text,
      contextFileLabel(path),
    )) {
      // Made from the whole text, before it is cut, so that two long sections which differ only
      // after 4,000 characters both count.
      const key = normalizeForCompare(section.body);
      const body = section.body.length > MAX_BODY ? `${section.body.slice(0, MAX_BODY)}…` : section.body;
      // A section beyond the hundredth is left out and counts for no file.
      if (decisions.size < MAX_DECISIONS && !decisions.has(key)) decisions.set(key, { ...section, body });
    }
  return [...decisions.values()];
}

/**
 * The order decides: a conflict outranks missing decisions. A file whose decisions were all
 * counted for an earlier file is "empty", though it is present.
 */
export function contextTargetStatus({ present, decisions, conflicts, missing }: ContextTarget) {
  if (!present) return "absent";
  if (decisions === 0) return "empty";
  if (conflicts.length > 0) return "conflict";
  return missing.length > 0 ? "missing" : "inSync";
}

export function compareContextWithMemory(
  files: readonly ContextFile[],
  memories: readonly Pick<MemoryRecord, "id" | "summary" | "body">[],
): ContextTarget[] {
  const bodies = new Set(
    memories.map(({ body }) =>
      normalizeForCompare(typeof body === "string" ? body : JSON.stringify(body ?? "")),
    ),
  );
  // Reversed, so that the first record with a summary is the one that stays in the map.
  const idsBySummary = new Map(
    memories.toReversed().map(({ summary, id }) => [normalizeForCompare(summary), id]),
  );
  const present = files.map(({ path }) => contextFileLabel(path));
  // The fixed labels come first, then other files in the order given. Several files with one label
  // share a single target.
  const targets = new Map<string, ContextTarget>(
    [...ALWAYS_LISTED_CONTEXT_TARGETS, ...present].map((label) => [
      label,
      { label, present: present.includes(label), decisions: 0, inMemory: 0, missing: [], conflicts: [] },
    ]),
  );

  for (const { title, body, source } of collectContextDecisions(files)) {
    // Always found, because `source` is the label of one of the same files, and each of those was
    // entered above.
    const target = targets.get(source) as ContextTarget;
    const memoryId = idsBySummary.get(normalizeForCompare(title));
    target.decisions++;
    // The text is looked up before the title, so known words under another heading still count as
    // in memory. Only if the text is unknown does a record whose summary equals the title make it
    // a conflict.
    if (bodies.has(normalizeForCompare(body))) target.inMemory++;
    else if (memoryId) target.conflicts.push({ title, memoryId });
    else target.missing.push({ title, body, source });
  }
  return [...targets.values()];
}
