/** The guided import of an export: choosing its vendor, reading the file, and uploading what it holds. */
import { useState } from "react";
import type { ExportVendor, ImportedConversation } from "#common/imports/conversation.ts";
import { isWindowsPrivate } from "#common/imports/corvane.ts";
import { detectExportVendor, EXPORT_READERS } from "#common/imports/readExport.ts";
import { asRecord } from "#common/normalise.ts";
import { errorText, useLatest } from "#ui/index.ts";
import { getEncryptionKey, restoreEncryptionKey } from "../../../lib/crypto/contentKey.ts";
import type { Bytes } from "../../../lib/crypto/encoding.ts";
import type { ConversationRecord } from "../../../lib/history/record.ts";
import { authStore } from "../../../lib/stores/auth.ts";
import { type ExportedMemories, listMemories } from "./exportedMemories.ts";
import { type ExportedProjects, listProjects } from "./exportedProjects.ts";
import { type ExportFile, ExportFileError, readExportFile } from "./exportFile.ts";
import { clearImportResult, runImport } from "./importRun.ts";
import { type ImportSummary, summarizeImport, toRecord } from "./records.ts";
import { listSealed, openSealed, type SealedConversations } from "./sealedConversations.ts";
import { IMPORT_VENDORS, type ImportVendor, OWN_EXPORT } from "./vendors.ts";

/** One export: a file, or the parts of one that was unpacked. */
interface ReadFiles {
  name: string;
  files: readonly ExportFile[];
}

export interface Preview {
  records: ConversationRecord[];
  /** The window promises of its private chats that the service reads none of them. */
  privateCount: number;
  notes: string[];
  summary: ImportSummary;
  /**
   * Set only for a single file whose own name differs from that of the picked one.
   */
  extractedFrom: string | undefined;
  /** Left out until their passphrase is there. */
  sealed: readonly SealedConversations[];
  /** Of the account that the export comes from. */
  projects: ExportedProjects;
  memories: ExportedMemories;
}

interface WizardState {
  /**
   * A vendor with a reader leads from `source` to `upload`, one without to `instructions`. A file
   * that is recognised goes straight to `upload`.
   */
  stage: "source" | "instructions" | "upload";
  vendor?: ImportVendor | undefined;
  /** The vendor was told from the file, not chosen. */
  detected?: boolean;
  /** A file that was read but not recognised; `unrecognised` until the user has dismissed the notice. */
  pending?: ReadFiles | undefined;
  unrecognised?: boolean;
  preview?: Preview | undefined;
  error?: string | undefined;
  /**
   * An empty object from the start of reading, with `percent` once a large file reports progress.
   */
  reading?: { percent?: number } | undefined;
}

/** The service reads memories, so an account that keeps its words from it brings none. */
export const keepsMemories = () => authStore.getState().user?.encryption_mode !== "private";

/**
 * 10,485,760 bytes; a file of exactly this size is still read without progress.
 */
const PROGRESS_FROM_BYTES = 10 * 1024 * 1024;
const EMPTY_EXPORT = "We found the file but couldn't find any conversations in it. The export may be empty.";
const VAULT_EXPORT = "This file holds a vault of Corvane Desktop. Import it there, on the Memory page.";
const OTHER_FAILURE =
  "Something went wrong with that file. Try a different vendor below, or use the CLI: `dw import <path>`";

function explainReadFailure(failure: unknown): string {
  // Must come before the pattern below: these messages are shown as they are, and one that
  // mentions a ZIP would otherwise be replaced.
  if (failure instanceof ExportFileError) return failure.message;
  if (/JSON|parse|zip/i.test(errorText(failure)))
    return "We couldn't read that file. Make sure you downloaded the full export (not a partial file), then try again.";
  return OTHER_FAILURE;
}

