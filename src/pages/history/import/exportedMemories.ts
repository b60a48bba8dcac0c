/** The memories in an account's own export, and the way of those that can come along. */
import type { InputOf } from "#common/api/contract.ts";
import type { memoryApi } from "#common/api/memory.ts";
import { asRecord, isRecord } from "#common/normalise.ts";
import { clientFor } from "../../../lib/api/clientFor.ts";

const call = clientFor<typeof memoryApi>();

type ExportedMemory = InputOf<(typeof memoryApi)["POST /v1/tesk/memory/imports"], "body">["memories"][number];
type Item = Record<string, unknown>;

export interface ExportedMemories {
  readonly memories: readonly ExportedMemory[];
  /** Those of projects and teams, and those that wait for a decision. */
  readonly left: number;
}

const SENT_AT_ONCE = 25;
const MOST_EARLIER = 20;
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

function toExported(item: Item): ExportedMemory[] {
  const status = STATUSES.find((one) => one === item.status);
  if (item.scope_type !== "individual" || !status || typeof item.id !== "string") return [];
  return [
    {
      id: item.id,
      content: item.body,
      earlier: listEarlier(item),
      status,
      title: textOf(item.summary)?.slice(0, 200),
      pinned: item.pinned === true,
      sensitive: item.sensitivity === "sensitive",
      said_at: textOf(item.said_at),
      expires_at: textOf(item.expires_at),
    },
  ];
}

export function listMemories(documents: readonly unknown[]): ExportedMemories {
  const items = documents.flatMap((document) => {
    const { account, memories } = asRecord(document);
    return isRecord(account) && Array.isArray(memories) ? memories.filter(isRecord) : [];
  });
  // Of a deleted one, nothing is left that could be said again.
  const worded = items.filter(({ deleted }) => deleted !== true);
  const exported = worded.flatMap(toExported);
  return { memories: exported, left: worded.length - exported.length };
}

export interface BroughtMemories {
  added: number;
  waiting: number;
  present: number;
  refused: number;
}

/** In groups, the oldest first: so they stand in the same order as before. */
export async function* bringMemories(
  memories: readonly ExportedMemory[],
  attempt: <Reply>(send: () => Promise<Reply>) => Promise<Reply>,
): AsyncGenerator<BroughtMemories> {
  const waiting = memories.toReversed();
  while (waiting.length > 0) {
    const group = waiting.splice(0, SENT_AT_ONCE);
    yield await attempt(() => call("POST /v1/tesk/memory/imports", { body: { memories: group } }));
  }
}
