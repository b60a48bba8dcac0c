/** Takes the memories of an account's export over, so that they come along to another account or service. */
import type { ExportedMemory } from "#common/api/memory.ts";
import { memoryBodyText } from "#common/memory.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import { takeWithinLength } from "#node/takeWithinLength.ts";
import { createYielder } from "#node/yielder.ts";
import type { ServiceContext } from "../../context.ts";
import { Refusal, refuse } from "../../errors.ts";
import { createLocalConversations } from "../../services/conversations/localConversations.ts";
import { createAssertions } from "../../services/memories/assertions.ts";
import { createMemoryScopes } from "../../services/memories/scopes.ts";
import { createMemorySearch, MOST_PINNED } from "../../services/memories/search.ts";
import {
  createMemoryStore,
  type MemoryRow,
  MOST_COMPARED_CHARACTERS,
} from "../../services/memories/store.ts";

/** One of several wordings needs a decision. Then the user decides about the present one alone. */
const EARLIER_WAITS = new Error("An earlier wording waits for a decision.");
/** Of those that share their first words. */
const COMPARED = 50;

const textOf = (content: unknown) => memoryBodyText(content).trim();

export function createExportedMemories({ db, now, use }: ServiceContext) {
  const [assertions, search, store] = [
    use(createAssertions),
    use(createMemorySearch),
    use(createMemoryStore),
  ];
  const [scopes, localConversations] = [use(createMemoryScopes), use(createLocalConversations)];

  function isKnown(accountId: string, { id, content, project_id }: ExportedMemory): boolean {
    if (store.find(id)?.account_id === accountId) return true;
    const q = textOf(content);
    const { memories } = search.list(accountId, {
      q,
      scope_type: project_id ? "project" : "individual",
      scope_id: project_id,
      limit: COMPARED,
    });
    return memories.some(({ body }) => textOf(body) === q);
  }

  /** The wordings that the account lacks of a memory that an earlier export has brought. */
  function listLater(accountId: string, brought: MemoryRow, { earlier, content }: ExportedMemory): unknown[] {
    const { scope, words } = store.stateOf(brought);
    // What was withdrawn, deleted or given away here since must not come back, and a team reads no later words of its giver.
    if (brought.account_id !== accountId || brought.status !== "active" || scopes.isShared(scope)) return [];
    const present = textOf(words.body);
    const at = earlier.findLastIndex((wording) => textOf(wording) === present);
    return at < 0 ? [] : [...earlier.slice(at + 1), content];
  }

  function add(
    accountId: string,
    memory: ExportedMemory,
    isLatestOnly = false,
  ): "added" | "waiting" | "present" {
    const newId = sha256Hex(`${accountId}:${memory.id}`).slice(0, 32);
    const brought = store.find(newId);
    if (!brought && isKnown(accountId, memory)) return "present";
    const all = brought ? listLater(accountId, brought, memory) : [...memory.earlier, memory.content];
    // All are entered at once, while everybody else waits: the latest, and no more of them than texts are ever compared with.
    const wordings = takeWithinLength(
      all.toReversed(),
      (wording) => textOf(wording).length,
      MOST_COMPARED_CHARACTERS,
    ).reverse();
    if (wordings.length === 0) return "present";
    // Without a title of its own, a memory is called by the beginning of its present words, which are no part of the earlier ones.
    const title = textOf(memory.content).startsWith((memory.title ?? "").replace(/…$/, ""))
      ? undefined
      : memory.title;
    let targetId = brought?.id;
    for (const content of isLatestOnly ? wordings.slice(-1) : wordings) {
      const { action, memory_id } = assertions.remember(accountId, {
        newId,
        content,
        isFromFile: true,
        ...(memory.project_id && { scope: { type: "project", id: memory.project_id } }),
        targetId,
        title,
        declaredSensitive: memory.sensitive,
        // The account that it comes from has remembered it.
        consent: true,
        saidAt: Math.min(memory.said_at ?? now(), now()),
      });
      if (action === "review" && wordings.length > 1 && !isLatestOnly) throw EARLIER_WAITS;
      if (memory.is_held_back) localConversations.keepHere(accountId, memory_id);
      if (action === "review" && memory.status !== "active")
        throw refuse(409, "not_current", "What no longer holds is not worth a decision.");
      if (action === "review") return "waiting";
      targetId = memory_id;
    }
    const row = store.find(targetId ?? "");
    const { status, expires_at: expiresAt = null } = memory;
    if (!row) return "added";
    const hasPlace = store.stateOf(row).pinned || search.countPinned(row.scope_id) < MOST_PINNED;
    const pinned = memory.pinned && hasPlace;
    if (status !== "active" || pinned || expiresAt !== null)
      store.revise(row, { status, pinned, expiresAt }, { accountId, action: "import", rationale: "" });
    return "added";
  }

  const addWhole = db.transaction(add);
  function addOnce(accountId: string, memory: ExportedMemory) {
    try {
      return addWhole(accountId, memory);
    } catch (failure) {
      if (failure !== EARLIER_WAITS) throw failure;
      return addWhole(accountId, memory, true);
    }
  }

  return {
    /** Counts what became of them. */
    async addAll(accountId: string, memories: readonly ExportedMemory[]) {
      const counts = { added: 0, waiting: 0, present: 0, refused: 0 };
      const yieldIfDue = createYielder();
      for (const memory of memories) {
        try {
          counts[addOnce(accountId, memory)]++;
        } catch (failure) {
          // Its topic is one that the account never remembers, say. The others are not to blame.
          if (!(failure instanceof Refusal)) throw failure;
          counts.refused++;
        }
        await yieldIfDue();
      }
      return counts;
    },
  };
}
