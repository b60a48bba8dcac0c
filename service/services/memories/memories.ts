/** Reading and changing what is remembered. New words come in through `assertions.ts`. */
import { memoryBodyText } from "#common/memory.ts";
import type { ServiceContext } from "../../context.ts";
import { badRequest, notFound, refuse } from "../../errors.ts";
import { createAccountExport } from "../accountExport.ts";
import { createLocalConversations } from "../conversations/localConversations.ts";
import type { MemoryState } from "./memoryState.ts";
import { createMemoryScopes, type Scope } from "./scopes.ts";
import { createMemorySearch, MOST_PINNED } from "./search.ts";
import { createMemoryStore, type MemoryRow, textOfMemory } from "./store.ts";
import { createTopicPolicies } from "./topicPolicies.ts";

/**
 * Operations that take a memory's id first go through `requireReadable` or `requireChangeable`,
 * then check the target scope, the pins or the topic policies where these matter, and write last
 * through the store. A refusal thrown by a check here therefore comes before any write. Writes
 * carry the account, an action name and a rationale.
 */
export function createMemories({ db, now, use }: ServiceContext) {
  const [store, search] = [use(createMemoryStore), use(createMemorySearch)];
  const [scopes, policies] = [use(createMemoryScopes), use(createTopicPolicies)];
  const localConversations = use(createLocalConversations);

  // Filled by `onErased` and run by `erase` in the order of registration. Nothing here takes a
  // listener out again.
  const erasedListeners: ((id: string) => void)[] = [];

  function requireReadable(accountId: string, id: string): { row: MemoryRow; scope: Scope } {
    const row = store.find(id);
    const scope = scopes.listReadable(accountId).find((readable) => readable.id === row?.scope_id);
    // An unknown id, a scope that the account can't read and a colleague's memory still under
    // review all get the same answer, so the reply doesn't tell that the id exists.
    if (!row || !scope || (row.status === "pending_review" && row.account_id !== accountId))
      throw notFound("That memory does not exist.");
    return { row, scope };
  }

  /** `seen` is the revision on the page that asks for the change. Another one may have corrected its words since. */
  function requireChangeable(accountId: string, id: string, seen?: number): MemoryRow {
    const { row } = requireReadable(accountId, id);
    scopes.admit(accountId, row.scope_type, row.scope_id, "write");
    if (row.status === "pending_review")
      throw refuse(409, "under_review", "This memory waits for your decision under Reviews and imports.");
    // Goes by `deleted`, not by the status: a withdrawn memory is "tombstoned" too, but keeps its
    // words and can still be changed or rolled back.
    if (store.stateOf(row).deleted) throw refuse(409, "deleted", "This memory was deleted.");
    // Only the words count. If the page showed revision 3 and revision 4 merely pinned the memory,
    // the change goes through; if revision 4 reworded it, the page must be reloaded.
    const shown = seen === undefined || seen === row.revision ? undefined : store.stateAt(row, seen);
    if (shown && textOfMemory(shown) !== textOfMemory(store.stateOf(row)))
      throw refuse(409, "corrected", "This memory says something else by now. Reload the page first.");
    return row;
  }

  /**
   * A profile field belongs to its kind of scope; elsewhere the memory is a plain one. The evidence loses its quotes:
   * they hold earlier wordings, which the other scope's readers were never meant to see.
   */
  function placeIn(accountId: string, state: MemoryState, type: string, id: string) {
    const scope = scopes.admit(accountId, type, id, "write");
    const sources = state.words.sources.map(({ evidence_json: _, ...evidence }) => evidence);
    // Compares kinds, not ids: a project's `budget` stays a budget in another project, and becomes
    // a plain memory in a team.
    const profileField = scope.type === state.scope.type ? state.words.profileField : null;
    return { scope, words: { ...state.words, sources, profileField } };
  }

  // Counts before the new pin is set, so one below the limit still passes. Callers skip this for a
  // memory already pinned in that scope, which would otherwise count against itself.
  function requirePlaceForPin(scopeId: string): void {
    if (search.countPinned(scopeId) >= MOST_PINNED)
      throw refuse(
        409,
        "too_many_pinned",
        `${MOST_PINNED} memories are pinned there, and all go along with every question. Unpin one first.`,
      );
  }

  /** Without the wordings that a memory had in a scope which the account may not read. */
  function listRevisions(row: MemoryRow, readable: readonly Scope[]) {
    // Each revision is judged by the scope it had then, not by the present one. The entry stays in
    // the list; only its body is withheld.
    return store.revisionsOf(row).map((entry) => {
      const state = store.stateAt(row, entry.revision_number);
      return {
        ...entry,
        body: readable.some(({ id }) => id === state?.scope.id) ? state?.words.body : undefined,
      };
    });
  }

  // A generator, so nothing is read until the export pulls its first memory, and then one page at
  // a time. The readable scopes and held-back ids are read once and serve for all pages.
  function* exportOf(accountId: string) {
    const readable = scopes.listReadable(accountId);
    const heldBack = localConversations.listTexts(accountId);
    let cursor: string | undefined;
    do {
      const page = search.list(accountId, { limit: 200, cursor, withDeleted: true });
      for (const memory of page.memories) {
        const row = store.find(memory.id);
        const told = { ...memory, ...(heldBack.has(memory.id) && { is_held_back: true }) };
        // Colleagues' memories in a shared scope are told as they stand, without their history.
        yield row?.account_id === accountId ? { ...told, revisions: listRevisions(row, readable) } : told;
      }
      cursor = page.next_cursor ?? undefined;
    } while (cursor);
  }
  use(createAccountExport).add((accountId) => ({ memories: exportOf(accountId) }));

  return {
    requireChangeable,

    get(accountId: string, id: string) {
      const { row, scope } = requireReadable(accountId, id);
      return store.toRecord(row, scope.writable);
    },
    revisionsOf: (accountId: string, id: string) => store.revisionsOf(requireReadable(accountId, id).row),

    change(
      accountId: string,
      id: string,
      action: "pin" | "unpin" | "expire" | "withdraw",
      rationale: string,
      seen?: number,
    ) {
      const row = requireChangeable(accountId, id, seen);
      if (action === "pin" && !store.stateOf(row).pinned) requirePlaceForPin(row.scope_id);
      // `expire` turns only an active memory into an expired one; a withdrawn one stays withdrawn
      // and just gets the new expiry time. `withdraw` leaves the words in place, unlike `erase`.
      const effects: Record<typeof action, Partial<MemoryState>> = {
        pin: { pinned: true },
        unpin: { pinned: false },
        expire: { status: row.status === "active" ? "expired" : row.status, expiresAt: now() },
        withdraw: { status: "tombstoned" },
      };
      store.revise(row, effects[action], { accountId, action, rationale });
    },

    /** Erases the words wherever they stand: record, revisions, evidence, index, and what listeners keep of them. */
    erase(accountId: string, id: string, rationale: string, seen?: number): void {
      const row = requireChangeable(accountId, id, seen);
      // The listeners run inside the transaction, after the store has erased the words, so that a
      // listener that throws doesn't leave the deletion half done.
      db.transaction(() => {
        store.erase(row, { accountId, action: "delete", rationale });
        for (const listener of erasedListeners) listener(row.id);
      })();
    },
    onErased: (listener: (id: string) => void) => void erasedListeners.push(listener),

    move(
      accountId: string,
      id: string,
      to: { type: string; id: string },
      rationale: string,
      seen?: number,
    ): void {
      const row = requireChangeable(accountId, id, seen);
      const state = store.stateOf(row);
      const place = placeIn(accountId, state, to.type, to.id);
      // `place` holds only scope and words, so the pin moves along and needs room in the new
      // scope. Within the same scope it already has its place.
      if (state.pinned && place.scope.id !== state.scope.id) requirePlaceForPin(place.scope.id);
      store.revise(row, place, { accountId, action: "reparent", rationale });
    },

    /** Returns the id of the copy. */
    copy(accountId: string, id: string, to: { type: string; id: string }, rationale: string): string {
      const row = requireChangeable(accountId, id);
      const state = store.stateOf(row);
      const place = placeIn(accountId, state, to.type, to.id);
      if (place.scope.id === state.scope.id) throw badRequest("The memory is in that scope already.");
      policies.assess(accountId, memoryBodyText(state.words.body));
      // This one entry replaces the original's evidence, so the copy points to the memory it came
      // from and not to the sources behind it.
      const sources = [
        { source_type: "memory", source_id: id, authority: state.authority, relation: "copy" },
      ];
      // The order of the spreads matters: `sources` must come after `place.words` to replace its
      // list. As the copy starts unpinned, no place for a pin is needed.
      const copy = { ...state, scope: place.scope, words: { ...place.words, sources }, pinned: false };
      const { id: copyId } = store.insert(copy, { accountId, action: "promote", rationale });
      // The copy names no conversation by which it would be known that no vendor was told.
      if (localConversations.listTexts(accountId).has(row.id)) localConversations.keepHere(accountId, copyId);
      return copyId;
    },

    /** A new revision with all that an earlier one held: words, scope, status and pin. */
    rollBack(accountId: string, id: string, revision: number, rationale: string, seen?: number): void {
      const row = requireChangeable(accountId, id, seen);
      const earlier = store.stateAt(row, revision);
      if (!earlier) throw notFound("That revision does not exist.");
      // The earlier revision may have stood in another scope, to which the memory now returns.
      // `requireChangeable` has asked only about the present one.
      scopes.admit(accountId, earlier.scope.type, earlier.scope.id, "write");
      policies.assess(accountId, memoryBodyText(earlier.words.body));
      const present = store.stateOf(row);
      // A pin that already stands in the same scope is counted there. One that comes back, or
      // comes back to another scope, needs a free place.
      if (earlier.pinned && !(present.pinned && present.scope.id === earlier.scope.id))
        requirePlaceForPin(earlier.scope.id);
      // A revision from before the review comes back as active; as "pending_review" it would be
      // refused by `requireChangeable` at the next change.
      const status = earlier.status === "pending_review" ? "active" : earlier.status;
      store.revise(row, { ...earlier, status }, { accountId, action: "rollback", rationale });
    },
  };
}
