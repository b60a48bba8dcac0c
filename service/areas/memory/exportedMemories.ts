/** Takes the memories of an account's export over, so that they come along to another account or service. */
import type { ExportedMemory } from "#common/api/memory.ts";
import { memoryBodyText } from "#common/memory.ts";
import { createYielder } from "#node/yielder.ts";
import type { ServiceContext } from "../../context.ts";
import { Refusal, refuse } from "../../errors.ts";
import { createAssertions } from "../../services/memories/assertions.ts";
import { createMemorySearch } from "../../services/memories/search.ts";
import { createMemoryStore } from "../../services/memories/store.ts";

/** One of several wordings needs a decision. Then the user decides about the present one alone. */
const EARLIER_WAITS = new Error("An earlier wording waits for a decision.");
/** Of those that share their first words. */
const COMPARED = 50;

export function createExportedMemories({ db, now, use }: ServiceContext) {
  const [assertions, search, store] = [
    use(createAssertions),
    use(createMemorySearch),
    use(createMemoryStore),
  ];

  /** Also what the account has withdrawn or deleted since: an old export must not bring it back. */
  function isKnown(accountId: string, { id, content, project_id }: ExportedMemory): boolean {
    if (store.find(id)?.account_id === accountId) return true;
    const q = memoryBodyText(content).trim();
    const { memories } = search.list(accountId, {
      q,
      scope_type: project_id ? "project" : "individual",
      scope_id: project_id,
      limit: COMPARED,
    });
    return memories.some(({ body }) => memoryBodyText(body).trim() === q);
  }

  function add(accountId: string, memory: ExportedMemory): "added" | "waiting" | "present" {
    if (isKnown(accountId, memory)) return "present";
    let targetId: string | undefined;
    for (const content of [...memory.earlier, memory.content]) {
      const { action, memory_id } = assertions.remember(accountId, {
        content,
        isFromFile: true,
        ...(memory.project_id && { scope: { type: "project", id: memory.project_id } }),
        targetId,
        title: memory.title,
        declaredSensitive: memory.sensitive,
        // The account that it comes from has remembered it.
        consent: true,
        saidAt: Math.min(memory.said_at ?? now(), now()),
      });
      if (action === "review" && memory.earlier.length > 0) throw EARLIER_WAITS;
      if (action === "review" && memory.status !== "active")
        throw refuse(409, "not_current", "What no longer holds is not worth a decision.");
      if (action === "review") return "waiting";
      targetId = memory_id;
    }
    const row = store.find(targetId ?? "");
    const { status, pinned, expires_at: expiresAt = null } = memory;
    if (row && (status !== "active" || pinned || expiresAt !== null))
      store.revise(row, { status, pinned, expiresAt }, { accountId, action: "import", rationale: "" });
    return "added";
  }

  const addWhole = db.transaction(add);
  function addOnce(accountId: string, memory: ExportedMemory) {
    try {
      return addWhole(accountId, memory);
    } catch (failure) {
      if (failure !== EARLIER_WAITS) throw failure;
      return addWhole(accountId, { ...memory, earlier: [] });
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
