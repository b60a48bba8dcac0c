/**
 * One history on the desktop and the web. The account's conversations are copied into this computer's history, and
 * the Smart turns that are asked here go to the account. Such a turn lies nowhere else, so deleting it there is final.
 */
import type { HistoryDelta } from "#common/api/history.ts";
import { ACCOUNT_COPY_PREFIX, isAccountCopy } from "#common/desktopChats.ts";
import { clampNumber, textList } from "#common/normalise.ts";
import { refuseCommand } from "#node/commands.ts";
import type { Database } from "#node/database.ts";
import type { History } from "#node/history/history.ts";
import { localOnlyError } from "#node/privacySettings.ts";
import { createPoliteYielder } from "#node/yielder.ts";
import { refusalStatus } from "../accountService.ts";
import type { AccountSync, SyncPass } from "../accountSync.ts";
import type { ChoicesSync } from "../choicesSync.ts";
import type { Documents } from "../documents.ts";
import { createListeners } from "../listeners.ts";
import type { Privacy } from "../privacy.ts";
import type { Projects } from "../projects.ts";
import { waitAtMost } from "../waitAtMost.ts";
import { copyIdOf, createCopies } from "./copies.ts";
import { createOutbox } from "./outbox.ts";
import { type PullState, readPullState, writePullState } from "./pullState.ts";
import type { StoredTurn } from "./record.ts";
import { createUpload } from "./upload.ts";

const PAGE = 50;
/** Of conversations without their texts. */
const HEADS = 500;
/** More than one conversation, as each change of the index costs something of its own. */
const WRITTEN_AT_ONCE = 5;
const SIGN_OUT_PATIENCE_MS = 5_000;
/** After this long the window gets the copy. What comes later is told by `onChange`. */
const READ_PATIENCE_MS = 500;
/** Years of conversations take minutes to come. In between, what was said here goes to the account. */
const TURN_MS = 10_000;

export type AccountHistory = ReturnType<typeof createAccountHistory>;