/** With `chosen`, all files are read as that vendor's; otherwise each as its own, and unknown ones are passed over. */
function previewOf(chosen: ExportVendor | undefined, { name, files }: ReadFiles): Partial<WizardState> {
  // Failures come back as a change of state that holds only `error`, so `chooseVendor` can call
  // this without a catch of its own.
  try {
    const conversations = files.flatMap(({ data }) => {
      const vendor = chosen ?? detectExportVendor(data);
      return vendor ? EXPORT_READERS[vendor](data) : [];
    });
    // Exports also list chats that were only opened.
    const said = conversations.filter(({ messages }) => messages.length > 0);
    // For an account in private mode `keepsMemories()` is false: nothing is kept back,
    // `privateCount` is 0 and these chats become records like the others.
    const isKeptBack = (conversation: ImportedConversation) =>
      keepsMemories() && isWindowsPrivate(conversation);
    const privateCount = said.filter(isKeptBack).length;
    const records = said.filter((conversation) => !isKeptBack(conversation)).map(toRecord);
    const summary = summarizeImport(records);
    // Sealed conversations are looked for unless the user chose another vendor, as only Corvane's
    // own export is read for them.
    const sealed = chosen && chosen !== "corvane" ? [] : files.flatMap(({ data }) => listSealed(data));
    const documents = files.map(({ data }) => data);
    const projects = listProjects(documents);
    const memories = listMemories(documents, projects);
    // Sealed groups and kept-back chats count as content, so that the preview can tell of them
    // though there may be no record yet. Projects alone don't count.
    if (summary.messages + privateCount + sealed.length + memories.memories.length === 0)
      return { error: EMPTY_EXPORT };
    const [first] = files;
    const extractedFrom = files.length > 1 || first?.pickedFile === name ? undefined : first?.pickedFile;
    // Taken from all conversations, also those without messages, and each text is shown once
    // however many conversations carry it.
    const notes = [...new Set(conversations.flatMap((conversation) => conversation.notes ?? []))];
    return {
      stage: "upload",
      pending: undefined,
      preview: { records, privateCount, notes, summary, extractedFrom, sealed, projects, memories },
    };
  } catch {
    return { error: OTHER_FAILURE };
  }
}

/** With what the key opens. */
async function openWith(preview: Preview, key: Bytes): Promise<Preview> {
  // The key is tried on each group, also on those of other salts; what it can't open stays in
  // `left`. Groups that are emptied drop out below, and the summary is counted anew over old and
  // new records.
  const groups = await Promise.all(preview.sealed.map((sealed) => openSealed(sealed, key)));
  const records = [...preview.records, ...groups.flatMap(({ opened }) => opened.map(toRecord))];
  return {
    ...preview,
    records,
    summary: summarizeImport(records),
    sealed: groups.flatMap(({ left }) => (left.items.length > 0 ? left : [])),
  };
}

