/** The account's stored conversations: saving, reading and removing. Finding them is in `search.ts`. */
import { randomUUID } from "node:crypto";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { EarlierPassphrase } from "#common/api/settings/encryption.ts";
import type { TextMatch } from "#common/chat/messageText.ts";
import { PRIVATE_TITLE } from "#common/chat/privateTitle.ts";
import { FOLDING, foldForSearch } from "#common/foldText.ts";
import { cutText } from "#common/normalise.ts";
import { hideSecretsInTitle } from "#common/redaction/titles.ts";
import { isoDate } from "#node/commands.ts";
import { migrate } from "#node/database.ts";
import { messageOf } from "#node/errors.ts";
import type { Period } from "#node/recall/askedDays.ts";
import { rewriteOnce } from "#node/rewriteOnce.ts";
import { createYielder } from "#node/yielder.ts";
import type { ServiceContext } from "../../context.ts";
import { refuse } from "../../errors.ts";
import { createLoopTurns } from "../../loopTurns.ts";
import { createAccountExport } from "../accountExport.ts";
import { IV_BYTES } from "../atRest.ts";
import { createEncryption } from "../encryption.ts";
import { createErasure } from "../erasure.ts";
import { createHeavyWork } from "../heavyWork/heavyWork.ts";
import { LARGE_BLOB, type SealedConversation } from "../heavyWork/tasks.ts";
import type { WantedTurns } from "../recall/quotedTurns.ts";
import { createRecords } from "../records.ts";
import { createBodies, revisionIn } from "./bodies.ts";
import { createChangeLog } from "./changes.ts";
import { readPlainConversation } from "./readable.ts";
import { CONVERSATION_MIGRATIONS } from "./schema.ts";

export interface NewConversation {
  readonly id?: string | undefined;
  readonly tool: string;
  readonly title: string | null;
  /** End to end: the service never looks into such a blob. */
  readonly encrypted: boolean;
  readonly blob: string;
  /** What `sealAhead` has made of the blob. */
  readonly ahead?: SealedConversation | undefined;
  /** Its title and date for lists, encrypted like the blob. */
  readonly sealedHead?: string | undefined;
  readonly privacy?: string | undefined;
  readonly projectId?: string | null | undefined;
}

export interface ConversationRow {
  readonly key: number;
  readonly id: string;
  readonly tool: string;
  readonly title: string | null;
  readonly encrypted: number;
  readonly privacy: string;
  readonly scope: string;
  readonly project_id: string | null;
  readonly vendor: string | null;
  readonly model: string | null;
  readonly updated_at: number;
  readonly begun_at: number | null;
  readonly sealed_head: string | null;
  /** Null for one that was saved before this was kept. */
  readonly revision: string | null;
  /** Set while it is under an earlier passphrase than the account's present one. */
  readonly earlier_salt: string | null;
}

type Change = Pick<NewConversation, "blob" | "ahead" | "encrypted" | "sealedHead">;

interface Replacement {
  readonly id: string;
  readonly conversation: NewConversation;
  readonly updatedAt?: number;
}

const REMOVED_AT_ONCE = 10;

type Listener = (accountId: string, conversationId: string) => void;
/** `isOneOfMany` when an import or another long work brings it: what takes long can follow later. */
type SavedListener = (accountId: string, conversationId: string, isOneOfMany: boolean) => void;