export function createAccountHistory(options: {
  db: Database;
  documents: Documents;
  history: History;
  privacy: Pick<Privacy, "settings" | "onChange">;
  projects: Pick<Projects, "isOwn">;
  choicesSync: Pick<ChoicesSync, "sync">;
  accountSync: AccountSync;
}) {
  const { db, documents, history, privacy, projects, choicesSync, accountSync } = options;
  const outbox = createOutbox(db);
  const copies = createCopies(history, outbox, projects.isOwn);
  const upload = createUpload(outbox, copies);
  const { add: onChange, notify: announce } = createListeners();
  /** Of the account that is signed in, since the daemon's start. */
  const deleted = new Set<string>();
  let accountsLeft = 0;
  let requestsByHand = 0;

  const readState = () => readPullState(documents);
  const isSmartMemory = () => privacy.settings().cloudMode === "smart";
  /** What is said under "Local only" stays here, also once that is switched off. */
  const mayShare = () => isSmartMemory() && !privacy.settings().localPrivateMode;
  const countPending = () => new Set([...outbox.listContinued(), ...outbox.listRemoved()]).size;

  privacy.onChange(announce);

  // The command-line tool writes too. What it changed between a reading and a writing here would fail the latter.
  const write = (work: () => void): void => db.transaction(work).immediate();

  function change(work: () => void): void {
    write(work);
    announce();
  }

  /** Questions are answered in between. What is cut short is fetched again. */
  async function takeDelta(
    { signal }: SyncPass,
    delta: Pick<HistoryDelta, "conversations" | "removed">,
    state: PullState,
  ): Promise<void> {
    const yieldIfDue = createPoliteYielder();
    write(() => {
      const removed = textList(delta.removed, PAGE, 256);
      copies.remove(removed);
      for (const id of removed) deleted.add(id);
      // A sign-out finds copies to drop by the state, which comes before the first of them.
      const { cursor, hasMore } = readState() ?? { cursor: 0, hasMore: true };
      writePullState(documents, { ...state, cursor, hasMore });
    });
    const conversations = Array.isArray(delta.conversations) ? delta.conversations : [];
    for (let at = 0; at < conversations.length; at += WRITTEN_AT_ONCE) {
      write(() => {
        const removedHere = new Set<unknown>(outbox.listRemoved());
        for (const changed of conversations.slice(at, at + WRITTEN_AT_ONCE))
          if (!removedHere.has(changed.id)) copies.put(changed);
      });
      await yieldIfDue();
      signal.throwIfAborted();
    }
    change(() => writePullState(documents, state));
  }

  /** A history of years takes minutes, and comes in the order in which it was written: what was said last is wanted first. */
  async function pullNewest(pass: SyncPass, state: PullState): Promise<void> {
    const { ask } = pass;
    const { conversations } = await ask("GET /v1/sync/delta", { query: { limit: PAGE } });
    const ids = conversations.flatMap(({ id, storage_mode }) => (storage_mode === "e2e" ? [] : [id]));
    if (ids.length === 0) return;
    const read = await ask("POST /v1/sync/conversations/read", { body: { ids } });
    // Those that did not fit into the reply come in their turn.
    const newest = read.conversations.flatMap(({ id, blob }) =>
      conversations.flatMap((one) => (one.id === id ? [{ ...one, blob }] : [])),
    );
    await takeDelta(pass, { conversations: newest, removed: [] }, state);
  }

  /**
   * For copies of an earlier version, of which the changes since the cursor tell nothing. To fetch them all anew would bring back
   * what was cleared from this computer.
   */
  async function noteEarlierModels({ ask }: SyncPass): Promise<void> {
    for (let since = 0, hasMore = true; hasMore; ) {
      const query = { since, limit: HEADS, heads: "only" } as const;
      const delta = (await ask("GET /v1/sync/delta", { query })) as HistoryDelta;
      write(() => delta.conversations.forEach(copies.noteHead));
      const cursor = clampNumber(delta.cursor);
      hasMore = delta.has_more === true && cursor > since;
      since = cursor;
    }
  }

  async function pull(pass: SyncPass): Promise<void> {
    const { ask, isManualOnly } = pass;
    const earlier = readState();
    if (earlier && !earlier.knowsLocal) await noteEarlierModels(pass);
    const knowsLocal = true as const;
    const endsAt = Date.now() + TURN_MS;
    for (let hasMore = true; hasMore; ) {
      const before = readState();
      const since = before?.cursor ?? 0;
      const delta = (await ask("GET /v1/sync/delta", { query: { since, limit: PAGE } })) as HistoryDelta;
      const cursor = clampNumber(delta.cursor);
      hasMore = delta.has_more === true && cursor > since;
      const state = { cursor, isEndToEnd: delta.end_to_end === true, isManualOnly, hasMore, knowsLocal };
      if (JSON.stringify(state) !== JSON.stringify(before)) await takeDelta(pass, delta, state);
      if (hasMore && since === 0) await pullNewest(pass, state);
      if (hasMore && Date.now() > endsAt) return void accountSync.runNow();
    }
  }

  /** The pull comes first: it tells whether the account may get readable chats at all. */
  async function run(pass: SyncPass): Promise<void> {
    await pull(pass);
    if (readState()?.isEndToEnd && outbox.listContinued().length > 0)
      change(() => outbox.listContinued().forEach(copies.keepUnsentLocally));

    const mayUpload = isSmartMemory() && (!pass.isManualOnly || requestsByHand > 0);
    const [removed, continued] = [outbox.listRemoved(), mayUpload ? outbox.listContinued() : []];
    if (removed.length + continued.length === 0) return;
    // What the service refuses waits for the next pass, and holds up no other conversation.
    const skipRefused = (failure: unknown) => {
      if (refusalStatus(failure) === undefined) throw failure;
    };
    for (const id of removed) await upload.sendRemoval(pass, id).catch(skipRefused);
    // Nothing goes on an old reading of the memory mode: a failure ends this step, and a change the pass.
    if (continued.length > 0) await choicesSync.sync();
    for (const id of continued) await upload.sendTurns(pass, id).catch(skipRefused);
    announce();
    await pull(pass);
  }

  function forget(): void {
    accountsLeft++;
    deleted.clear();
    if (!readState() && countPending() === 0) return;
    change(() => {
      outbox.listContinued().forEach(copies.keepUnsentLocally);
      outbox.listRemoved().forEach(outbox.dropRemoval);
      history.removeEach(history.listIds(ACCOUNT_COPY_PREFIX));
      writePullState(documents, null);
    });
  }

  accountSync.addStep({ name: "the history", run, forget });

  return {
    /** For what was said on the web or the phone a moment ago. Never fails. */
    refresh: (): Promise<void> => waitAtMost(READ_PATIENCE_MS, accountSync.runNow()),

    /**
     * Call it when a question is asked. The returned function keeps the answered turn for the account, and tells how it
     * gets there. It keeps nothing where the account may not have the turn, or has been left meanwhile.
     */
    beginTurn(conversationId: string) {
      const [leftBefore, couldShare] = [accountsLeft, mayShare()];
      return (turn: StoredTurn, projectId: string | undefined): "by-itself" | "by-hand" | undefined => {
        const state = readState();
        if (accountsLeft !== leftBefore || !couldShare || !mayShare() || state?.isEndToEnd) return undefined;
        change(() => copies.addTurn(conversationId, turn, projectId));
        if (state?.isManualOnly) return "by-hand";
        void accountSync.runNow();
        return "by-itself";
      };
    },

    /** Whether the account gets a saved question as it stands, and by itself. */
    getsQuestions(): boolean {
      const state = readState();
      return state !== null && !state.isEndToEnd && !state.isManualOnly && mayShare();
    },

    /** Whether the user has deleted the conversation, here or elsewhere. After a sign-out its copy is only gone. */
    isDeleted: (localId: string): boolean =>
      isAccountCopy(localId) && deleted.has(localId.slice(ACCOUNT_COPY_PREFIX.length)),

    /** The user has removed one conversation from the history. If it is the account's, it goes there too. */
    removeFromAccount(localId: string): void {
      if (!isAccountCopy(localId)) return;
      const id = localId.slice(ACCOUNT_COPY_PREFIX.length);
      deleted.add(id);
      change(() => {
        outbox.dropTurns(outbox.listTurns(id));
        outbox.addRemoval(id);
      });
      void accountSync.runNow();
    },

    /** The user has cleared this computer's history. The account keeps what it has, and gets nothing of the rest. */
    dropRemovedTurns: () =>
      change(() => {
        for (const id of outbox.listContinued())
          if (!history.get(copyIdOf(id))) outbox.dropTurns(outbox.listTurns(id));
      }),

    /** Uploads also with "Manual only". Fails with the reason why something is left. */
    async uploadNow(): Promise<void> {
      if (privacy.settings().localPrivateMode) throw localOnlyError();
      requestsByHand++;
      await accountSync.runNow();
      requestsByHand--;
      if (countPending() === 0) return;
      throw isSmartMemory()
        ? refuseCommand(
            "CLOUD_UNREACHABLE",
            "Your account could not take the conversations. They wait on this computer.",
          )
        : refuseCommand("PRIVATE_MEMORY", "With Private memory, no chat is uploaded.");
    },

    /** Before a sign-out, after which no account gets what still waits. "Manual only" holds here too. */
    async flush(): Promise<void> {
      if (countPending() > 0) await waitAtMost(SIGN_OUT_PATIENCE_MS, accountSync.runNow());
    },

    status() {
      const state = readState();
      return {
        syncEnabled: state !== null && !state.isEndToEnd && mayShare(),
        accountReachable: accountSync.isReachable(),
        // "Local only" can end a fetching in its middle, and nothing comes until it is off.
        isFetching: state?.hasMore === true && !privacy.settings().localPrivateMode,
        pendingCount: countPending(),
      };
    },

    /** Hears of a change of the copies or the status. The returned function ends that. */
    onChange,
  };
}