/** `unlock` gives a Private account the chance to load its key before anything is encrypted. */
export function useImportWizard(unlock: () => Promise<boolean>) {
  const [state, setState] = useState<WizardState>({ stage: "source" });
  // Merges into the newest state, so calls in a row don't undo each other. A key given as
  // undefined is cleared, and one left out keeps its value: that is why resets name their fields.
  const update = (change: Partial<WizardState>) => setState((before) => ({ ...before, ...change }));
  const begin = useLatest();

  async function readFiles(picked: readonly File[]): Promise<void> {
    const isNewest = begin();
    // Does nothing once `isNewest()` is false, so a slow read can't overwrite what came after it.
    // `reading` is cleared before the change is spread, which lets `showProgress` set it again.
    const finish = (change: Partial<WizardState>) => isNewest() && update({ reading: undefined, ...change });
    update({ error: undefined, unrecognised: false, preview: undefined, reading: {} });
    const showProgress = (percent: number) => void finish({ reading: { percent } });
    try {
      const files: ExportFile[] = [];
      // One file after the other; the first that fails ends the whole attempt, and none of them is
      // previewed.
      for (const file of picked) {
        files.push(await readExportFile(file, file.size > PROGRESS_FROM_BYTES ? showProgress : undefined));
      }
      const name = picked.length === 1 ? (picked[0]?.name ?? "") : `${picked.length} files`;
      // Without a vendor from the upload stage, the first file that is recognised names the vendor
      // shown, while `previewOf` still detects each file for itself.
      const chosen = state.stage === "upload" ? state.vendor?.reader : undefined;
      const reader = chosen ?? files.map(({ data }) => detectExportVendor(data)).find(Boolean);
      // Has to precede the notice for unrecognised files, which a vault would get otherwise. The
      // catch below passes the message on unchanged.
      if (!reader && files.some(({ data }) => "vaultId" in asRecord(data)))
        throw new ExportFileError(VAULT_EXPORT);
      if (!reader) return void finish({ pending: { name, files }, unrecognised: true });
      const vendor = [OWN_EXPORT, ...IMPORT_VENDORS].find(({ key }) => key === reader);
      const read = previewOf(chosen, { name, files });
      // The account's own key is tried before anyone is asked for a passphrase, and it is restored
      // only when there is something sealed.
      const ownKey = read.preview?.sealed.length && (await restoreEncryptionKey()) && getEncryptionKey();
      if (read.preview && ownKey) read.preview = await openWith(read.preview, ownKey);
      finish({ ...(!chosen && { vendor, detected: true }), ...read });
    } catch (failure) {
      finish({ error: explainReadFailure(failure) });
    }
  }

  function chooseVendor(vendor: ImportVendor): void {
    begin();
    update({
      vendor,
      detected: false,
      unrecognised: false,
      error: undefined,
      preview: undefined,
      reading: undefined,
    });
    // The file that wasn't recognised is read again as the chosen vendor's, without being picked
    // anew. If that fails, only `error` changes: stage and `pending` stay, and another vendor can
    // be tried.
    if (state.pending && vendor.reader) update(previewOf(vendor.reader, state.pending));
    else update({ stage: vendor.reader ? "upload" : "instructions" });
  }

  async function openEncrypted(key: Bytes): Promise<void> {
    const { preview } = state;
    const opened = preview && (await openWith(preview, key));
    // A key that opens nothing leaves the count as it was: with 12 records and 3 sealed ones, a
    // wrong key gives 12 again and the right one 15. The exception is left to the caller, and the
    // preview stays as it is.
    if (opened?.records.length === preview?.records.length)
      throw new Error("That is not the passphrase of this export.");
    update({ preview: opened });
  }

  async function addToHistory(): Promise<void> {
    const { preview, vendor } = state;
    if (!preview) return;
    if (!authStore.getState().user?.id)
      return update({ error: "You need to be signed in to import conversations." });
    // Both checks come before the reset below, so a refusal keeps the preview and the user can try
    // again.
    if (!(await unlock()))
      return update({ error: "Unlock your vault to import: your conversations are encrypted with its key." });
    // Replaces the whole state instead of merging, which drops preview and vendor before the
    // upload begins. `runImport` works from the values taken out above.
    setState({ stage: "source" });
    await runImport(preview.records, {
      label: vendor?.label ?? "your export",
      notes: preview.notes,
      projects: preview.projects,
      memories: keepsMemories() ? preview.memories.memories : [],
    });
  }

  function startOver(): void {
    begin();
    clearImportResult();
    setState({ stage: "source" });
  }

  const { preview } = state;
  // A preview can exist with nothing to upload, for instance when its conversations are all still
  // sealed. Memories alone are enough if the account brings them.
  const canAdd =
    preview !== undefined &&
    (preview.records.length > 0 || (keepsMemories() && preview.memories.memories.length > 0));
  return { ...state, canAdd, update, readFiles, chooseVendor, openEncrypted, addToHistory, startOver };
}

export type ImportWizard = ReturnType<typeof useImportWizard>;