export function createConversations({ db, now, log, use }: ServiceContext) {
  const [encryption, records, heavyWork] = [use(createEncryption), use(createRecords), use(createHeavyWork)];
  migrate(db, "conversations", CONVERSATION_MIGRATIONS);
  const searchTextOf = (title: string | null | undefined, tool: string) =>
    foldForSearch(`${title ?? ""}\n${tool}`);
  const readTitle = db.prepare<[number], { title: string | null; tool: string; search_text: string }>(
    "SELECT title, tool, search_text FROM conversations WHERE key = ?",
  );
  const updateSearchText = db.prepare("UPDATE conversations SET search_text = ? WHERE key = ?");
  // Earlier versions folded words in another way.
  rewriteOnce(db, {
    name: `fold-titles-and-signs-${FOLDING}`,
    table: "conversations",
    rewrite(key) {
      const row = readTitle.get(key);
      const folded = row && searchTextOf(row.title, row.tool);
      if (folded !== row?.search_text) updateSearchText.run(folded, key);
    },
  }).catch((failure) => log(`Some titles are found by their accents only: ${messageOf(failure)}`));
  const changeLog = createChangeLog(db);
  const savedListeners: SavedListener[] = [];
  const removedListeners: Listener[] = [];
  const unreadableListeners: Listener[] = [];

  // End-to-end encryption takes a promotion back: what was said behind it must not reach a team once it ends.
  const upsert = db
    .prepare<[object], number>(
      `INSERT INTO conversations (account_id, id, tool, title, search_text, encrypted, privacy, project_id, vendor, model, updated_at, begun_at, sealed_head, revision)
       VALUES ($accountId, $id, $tool, $title, $searchText, $encrypted, $privacy, $projectId, $vendor, $model, $updatedAt, $begunAt, $sealedHead, $revision)
       ON CONFLICT (account_id, id) DO UPDATE SET tool = $tool, title = $title, search_text = $searchText,
         encrypted = $encrypted, privacy = $privacy, project_id = $projectId, vendor = $vendor, model = $model,
         updated_at = $updatedAt, sealed_head = $sealedHead, revision = $revision, earlier_salt = NULL,
         scope = iif(encrypted OR $encrypted, 'private', scope)
       RETURNING key`,
    )
    .pluck();
  const one = db.prepare<[string, string], ConversationRow>(
    "SELECT * FROM conversations WHERE account_id = ? AND id = ?",
  );
  const every = db.prepare<[string], ConversationRow>(
    "SELECT * FROM conversations WHERE account_id = ? ORDER BY updated_at DESC, key DESC",
  );
  const encryptedWithKey = db.prepare<[number], { account_id: string; id: string }>(
    "SELECT account_id, id FROM conversations WHERE key = ? AND encrypted",
  );
  const forgetReadable = () =>
    rewriteOnce(db, {
      name: "words-of-encrypted-conversations",
      table: "conversations",
      rewrite(key) {
        const row = encryptedWithKey.get(key);
        if (row) for (const listener of unreadableListeners) listener(row.account_id, row.id);
      },
    });
  // Earlier versions kept some of their words. In the next turn everybody listens who has any.
  nextTurn()
    .then(() => (db.open ? forgetReadable() : undefined))
    .catch((failure) => log(`Words of some encrypted conversations are still kept: ${messageOf(failure)}`));
  const encryptedIds = db.prepare<[string, string | null], { id: string }>(
    `SELECT id FROM conversations WHERE account_id = ? AND encrypted AND earlier_salt IS ?
     ORDER BY updated_at DESC, key DESC`,
  );
  const writtenIn = db
    .prepare<[string, number, number], string>(
      "SELECT id FROM conversations WHERE account_id = ? AND updated_at >= ? AND begun_at < ?",
    )
    .pluck();
  const countAll = db
    .prepare<[string], number>("SELECT count(*) FROM conversations WHERE account_id = ?")
    .pluck();
  const bodies = use(createBodies);
  const sweepBodies = () =>
    void bodies.sweep().catch((failure) => log(`Earlier versions were not removed: ${messageOf(failure)}`));
  sweepBodies();
  const bodyStart = db
    .prepare<[number], string>(
      `SELECT hex(substr(body, 1, ${IV_BYTES})) FROM conversation_bodies WHERE key = ?`,
    )
    .pluck();
  const drop = db
    .prepare<[string, string], string>(
      `DELETE FROM conversations WHERE account_id = ? AND id IN (SELECT value FROM json_each(?)) RETURNING id`,
    )
    .pluck();
  const updateHead = db.prepare("UPDATE conversations SET sealed_head = ? WHERE key = ? AND encrypted");
  const leaveBehind = db.prepare(
    "UPDATE conversations SET earlier_salt = ? WHERE account_id = ? AND encrypted AND earlier_salt IS NULL",
  );
  const earlierSalts = db.prepare<[string], EarlierPassphrase>(
    `SELECT earlier_salt AS salt, count(*) AS conversations FROM conversations
     WHERE account_id = ? AND earlier_salt NOT NULL GROUP BY earlier_salt ORDER BY max(updated_at) DESC`,
  );
  const updateScope = db.prepare("UPDATE conversations SET scope = ?, promoted_at = ? WHERE key = ?");

  /** Answers whether the service could read the conversation until now. */
  function store(accountId: string, id: string, given: NewConversation, updatedAt?: number): boolean {
    const isClosed = given.encrypted && one.get(accountId, id)?.encrypted === 0;
    const plain = given.encrypted ? undefined : (given.ahead?.head ?? readPlainConversation(given.blob));
    const sealed = given.ahead ? Buffer.from(given.ahead.sealed) : encryption.encrypt(accountId, given.blob);
    const title = given.title && hideSecretsInTitle(given.title);
    const key = upsert.get({
      accountId,
      id,
      tool: given.tool,
      title,
      searchText: searchTextOf(title, given.tool),
      encrypted: Number(given.encrypted),
      privacy: given.privacy ?? (given.encrypted ? "private" : "personal"),
      projectId: given.projectId ?? null,
      vendor: plain?.vendor ?? null,
      model: plain?.model ?? null,
      updatedAt: updatedAt ?? Math.min(plain?.updatedAt ?? now(), now()),
      begunAt: Math.min(plain?.begunAt ?? plain?.updatedAt ?? now(), now()),
      sealedHead: (given.encrypted && given.sealedHead) || null,
      revision: revisionIn(sealed),
    }) as number;
    changeLog.record(accountId, id);
    bodies.put(key, sealed);
    return isClosed;
  }
  const write = db.transaction(store);

  const erasure = use(createErasure);
  /** The database's log and its search indexes still have what the service could read. */
  const eraseReadable = () =>
    void erasure
      .eraseDeleted()
      .catch((failure) => log(`A readable version was not erased: ${messageOf(failure)}`));

  /**
   * Body, passages and shares go with the rows; whoever keeps more about a conversation listens. All rows go first: the
   * next statement makes the search indexes write down what has changed in them, which takes longer than all the rest.
   */
  const removeTogether = db.transaction((accountId: string, ids: readonly string[]): boolean => {
    const removed = drop.all(accountId, JSON.stringify(ids));
    for (const id of removed) changeLog.record(accountId, id);
    for (const id of ids) for (const listener of removedListeners) listener(accountId, id);
    return removed.length > 0;
  });

  /** Replaces the account's conversation of the same id. Returns the id. */
  function save(accountId: string, conversation: NewConversation, updatedAt?: number): string {
    const id = conversation.id ?? randomUUID();
    const isClosed = write(accountId, id, conversation, updatedAt);
    if (conversation.ahead) sweepBodies();
    for (const listener of savedListeners) listener(accountId, id, false);
    if (isClosed) eraseReadable();
    return id;
  }

  /** For a few small ones. */
  const writeTogether = db.transaction((accountId: string, given: readonly Replacement[]): boolean => {
    const closed = given.filter(({ id, conversation, updatedAt }) =>
      store(accountId, id, conversation, updatedAt),
    );
    for (const { id } of given) for (const listener of savedListeners) listener(accountId, id, true);
    return closed.length > 0;
  });

  /**
   * Another form of the same conversation. When its owner has decrypted it, its own title and date take the place of what
   * stood for them; when it was encrypted, its title goes.
   */
  function replacementOf(row: ConversationRow, change: Change): Replacement {
    const isOpened = row.encrypted && !change.encrypted;
    const opened = isOpened ? (change.ahead?.head ?? readPlainConversation(change.blob)) : undefined;
    const { id, tool, privacy, project_id: projectId } = row;
    const title = change.encrypted && !row.encrypted ? PRIVATE_TITLE : (opened?.title ?? row.title);
    // Required, since what is left out would be emptied.
    const kept: Required<Omit<NewConversation, keyof Change>> = { id, tool, title, privacy, projectId };
    const updatedAt = Math.min(opened?.updatedAt ?? row.updated_at, now());
    return { id, conversation: { ...kept, ...change }, updatedAt };
  }

  function get(accountId: string, id: string): ConversationRow {
    const row = one.get(accountId, id);
    if (row) return row;
    // After a restored backup one can be missing that nobody has deleted, and a page that shows it saves it again.
    throw refuse(404, "not_found", "That conversation no longer exists.", {
      deleted: changeLog.knows(accountId, id),
    });
  }

  const turns = use(createLoopTurns);
  /**
   * Encrypts a large blob before it is saved, if its body's reader has not done so. Of many that are ready together, each
   * is then stored in a turn of its own.
   */
  async function sealAhead(
    accountId: string,
    blob: string,
    done?: SealedConversation,
  ): Promise<SealedConversation | undefined> {
    if (!done && blob.length < LARGE_BLOB) return undefined;
    const ahead =
      done ?? (await heavyWork.run(accountId, "sealConversation", blob, encryption.keyOf(accountId)));
    await bodies.stage(Buffer.from(ahead.sealed));
    await turns.take(accountId);
    return ahead;
  }

  const isLarge = ({ key }: ConversationRow): boolean => bodies.size(key) >= LARGE_BLOB;

  /** The blob as it was uploaded. */
  const blobOf = (accountId: string, { key, revision }: ConversationRow): string =>
    encryption.decrypt(accountId, bodies.get(key, revision));

  const describeForExport = (row: ConversationRow, blob: string) => {
    const { id, tool, title, scope, project_id, earlier_salt } = row;
    const stored = { encrypted: row.encrypted === 1, ...(earlier_salt && { earlier_salt }), blob };
    return { id, tool, title, scope, project_id, updated_at: isoDate(row.updated_at), ...stored };
  };

  function* exportOf(accountId: string) {
    for (const { id } of every.all(accountId)) {
      // The download takes its time, and a conversation may be deleted meanwhile.
      const row = one.get(accountId, id);
      if (!row) continue;
      yield isLarge(row) ? () => writeLarge(accountId, id) : describeForExport(row, blobOf(accountId, row));
    }
  }

  /** In a thread: some 60 MB would hold up everybody else for seconds. */
  async function writeLarge(accountId: string, id: string): Promise<ArrayBuffer> {
    let tried: string | null | undefined;
    for (let row = one.get(accountId, id); row && row.revision !== tried; row = one.get(accountId, id)) {
      tried = row.revision;
      const sealed = await bodies.open(row.key, row.revision);
      const [word, key] = ["sealed", encryption.keyOf(accountId)];
      if (sealed)
        return heavyWork.run(accountId, "writeReply", describeForExport(row, word), key, [word], sealed);
      // It was saved anew meanwhile, or its pieces are lost.
    }
    return new TextEncoder().encode("null").buffer;
  }
  use(createAccountExport).add((accountId) => ({ conversations: exportOf(accountId) }));

  // Earlier versions kept conversations among the records, in the clear.
  db.transaction(() => {
    type Kept = { account_id: string; id: string; data: string; changed_at: number };
    for (const kept of db.prepare<[], Kept>("SELECT * FROM records WHERE kind = 'conversation'").all()) {
      const { tool, title, blob, encrypted, storageMode } = JSON.parse(kept.data);
      const conversation = {
        tool: cutText(tool, 64) || "dw-web",
        title: cutText(title, 500) || null,
        encrypted: encrypted === true || storageMode === "e2e",
        blob: typeof blob === "string" ? blob : blob ? JSON.stringify(blob) : kept.data,
      };
      write(kept.account_id, kept.id, conversation, kept.changed_at);
      records.remove(kept.account_id, "conversation", kept.id);
    }
  })();

  return {
    save,
    saveTogether(accountId: string, given: readonly Replacement[]): void {
      if (writeTogether(accountId, given)) eraseReadable();
    },
    sealAhead,
    isLarge,
    sizeOf: ({ key, revision }: ConversationRow): number => bodies.wholeSize(key, revision),
    get,
    blobOf,
    /** What a search finds of a large one. Nothing of one that was saved anew or removed meanwhile. */
    async openPassages(accountId: string, { key, revision }: ConversationRow): Promise<string[]> {
      const sealed = await bodies.open(key, revision);
      return sealed ? heavyWork.run(accountId, "openPassages", sealed, encryption.keyOf(accountId)) : [];
    },
    /** What is quoted of a large one. Nothing of one that was saved anew or removed meanwhile. */
    async openTurns(accountId: string, { key, revision }: ConversationRow, wanted: WantedTurns) {
      const sealed = await bodies.open(key, revision);
      return sealed && heavyWork.run(accountId, "readTurns", sealed, encryption.keyOf(accountId), wanted);
    },
    /** Whether somebody says the text in a large one. */
    async findIn(accountId: string, { key, revision }: ConversationRow, text: string, match: TextMatch) {
      const [sealed, accountKey] = [await bodies.open(key, revision), encryption.keyOf(accountId)];
      return (
        sealed !== undefined &&
        heavyWork.run(accountId, "findInConversation", sealed, accountKey, text, match)
      );
    },
    /** A passage of it without the secrets that only the rest gives away. */
    async hideNamed(accountId: string, { key, revision }: ConversationRow, text: string): Promise<string> {
      const sealed = await bodies.open(key, revision);
      if (!sealed) return text;
      return heavyWork.run(accountId, "hideNamedInConversation", sealed, encryption.keyOf(accountId), text);
    },
    /** For a thread that opens it. Undefined when the conversation was saved anew or removed meanwhile. */
    async readSealed({ key, revision }: ConversationRow) {
      const sealed = await bodies.open(key, revision);
      return sealed && { sealed, revision: revisionIn(Buffer.from(sealed)) };
    },
    /** With its revision, in one reading. */
    readBlob(accountId: string, { key, revision }: ConversationRow): { blob: string; revision: string } {
      const sealed = bodies.get(key, revision);
      return {
        blob: encryption.decrypt(accountId, sealed),
        revision: revisionIn(sealed),
      };
    },
    /** Differs after every save: a stored body begins with a fresh random IV. */
    revisionOf: ({ key, revision }: ConversationRow): string => revision ?? (bodyStart.get(key) as string),
    find: (accountId: string, id: string): ConversationRow | undefined => one.get(accountId, id),
    /** What has become of a conversation that only its calls or other traces name. */
    stateOf(accountId: string, id: string): "saved" | "removed" | "unsaved" {
      if (one.get(accountId, id)) return "saved";
      return changeLog.knows(accountId, id) ? "removed" : "unsaved";
    },
    /** All of them, newest first. Pages use `search.ts`. */
    listAll: (accountId: string): ConversationRow[] => every.all(accountId),
    /** Those that went on in that time: begun before its end, and not finished before its beginning. */
    listWrittenIn: (accountId: string, { from, to }: Period): string[] => writtenIn.all(accountId, from, to),
    /** Those under the account's present passphrase, or under the earlier one with that salt. */
    listEncrypted: (accountId: string, earlierSalt?: string) =>
      encryptedIds.all(accountId, earlierSalt ?? null),
    listChanges: changeLog.listSince,
    latestChange: changeLog.latest,
    count: (accountId: string): number => countAll.get(accountId) ?? 0,

    replacementOf,
    replaceBlob(accountId: string, id: string, change: Change): void {
      const { conversation, updatedAt } = replacementOf(get(accountId, id), change);
      save(accountId, conversation, updatedAt);
    },

    /** For a conversation that was uploaded without one. */
    setSealedHead: (accountId: string, id: string, head: string) =>
      void updateHead.run(head, get(accountId, id).key),

    /** For an account that gives its passphrase up: what is still encrypted can be opened with it later. */
    leaveUnderSalt: (accountId: string, salt: string) => void leaveBehind.run(salt, accountId),

    listEarlierPassphrases: (accountId: string): EarlierPassphrase[] => earlierSalts.all(accountId),

    setScope: (accountId: string, id: string, scope: string) =>
      void updateScope.run(scope, isoDate(now()), get(accountId, id).key),

    remove: (accountId: string, id: string): boolean => removeTogether(accountId, [id]),
    async removeAll(accountId: string, ids: readonly string[]): Promise<void> {
      const yieldIfDue = createYielder();
      for (let at = 0; at < ids.length; at += REMOVED_AT_ONCE) {
        removeTogether(accountId, ids.slice(at, at + REMOVED_AT_ONCE));
        await yieldIfDue();
      }
    },

    onSaved: (listener: SavedListener) => void savedListeners.push(listener),
    onRemoved: (listener: Listener) => void removedListeners.push(listener),
    /** Removed, or saved with end-to-end encryption: of its words, the service may keep nothing that it can read. */
    onUnreadable(listener: Listener): void {
      unreadableListeners.push(listener);
      removedListeners.push(listener);
      savedListeners.push((accountId, id) => {
        if (one.get(accountId, id)?.encrypted) listener(accountId, id);
      });
    },
  };
}
