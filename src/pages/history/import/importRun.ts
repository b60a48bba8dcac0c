/**
 * The import that is being uploaded. It goes on behind other pages, the import page shows it again, and its end is told
 * wherever the user is. Closing the tab asks first.
 */
import { create } from "zustand";
import type { Project } from "#common/api/projects.ts";
import { pluralize } from "#common/text.ts";
import { localStore, readStoredObject } from "#ui/helpers/storage.ts";
import { failureCode } from "../../../lib/api/errors.ts";
import { persist } from "../../../lib/api/persist.ts";
import { trackProductEvent } from "../../../lib/consent/productEvents.ts";
import { holdTab } from "../../../lib/drafts/holdTab.ts";
import { findOpenTabs, tabId } from "../../../lib/drafts/tabs.ts";
import { announceConversationsChanged } from "../../../lib/history/changes.ts";
import { type ConversationRecord, deriveConversationId } from "../../../lib/history/record.ts";
import { readInGroups } from "../../../lib/history/stored.ts";
import { type Arrival, SAVED_TOGETHER, uploadSmall } from "../../../lib/history/upload.ts";
import { keepAwake } from "../../../lib/keepAwake.ts";
import { type MemoryVendor, saveVendorNotes } from "../../../lib/memory/vendorMemory.ts";
import { authStore, isHistoryEncrypted, onSignOut } from "../../../lib/stores/auth.ts";
import { notifyToast } from "../../../lib/toastBus.ts";
import { type HistoryQuery, searchHistory } from "../api.ts";
import { loadServiceList } from "../list/wholeList.ts";
import { addMissing, type Stored } from "./addMissing.ts";
import { type BroughtMemories, bringMemories, type ExportedMemories } from "./exportedMemories.ts";
import { bringProjects, type ExportedProjects } from "./exportedProjects.ts";

export interface ImportResult {
  imported: number;
  /** What the account had already, and was left as it is. */
  present?: number;
  failed: number;
  /** What its user had deleted here, and which stays away until they want it back. */
  deleted?: { records: readonly ConversationRecord[]; label: string; projects?: ExportedProjects };
  /** Notes of the other assistant's memory that came with the conversations. */
  notes?: number;
  /** Of the account whose export it was. */
  memories?: BroughtMemories & { failed: number };
}

interface ImportState {
  progress?: { vendor: string; what: "conversations" | "memories"; done: number; total: number } | undefined;
  /** The service can't be reached. The import goes on by itself. */
  isWaiting?: boolean;
  result?: ImportResult | undefined;
}

export const importStore = create<ImportState>()(() => ({}));
export const clearImportResult = (): void => importStore.setState({ result: undefined });

onSignOut(() => importStore.setState({ progress: undefined, isWaiting: false, result: undefined }));

/** How many import pages are open: they show the end themselves. */
let watchers = 0;
export function watchImport(): () => void {
  watchers += 1;
  return () => {
    watchers -= 1;
  };
}

/** Outlasts the page, which a phone may end behind a locked screen. */
const UNDERWAY_KEY = "dw_import_underway";

interface Underway {
  accountId: string;
  tab: string;
  vendor: string;
  what: "conversations" | "memories";
  done: number;
  total: number;
}

/** The account's latest import, if it ended with its page. */
export async function findStoppedImport(): Promise<Underway | null> {
  const left = readStoredObject(localStore, UNDERWAY_KEY) as Partial<Underway>;
  const isOwn = left.accountId === authStore.getState().user?.id;
  if (!left.tab || !isOwn || importStore.getState().progress) return null;
  const isOpen = await findOpenTabs();
  return left.tab === tabId() || !isOpen(left.tab) ? (left as Underway) : null;
}

export const forgetStoppedImport = (): void => localStore.remove(UNDERWAY_KEY);

/** As many are looked up at once. */
const BATCH = 50;

const NOTE_VENDORS = new Map<string, MemoryVendor>([["chatgpt", "openai"]]);

/** The service reads these notes, so an account that keeps its words from it brings none. */
async function saveNotes(tools: readonly string[], notes: readonly string[]): Promise<number> {
  // Exports of several assistants can come in together.
  const vendor = tools.map((tool) => NOTE_VENDORS.get(tool)).find(Boolean);
  if (!vendor || notes.length === 0 || isHistoryEncrypted()) return 0;
  return saveVendorNotes(vendor, notes);
}

/**
 * Without an id of its export's own, a conversation is known by its beginning: a later export has it with more turns. Earlier
 * versions counted them all, and named by its first account what came from there.
 */
