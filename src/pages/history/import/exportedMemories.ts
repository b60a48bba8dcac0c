/** The memories in an account's own export, and the way of those that can come along. */
import type { InputOf } from "#common/api/contract.ts";
import type { memoryApi } from "#common/api/memory.ts";
import type { Project } from "#common/api/projects.ts";
import { asRecord, isRecord } from "#common/normalise.ts";
import { clientFor } from "../../../lib/api/clientFor.ts";
import { failureStatus } from "../../../lib/api/errors.ts";
import type { ExportedProjects } from "./exportedProjects.ts";

const call = clientFor<typeof memoryApi>();

type ExportedMemory = InputOf<(typeof memoryApi)["POST /v1/tesk/memory/imports"], "body">["memories"][number];
/** With the memory of which exported project it was in. */
type PlacedMemory = ExportedMemory & { projectScope?: string };
type Item = Record<string, unknown>;

export interface ExportedMemories {
  readonly memories: readonly PlacedMemory[];
  /** Those of teams, and those that wait for a decision. */
  readonly left: number;
}

const SENT_AT_ONCE = 25;
const MOST_EARLIER = 20;
/** How the service answers what it can't take, whoever asks again. */
const UNREADABLE = [400, 413, 422];
const STATUSES = ["active", "expired", "tombstoned"] as const;

const textOf = (value: unknown) => (typeof value === "string" ? value : undefined);

/** Those of a wording that differ from the next one. */
function listEarlier({ body, revisions }: Item): unknown[] {
  const wordings = (Array.isArray(revisions) ? revisions : [])
    .filter(isRecord)
    .sort((one, other) => Number(one.revision_number) - Number(other.revision_number))
    .flatMap(({ body: wording }) => (wording ? [JSON.stringify(wording)] : []));
  const earlier = new Set(wordings);
  earlier.delete(JSON.stringify(body));
  return [...earlier].slice(-MOST_EARLIER).map((wording) => JSON.parse(wording));
}

function toExported(item: Item, ownProjects: ReadonlySet<unknown>): PlacedMemory[] {
  const status = STATUSES.find((one) => one === item.status);
  const isOfProject = ownProjects.has(item.scope_id);
  if ((item.scope_type !== "individual" && !isOfProject) || !status || typeof item.id !== "string") return [];
  return [
    {
      id: item.id,
      content: item.body,
      earlier: listEarlier(item),
      status,
      title: textOf(item.summary)?.slice(0, 200),
      pinned: item.pinned === true,
      sensitive: item.sensitivity === "sensitive",
      is_held_back: item.is_held_back === true,
      said_at: textOf(item.said_at),
      expires_at: textOf(item.expires_at),
      ...(isOfProject && { projectScope: String(item.scope_id) }),
    },
  ];
}

export function listMemories(
  documents: readonly unknown[],
  { projects }: Pick<ExportedProjects, "projects">,
): ExportedMemories {
  const ownProjects = new Set(projects.map(({ memory_scope_id }) => memory_scope_id));
  const listOf = (name: "memories" | "memory_reviews") =>
    documents.flatMap((document) => {
      const { account, [name]: items } = asRecord(document);
      return isRecord(account) && Array.isArray(items) ? items.filter(isRecord) : [];
    });
  const items = listOf("memories");
  // Of a deleted one, nothing is left that could be said again.
  const worded = items.filter(({ deleted }) => deleted !== true);
  const exported = worded.flatMap((item) => toExported(item, ownProjects));
  // All else that waits stands among the memories, too.
  const corrections = listOf("memory_reviews").filter(
    ({ state, candidate }) => state === "pending" && asRecord(candidate).targetMemoryId,
  );
  return { memories: exported, left: worded.length - exported.length + corrections.length };
}

export interface BroughtMemories {
  added: number;
  waiting: number;
  present: number;
  refused: number;
}

/** In groups, the oldest first: so they stand in the same order as before. */
export async function* bringMemories(
  memories: readonly PlacedMemory[],
  projects: ReadonlyMap<string, Pick<Project, "id">>,
  attempt: <Reply>(send: () => Promise<Reply>) => Promise<Reply>,
): AsyncGenerator<BroughtMemories> {
  const all = memories.toReversed().map(({ projectScope, ...memory }) => ({
    ...memory,
    // One whose project could not be brought is refused there, and counts as that.
    ...(projectScope && { project_id: projects.get(projectScope)?.id ?? projectScope }),
  }));
  const waiting: ExportedMemory[][] = [];
  while (all.length > 0) waiting.push(all.splice(0, SENT_AT_ONCE));
  for (let group = waiting.shift(); group; group = waiting.shift())
    try {
      const body = { memories: group };
      // Brought by their user's own word, whatever mode the last chat was in.
      yield await attempt(() => call("POST /v1/tesk/memory/imports", { body, privacyMode: "smart" }));
    } catch (failure) {
      if (!UNREADABLE.includes(failureStatus(failure) ?? 0)) throw failure;
      // A single one, or the size of all, must not keep the others out.
      const half = Math.ceil(group.length / 2);
      if (group.length > 1) waiting.unshift(group.slice(0, half), group.slice(half));
    }
}