function deriveIds(record: ConversationRecord, userId: string): Promise<string[]> {
  const { exportedId, sourceId = null, undated, messages } = record;
  const now = undated ? record : { ...record, messages: messages.slice(0, 2) };
  const earlier = { ...record, sourceId: exportedId ?? sourceId };
  return Promise.all([now, earlier].map((form) => deriveConversationId(form, userId)));
}

export async function runImport(
  records: readonly ConversationRecord[],
  {
    label,
    notes,
    memories = [],
    projects: exportedProjects,
    bringsBack = false,
  }: {
    label: string;
    notes: readonly string[];
    memories?: ExportedMemories["memories"];
    projects?: ExportedProjects;
    /** Also what was deleted here. */
    bringsBack?: boolean;
  },
): Promise<void> {
  const userId = authStore.getState().user?.id;
  const tools = records.map((record) => record.tool);
  const [tool = ""] = tools;
  if (!userId || importStore.getState().progress) return;
  const isSignedIn = () => authStore.getState().user?.id === userId;
  const patience = {
    isWanted: isSignedIn,
    onWait(isWaiting: boolean) {
      if (isSignedIn() && importStore.getState().isWaiting !== isWaiting) importStore.setState({ isWaiting });
    },
  };
  const search = (query: HistoryQuery) => persist(() => searchHistory(query), patience);
  /** An account's own export brings back only what the account no longer has, also beside another assistant's. */
  const own = records.some(({ exportedId }) => exportedId)
    ? loadServiceList({}, isSignedIn, search).then(
        ({ hits }) => new Map(hits.map(({ id, updated_at }) => [id, Date.parse(updated_at)])),
      )
    : undefined;

  const attempt = <Reply>(send: () => Promise<Reply>) => persist(send, patience);
  /** Without them, the conversations come all the same. */
  const broughtProjects = bringProjects(exportedProjects?.projects ?? [], attempt).catch(
    () => new Map<string, Project>(),
  );
  const removed = new Set<string>();
  const read = async (ids: readonly string[]) => {
    const found = new Map<string, Stored>();
    for await (const conversation of readInGroups(ids, attempt, (id) => removed.add(id)))
      found.set(conversation.id, conversation);
    return found;
  };
  const deleted: ConversationRecord[] = [];
  /**
   * Each export of another assistant, or another account, holds all that was ever said there. An account's own is imported to
   * restore it: what it has deleted bore the exported id here.
   */
  const staysDeleted = ({ exportedId = "" }: ConversationRecord, names: readonly string[]) =>
    !bringsBack && !removed.has(exportedId) && names.some((id) => removed.has(id));
  /** Answers which of these new ones are in the history now. The others go one by one, and tell what is wrong. */
  const uploadNew = async (arrivals: ReadonlyMap<string, Arrival>): Promise<Set<string>> => {
    const uploaded = new Set<string>();
    const waiting = [...arrivals];
    while (waiting.length > 0 && isSignedIn()) {
      const group = new Map(waiting.splice(0, SAVED_TOGETHER));
      for (const id of await attempt(() => uploadSmall(group)).catch(() => [])) uploaded.add(id);
    }
    return uploaded;
  };
  /** Answers for each whether it brought something that the account had not. */
  const addGroup = async (
    records: readonly ConversationRecord[],
  ): Promise<PromiseSettledResult<boolean>[]> => {
    const [present, projects] = [await own, await broughtProjects];
    const group = records.map((record): Arrival => {
      const exported = exportedProjects?.ofConversation.get(record.exportedId ?? "");
      // Also one that was deleted, or is a team's: in none, all others would draw on the conversation.
      return { record, teskProjectId: projects.get(exported ?? "")?.id ?? exported };
    });
    const names = await Promise.all(
      records.map((record) => {
        const { exportedId, sourceId } = record;
        const savedAt = present?.get(exportedId ?? "");
        // A service that was put back from a backup has an earlier state of it.
        if (exportedId && savedAt !== undefined)
          return Date.parse(record.updated_at ?? "") > savedAt ? [exportedId] : [];
        // It was brought from here to another account, where it may have gone on.
        return sourceId && present?.has(sourceId) ? [sourceId] : deriveIds(record, userId);
      }),
    );
    const absent = records.flatMap(({ exportedId }) =>
      exportedId && !present?.has(exportedId) ? exportedId : [],
    );
    const stored = await read([...new Set([...names.flat(), ...absent])]);
    const ids = names.map((own, at) => {
      const known = own.find((id) => stored.has(id));
      const record = records[at] as ConversationRecord;
      if (known || !staysDeleted(record, own)) return known ?? own[0];
      deleted.push(record);
      return undefined;
    });
    const arrivals = new Map<string, Arrival>();
    for (const [at, arrival] of group.entries()) {
      const id = ids[at];
      if (id !== undefined && !stored.has(id) && !arrivals.has(id)) arrivals.set(id, arrival);
    }
    const uploaded = await uploadNew(arrivals);
    return Promise.allSettled(
      group.map(async (arrival, at) => {
        const id = ids[at];
        // Never into the account of whoever signs in next.
        if (!isSignedIn()) throw new Error("Signed out");
        if (id === undefined) return false;
        if (uploaded.has(id) && arrivals.get(id) === arrival) return true;
        // An export that has a conversation twice may have another part of it in each.
        const known = uploaded.has(id) ? (await read([id])).get(id) : stored.get(id);
        return attempt(() => addMissing(arrival, id, known)).catch(async (failure) => {
          // Saved in a chat meanwhile, or here, by a request whose answer got lost.
          if (failureCode(failure) !== "conversation_changed") throw failure;
          return addMissing(arrival, id, (await read([id])).get(id));
        });
      }),
    );
  };
  const showProgress = (what: "conversations" | "memories", done: number, total: number) => {
    const progress = { vendor: label, what, done, total };
    const underway: Underway = { accountId: userId, tab: tabId(), ...progress };
    localStore.set(UNDERWAY_KEY, JSON.stringify(underway));
    importStore.setState({ progress, result: undefined });
  };
  async function addMemories(): Promise<ImportResult["memories"]> {
    const sum = { added: 0, waiting: 0, present: 0, refused: 0 };
    const count = () => sum.added + sum.waiting + sum.present + sum.refused;
    if (memories.length > 0 && isSignedIn()) showProgress("memories", 0, memories.length);
    try {
      for await (const brought of bringMemories(memories, await broughtProjects, attempt)) {
        for (const name of Object.keys(sum) as (keyof typeof sum)[]) sum[name] += brought[name];
        if (!isSignedIn()) break;
        showProgress("memories", count(), memories.length);
      }
    } catch {
      // What is left counts as failed.
    }
    return { ...sum, failed: memories.length - count() };
  }
  const [releaseTab, allowSleep] = [holdTab(), keepAwake()];
  const outcomes: PromiseSettledResult<boolean>[] = [];
  for (let done = 0; done < records.length && isSignedIn(); done += BATCH) {
    showProgress("conversations", done, records.length);
    const group = records.slice(done, done + BATCH);
    outcomes.push(
      ...(await addGroup(group).catch((reason) =>
        group.map(() => ({ status: "rejected", reason }) as const),
      )),
    );
  }
  const broughtMemories = memories.length > 0 ? await addMemories() : undefined;
  const savedNotes = await attempt(() => saveNotes(tools, notes)).catch(() => 0);
  releaseTab();
  allowSleep();
  if (!isSignedIn()) return;
  forgetStoppedImport();

  const arrived = outcomes.flatMap((outcome) => (outcome.status === "fulfilled" ? outcome.value : []));
  const imported = arrived.filter(Boolean).length;
  const present = arrived.length - imported - deleted.length;
  const failed = records.length - arrived.length;
  if (imported > 0) {
    localStore.set("dw_import_done", "1");
    trackProductEvent("import_completed", { vendor: tool, conversation_count: imported, failed });
    announceConversationsChanged();
  }
  importStore.setState({
    progress: undefined,
    result: {
      imported,
      present,
      failed,
      ...(deleted.length > 0 && { deleted: { records: deleted, label, projects: exportedProjects } }),
      notes: savedNotes,
      ...(broughtMemories && { memories: broughtMemories }),
    },
  });
  if (watchers > 0) return;
  const kept =
    present > 0
      ? ` ${pluralize(present, "conversation")} ${present === 1 ? "was" : "were"} there already.`
      : "";
  const away =
    deleted.length > 0
      ? ` ${pluralize(deleted.length, "conversation")} that you deleted here stayed away.`
      : "";
  const lost = failed > 0 ? ` ${pluralize(failed, "conversation")} couldn't be added.` : "";
  const { added = 0, waiting = 0, refused = 0, failed: lostMemories = 0 } = broughtMemories ?? {};
  const countMemories = (count: number, what: string) =>
    count > 0 ? ` ${pluralize(count, "memory", "memories")} ${what}.` : "";
  const remembered = [
    countMemories(added, "came along"),
    countMemories(waiting, "to be decided on"),
    countMemories(refused, "left out, as your memory settings say"),
    countMemories(lostMemories, "couldn't be added"),
  ].join("");
  notifyToast(
    `Imported ${pluralize(imported, "conversation")} from ${label}.${kept}${away}${lost}${remembered}`,
    failed + lostMemories > 0 ? "warning" : "success",
  );
}
